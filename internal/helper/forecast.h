#pragma once

#include <string>

#include "base/context.h"
#include "base/result.h"
#include "internal/helper/state.h"
#include "platform/http/client.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

// What the weather accessory shows.
struct forecast {
    Moment At;  // when it was fetched
    double Celsius = 0;
    bool RainSoon = false;
    bool Frost = false;  // before the next morning
};

// Asks the service for the settings' place, to about a kilometre, and checks the answer.
Result<forecast> fetchForecast(const Context& context, http::Client& client,
                               const std::string& site, const Weather& settings,
                               const zone::Zone& zone);

// The answer's JSON, as of `now`.
Result<forecast> readForecast(std::string_view answer, const Weather& settings, const Moment& now,
                              const zone::Zone& zone);

}  // namespace tarnwel::helper
