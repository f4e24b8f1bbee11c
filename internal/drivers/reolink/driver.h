#pragma once

#include "internal/driver/driver.h"

// Reolink's cameras, wired or on a battery, over their own protocol on the home network.
namespace tarnwel::reolink {

driver::Driver Driver();

}  // namespace tarnwel::reolink
