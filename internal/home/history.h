#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/clock.h"

namespace tarnwel::home {

// A control's number from a moment on.
struct Point {
    WallTime At;
    double V = 0;
};

// A control's points in the order of their times. It never changes, so copies share the points and
// any thread may read them.
class Series {
public:
    Series() = default;
    // Of points in order; trimmed, and no more than the newest maxPoints.
    Series(std::vector<Point> points, WallTime now, Duration span);

    std::span<const Point> Points() const { return kept; }

    Series With(Point point, WallTime now, Duration span) const;
    // Without what is older than `span` before `now`, but for the last of these: a graph needs the
    // value with which it begins.
    Series Trimmed(WallTime now, Duration span) const;

private:
    std::shared_ptr<const std::vector<Point>> all;
    std::span<const Point> kept;  // the end of `all`
};

size_t maxPoints(Duration span);

}  // namespace tarnwel::home
