#pragma once

#include "internal/driver/table.h"

namespace tarnwel::all {

driver::Table Drivers();

}  // namespace tarnwel::all
