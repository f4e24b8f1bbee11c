#pragma once

#include "internal/driver/driver.h"

// ratgdo boards with the ESPHome firmware: a garage door, and its light, remote lockout and motion
// sensor.
namespace tarnwel::ratgdo {

driver::Driver Driver();

}  // namespace tarnwel::ratgdo
