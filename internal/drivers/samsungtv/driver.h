#pragma once

#include "internal/driver/driver.h"

// Samsung televisions of 2016 and later.
namespace tarnwel::samsungtv {

driver::Driver Driver();

}  // namespace tarnwel::samsungtv
