#pragma once

#include <span>

#include "base/result.h"

namespace tarnwel::helper {

struct countOption;

// The number of accessories of each kind.
struct Counts {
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

    // Checks the counts from Numbers on. The error names the option of the first wrong one.
    Result<void> CheckMore() const;

    bool operator==(const Counts&) const = default;
};

// The command-line option for a count.
struct countOption {
    const char* Name;  // "timers"
    int Counts::*Count;
    int Max;

    bool Allows(int count) const { return count >= 0 && count <= Max; }
    static const countOption& Of(int Counts::*count);
};

std::span<const countOption> countOptions();  // in the order of the counts

}  // namespace tarnwel::helper
