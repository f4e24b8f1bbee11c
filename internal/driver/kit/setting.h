#pragma once

#include <cstdlib>
#include <string>
#include <string_view>

namespace tarnwel::driver {

// A maker's host, client id or fixed key. Makers change these without notice, so an environment
// variable may replace it; docs/drivers.md lists them all.
//
//     constexpr driver::Setting apiHost{"TARNWEL_LAMP_API", "https://api.lamp.example"};
struct Setting {
    const char* Variable;
    std::string_view Default;  // also if the variable is empty

    std::string Get() const {
        const char* chosen = std::getenv(Variable);
        return std::string(chosen != nullptr && *chosen != '\0' ? chosen : Default);
    }
};

}  // namespace tarnwel::driver
