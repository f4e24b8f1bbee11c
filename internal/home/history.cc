#include "internal/home/history.h"

#include <algorithm>

namespace tarnwel::home {
namespace {

auto firstKept(const std::vector<Point>& points, WallTime now, Duration span) {
    const auto first = std::partition_point(
        points.begin(), points.end(), [&](const Point& point) { return point.At < now - span; });
    return first == points.begin() ? first : first - 1;
}

}  // namespace

size_t maxPoints(Duration span) {
    constexpr size_t pointsOfADay = 2000;
    const auto days = std::chrono::ceil<std::chrono::days>(span).count();
    return pointsOfADay * static_cast<size_t>(std::max<int64_t>(days, 1));
}

void addPoint(std::vector<Point>& points, Point point, WallTime now, Duration span) {
    const auto later = std::partition_point(
        points.begin(), points.end(), [&](const Point& other) { return other.At <= point.At; });
    points.insert(later, point);
    prune(points, now, span);
}

void prune(std::vector<Point>& points, WallTime now, Duration span) {
    points.erase(points.begin(), firstKept(points, now, span));
    const auto max = maxPoints(span);
    if (points.size() > max) points.erase(points.begin(), points.end() - max);
}

std::vector<Point> trimmed(const std::vector<Point>& points, WallTime now, Duration span) {
    return {firstKept(points, now, span), points.end()};
}

}  // namespace tarnwel::home
