#pragma once

#include "internal/driver/driver.h"

// Switches and outlets with nothing behind them, for the home's automations. The driver is called
// "virtual", which a namespace can't be.
namespace tarnwel::virtualdev {

driver::Driver Driver();

// The inside.

std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::virtualdev
