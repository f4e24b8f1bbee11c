#pragma once

#include "internal/driver/driver.h"

// SimpliSafe 3 alarms with their sensors, locks and cameras, through the maker's cloud.
namespace tarnwel::simplisafe {

driver::Driver Driver();

// The inside.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);
cards::DeviceSettings makePages(const driver::World& world);

}  // namespace tarnwel::simplisafe
