#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "internal/ui/chart/chart.h"
#include "internal/ui/history/history.h"

namespace tarnwel::ui::chart {

// How much time the dashboard's graphs show, and how much of it one bar or point stands for.
struct Range {
    std::chrono::hours Span{};
    std::chrono::minutes Step{};

    std::string Name() const;  // "6h"
    size_t Buckets() const { return static_cast<size_t>(Span / Step); }
    // The end of the bucket that holds `now`. Buckets begin at whole steps of UTC, so they are the
    // same in each drawing.
    WallTime End(WallTime now) const;
};

// The ranges that are offered for a history with this window, the shortest first.
std::vector<Range> Ranges(Duration window);
// Picks the offered range with this name, else that of 6 hours, else the longest.
Range Pick(Duration window, std::string_view name);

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
