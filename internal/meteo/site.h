#pragma once

#include <string>

namespace tarnwel::meteo {

// The address of the weather service: from the environment's TARNWEL_FORECAST, or else the one
// built into the program.
std::string Site();

}  // namespace tarnwel::meteo
