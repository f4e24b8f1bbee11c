#pragma once

#include "internal/driver/driver.h"

// Sonos speakers: for each room a switch that plays and pauses, and a light for its volume.
namespace tarnwel::sonos {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::sonos
