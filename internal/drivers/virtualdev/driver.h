#pragma once

#include "internal/driver/driver.h"

// Switches and outlets without a device behind them, for the home's automations. The driver's name
// is "virtual", which is a reserved word in C++.
namespace tarnwel::virtualdev {

driver::Driver Driver();

}  // namespace tarnwel::virtualdev
