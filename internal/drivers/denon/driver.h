#pragma once

#include "internal/driver/driver.h"

// Denon and Marantz AV receivers, which Home shows as televisions.
namespace tarnwel::denon {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::denon
