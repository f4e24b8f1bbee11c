#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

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

}  // namespace tarnwel::ui::chart
