/*
 * Decides which spans of time a history can be shown for, and how finely each is divided. Ranges
 * makes the list with spanRange, Pick searches it by the number of hours in a name, and Range::End
 * lines a range up with the clock.
 */
#include "internal/ui/chart/range.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::ui::chart {
namespace {

using std::chrono::hours;
using std::chrono::minutes;

constexpr int maxBuckets = 100;
constexpr hours usualSpan(6);

Range spanRange(hours span) {
    for (const int length : {1, 5, 15, 30, 60, 120, 180, 240}) {
        const minutes step(length);
        if (span % step == minutes(0) && span / step <= maxBuckets) return {span, step};
    }
    // 107 hours end up here: hourly buckets are over the limit, and none of the longer steps
    // divides the span.
    return {span, hours(1)};
}

}  // namespace

// Pick finds the same range again from this name.
std::string Range::Name() const { return Format("{}h", Span.count()); }

WallTime Range::End(WallTime now) const {
    const Duration step = Step;
    return now - (now.time_since_epoch() % step + step) % step + step;
}

std::vector<Range> Ranges(Duration window) {
    const auto whole = std::max(std::chrono::floor<hours>(window), hours(1));
    std::vector<Range> ranges;
    for (const auto span : {hours(1), usualSpan, hours(24)}) {
        if (span < whole) ranges.push_back(spanRange(span));
    }
    ranges.push_back(spanRange(whole));
    return ranges;
}

Range Pick(Duration window, std::string_view name) {
    const auto hours =
        name.ends_with('h') ? ParseNumber(name.substr(0, name.size() - 1)) : std::nullopt;
    const int64_t asked = hours.value_or(0);
    const auto ranges = Ranges(window);
    for (const int64_t wanted : {asked, int64_t{usualSpan.count()}}) {
        for (const auto& range : ranges) {
            if (range.Span.count() == wanted) return range;
        }
    }
    return ranges.back();
}

}  // namespace tarnwel::ui::chart
