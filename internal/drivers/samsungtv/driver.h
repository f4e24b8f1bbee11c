#pragma once

#include "internal/driver/driver.h"

// Samsung televisions of 2016 and later.
namespace tarnwel::samsungtv {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::samsungtv
