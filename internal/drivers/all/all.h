#pragma once

#include <string_view>

#include "internal/driver/table.h"

namespace tarnwel::all {

driver::Table Drivers();

// Examples for the help of options that concern several drivers.
inline constexpr std::string_view FirstCommands = "rainbird add, ring login, flo add";
inline constexpr std::string_view BatteryCamera = "Reolink battery camera";

}  // namespace tarnwel::all
