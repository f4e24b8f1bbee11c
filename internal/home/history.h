#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/clock.h"

namespace tarnwel::home {

// A control's number from this time on.
struct Point {
    WallTime At;
    double V = 0;
};

// A control's points in order of time. It never changes, so copies share the points and any thread
// may read them.
class Series {
public:
    Series() = default;
    // `points` must be in order. It trims them and keeps the newest maxPoints.
    Series(std::vector<Point> points, WallTime now, Duration span);

    std::span<const Point> Points() const { return kept; }

    Series With(Point point, WallTime now, Duration span) const;
    // Without the points older than `span` before `now`, except the last of these: a graph needs
    // its first value.
    Series Trimmed(WallTime now, Duration span) const;

private:
    std::shared_ptr<const std::vector<Point>> all;
    std::span<const Point> kept;  // the last part of `all`
};

size_t maxPoints(Duration span);

}  // namespace tarnwel::home
