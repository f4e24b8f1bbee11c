#pragma once

#include "base/result.h"

namespace tarnwel::helper {

// How many accessories of each kind the helper offers.
struct Counts {
    static constexpr int MostOfCore = 49;  // timers, alerts and date ranges, each

    int Timers = 0;
    int Alerts = 0;
    int Dates = 0;
    int Numbers = 0;
    int Modes = 0;
    int Counters = 0;
    int Started = 0;
    int Hooks = 0;
    int Weather = 0;
    int Compares = 0;
    int Sensors = 0;

    // Checks the counts from Numbers on. The error names the first wrong one by its option.
    Result<void> CheckMore() const;

    bool operator==(const Counts&) const = default;
};

}  // namespace tarnwel::helper
