#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/rainbird/irrigation/policy.h"
#include "internal/drivers/rainbird/irrigation/target.h"
#include "platform/http/client.h"

namespace tarnwel::irrigation {

// The forecast as the service sends it: a list for each quantity, with an entry for each hour.
struct Weather {
    struct Lists {
        std::vector<int64_t> Time;  // in Unix seconds
        std::vector<std::optional<double>> Rain, Probability, ET0;
    } Hourly;
    struct Names {
        std::string Time, Rain, Probability, ET0;
    } Units;

    std::optional<WallTime> Sent;  // by the service's clock
};

Result<Weather> ParseWeather(std::string_view answer);
Result<Weather> FetchWeather(const Context& context, http::Client& web, const Policy& policy);

struct Decision {
    double RainMM = 0;      // in the next 24 hours, where it is likely enough
    double ET0DailyMM = 0;  // the mean of the next seven days
    bool Delay = false;
    irrigation::Program Program;
};

// The program for the coming week. Fails unless the forecast covers seven whole days with plausible
// values.
Result<Decision> Decide(const Weather& weather, const Policy& policy, WallTime now,
                        const zone::Zone& zone);

}  // namespace tarnwel::irrigation
