#pragma once

#include "internal/driver/driver.h"

// LG televisions with webOS.
namespace tarnwel::lgwebos {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::lgwebos
