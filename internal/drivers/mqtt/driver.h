#pragma once

#include "internal/driver/driver.h"

// Switches, lights and sensors that talk MQTT through a broker which their owner runs.
namespace tarnwel::mqtt {

driver::Driver Driver();

// The inside.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::mqtt
