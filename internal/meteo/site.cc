/*
 * Reads the environment at each call; a variable set to nothing counts too.
 */
#include "internal/meteo/site.h"

#include <cstdlib>

namespace tarnwel::meteo {

std::string Site() {
    const char* chosen = std::getenv("TARNWEL_FORECAST");
    return chosen != nullptr ? chosen : FORECAST_SITE;
}

}  // namespace tarnwel::meteo
