#pragma once

#include "internal/driver/driver.h"

// Switches, lights and sensors that use MQTT, through the owner's own broker.
namespace tarnwel::mqtt {

driver::Driver Driver();

}  // namespace tarnwel::mqtt
