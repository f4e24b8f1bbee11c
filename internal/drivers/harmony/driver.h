#pragma once

#include "internal/driver/driver.h"

// Logitech Harmony hubs: a switch for each activity.
namespace tarnwel::harmony {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::harmony
