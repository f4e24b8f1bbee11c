#pragma once

#include "internal/driver/driver.h"

// Enphase solar gateways: the watts that the panels make and the home uses, as light sensors.
namespace tarnwel::enphase {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::enphase
