#pragma once

#include <cstdint>
#include <string>

#include "internal/ui/chart/chart.h"
#include "internal/ui/chart/range.h"
#include "internal/ui/history/history.h"

namespace tarnwel::ui::chart {

// A range with its beginning and end.
struct Period {
    Period(chart::Range range, WallTime now, zone::Zone zone);

    chart::Range Range;
    zone::Zone Zone;
    WallTime Now;
    WallTime End;  // a little after Now
    WallTime From;
    chart::Axis Axis;

    double ShareOf(WallTime time) const;  // 0 at From and before, 1 at End and after
};

// The dashboard's four graphs, and the figures that go with them.
struct Charts {
    std::string Since;  // when the data begin; "" if that is before the period

    Chart Activity;
    int64_t PeakTimers = 0;
    int64_t PeakAlerts = 0;

    Chart Log;
    int64_t Lines = 0;
    int64_t Problems = 0;

    Chart CPU;
    std::string CPUNow;  // "0.28%"; "" without a sample

    Chart Memory;
    std::string MemNow;  // "21.6 MB"; likewise
};

// `began` is when the first sample was taken or the program started, whichever is earlier.
Charts ChartsOf(const history::History& history, const Period& period, WallTime began, int cores);

std::string Pct(double percent);  // "0.05%", "2.5%", "42%"
// Rounds the value up to the next of 1, 2, 2.5, 5, 10, 20, 25…
double NiceTop(double value);

}  // namespace tarnwel::ui::chart
