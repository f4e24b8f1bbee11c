#pragma once

#include <vector>

#include "base/clock.h"

namespace tarnwel::home {

// A control's number from a moment on.
struct Point {
    WallTime At;
    double V = 0;
};

// All take points in the order of their times, keep that, and drop what is older than `span` before
// `now`, but for the last of these: a graph needs the value with which it begins. The first two also
// keep no more than the newest maxPoints.
void addPoint(std::vector<Point>& points, Point point, WallTime now, Duration span);
void prune(std::vector<Point>& points, WallTime now, Duration span);
std::vector<Point> trimmed(const std::vector<Point>& points, WallTime now, Duration span);

size_t maxPoints(Duration span);

}  // namespace tarnwel::home
