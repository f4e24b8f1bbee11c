/*
 * Feeds arbitrary octets to the weather parser and what it accepts to Decide, under one fixed
 * policy and time so that a finding can be repeated.
 */
#include <cstdlib>

#include "base/bytes.h"
#include "internal/drivers/rainbird/irrigation/runner.h"

using namespace tarnwel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto weather = irrigation::ParseWeather(AsText({octets, size}));
    if (!weather) return 0;
    const irrigation::Policy policy{.Latitude = 36,
                                    .Longitude = -115,
                                    .RainMM = 5,
                                    .RainProbability = 50,
                                    .BaselineWeeklyMinutes = 90,
                                    .ReferenceDailyET0 = 6,
                                    .MinWeeklyMinutes = 30,
                                    .MaxWeeklyMinutes = 150};
    const auto decision = irrigation::Decide(*weather, policy, WallTime(), zone::Zone());
    // January has one watering day, so the weekly minimum of 30 isn't divided; two days would give
    // 15.
    if (decision && decision->Program.Minutes < 30) std::abort();
    return 0;
}
