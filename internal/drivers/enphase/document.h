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
};

struct Reading {
    Meter Production;                  // never below 0 W
    std::optional<Meter> Consumption;  // only with consumption clamps

    bool Producing() const { return Production.Watts > 10; }
};

Result<Info> ParseInfo(std::string_view xml);
Result<Reading> ParseProduction(std::string_view json);
std::optional<WallTime> TokenExpiry(std::string_view token);  // of a JSON Web Token

}  // namespace tarnwel::enphase
