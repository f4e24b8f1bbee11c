#pragma once

#include "internal/driver/driver.h"

// Switches, lights and sensors that use MQTT, through the owner's own broker.
namespace tarnwel::mqtt {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::mqtt
