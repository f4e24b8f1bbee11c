#pragma once

#include "internal/driver/driver.h"

// Xbox consoles, which Home can turn on but not off.
namespace tarnwel::xbox {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::xbox
