#pragma once

#include <string>

namespace tarnwel::meteo {

// Where weather forecasts come from: the address that the program was built with, or that of the
// environment's TARNWEL_FORECAST.
std::string Site();

}  // namespace tarnwel::meteo
