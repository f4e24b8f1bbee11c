#pragma once

#include "internal/driver/driver.h"

// Broadlink RM blasters: switches that send infrared and radio codes, and the blasters' sensors.
namespace tarnwel::broadlink {

driver::Driver Driver();

}  // namespace tarnwel::broadlink
