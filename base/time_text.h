#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace tarnwel {

// "45s", "2m5s", "1h0m0s", "1.5s", "250ms", "0s"
std::string DurationText(Duration time);

// The same, and any mix of h, m, s, ms, us (or µs) and ns with fractions: "1h30m", "-1.5h".
// Nothing when it is anything else or out of range.
std::optional<Duration> ParseDuration(std::string_view text);

// RFC 3339: "2026-12-20T01:15:51Z", or "2026-12-20T02:15:51.25+01:00" with an offset (whole minutes
// east of UTC). The fraction has up to nine digits and no zeros at its end.
//
// "Never" is written as 0001-01-01T00:00:00Z.
std::string TimeText(WallTime time, std::chrono::seconds offset = std::chrono::seconds(0));

// Nothing when it is no RFC 3339 time. What WallTime can't hold becomes its nearest value, and the
// year 1 "never".
std::optional<WallTime> ParseTime(std::string_view text);

}  // namespace tarnwel
