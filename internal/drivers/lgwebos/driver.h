#pragma once

#include "internal/driver/driver.h"

// LG televisions with webOS.
namespace tarnwel::lgwebos {

driver::Driver Driver();

}  // namespace tarnwel::lgwebos
