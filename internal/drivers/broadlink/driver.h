#pragma once

#include "internal/driver/driver.h"

// Broadlink RM blasters: switches that send infrared and radio codes, and the blasters' sensors.
namespace tarnwel::broadlink {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::broadlink
