#pragma once

#include "internal/driver/driver.h"

// Enphase solar gateways: the watts that the panels make and the home uses, as light sensors.
namespace tarnwel::enphase {

driver::Driver Driver();

}  // namespace tarnwel::enphase
