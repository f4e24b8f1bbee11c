#pragma once

#include "internal/driver/driver.h"

// Moen Flo water shutoffs and water detectors, through the maker's cloud.
namespace tarnwel::flo {

driver::Driver Driver();

}  // namespace tarnwel::flo
