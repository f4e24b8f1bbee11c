#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::enphase {

// A gateway's description of itself.
struct Info {
    std::string Serial;
    std::string Software;  // "D7.0.88"

    int64_t Major() const;  // 0 when it has none
};

struct Meter {
    double Watts = 0;
    double LifetimeWh = 0;
    bool operator==(const Meter& other) const = default;
};

struct Reading {
    Meter Production;                  // never below 0 W
    std::optional<Meter> Consumption;  // only with consumption clamps

    bool Producing() const { return Production.Watts > 10; }
};

Result<Info> ParseInfo(std::string_view xml);
Result<Reading> ParseProduction(std::string_view json);  // of all meters, since firmware 4
Result<Reading> ParseSum(std::string_view json);         // of the panels alone

// When to renew a JSON Web Token: in the last quarter of its life, but at most a week before it
// expires. Owners' tokens last a year, installers' tokens 12 hours.
std::optional<WallTime> RenewalTime(std::string_view token);

}  // namespace tarnwel::enphase
