#pragma once

#include <string>

#include "base/context.h"
#include "base/result.h"
#include "internal/helper/state.h"
#include "platform/http/client.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

// The weather accessory's data.
struct forecast {
    Moment At;  // when it was fetched
    double Celsius = 0;
    bool RainSoon = false;
    bool Frost = false;  // before the next 9:00
};

// Asks the weather service for the location, to about a kilometre, and checks the answer.
Result<forecast> fetchForecast(const Context& context, http::Client& client,
                               const std::string& site, const Weather& settings,
                               const zone::Zone& zone);

// Parses the answer's JSON at the time `now`.
Result<forecast> readForecast(std::string_view answer, const Weather& settings, const Moment& now,
                              const zone::Zone& zone);

}  // namespace tarnwel::helper
