#pragma once

#include "internal/driver/driver.h"

// Logitech Harmony hubs: a switch for each activity.
namespace tarnwel::harmony {

driver::Driver Driver();

}  // namespace tarnwel::harmony
