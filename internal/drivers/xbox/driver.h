#pragma once

#include "internal/driver/driver.h"

// Xbox consoles, which Home can turn on but not off.
namespace tarnwel::xbox {

driver::Driver Driver();

}  // namespace tarnwel::xbox
