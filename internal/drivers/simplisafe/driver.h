#pragma once

#include "internal/driver/driver.h"

// SimpliSafe 3 alarms with their sensors, locks and cameras, through the maker's cloud.
namespace tarnwel::simplisafe {

driver::Driver Driver();

cards::DeviceSettings makePages(const driver::World& world);  // internal

}  // namespace tarnwel::simplisafe
