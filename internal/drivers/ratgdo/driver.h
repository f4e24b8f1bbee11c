#pragma once

#include "internal/driver/driver.h"

// ratgdo boards with the ESPHome firmware: a garage door, and its light, remote lockout and motion
// sensor.
namespace tarnwel::ratgdo {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::ratgdo
