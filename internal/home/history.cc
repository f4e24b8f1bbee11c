/*
 * Keeps points in a shared vector that is never modified, plus a span of those still wanted. With
 * copies the kept points into a new vector, while Trimmed only narrows the span, so the dropped
 * points stay in memory.
 */
#include "internal/home/history.h"

#include <algorithm>

namespace tarnwel::home {
namespace {

std::span<const Point> trimmed(std::span<const Point> points, WallTime now, Duration span) {
    const auto first = std::ranges::lower_bound(points, now - span, {}, &Point::At);
    // With points at 1:00, 3:00 and 5:00 and a limit of 4:00, the result starts at 3:00.
    return {first == points.begin() ? first : first - 1, points.end()};
}

}  // namespace

size_t maxPoints(Duration span) {
    constexpr size_t pointsOfADay = 2000;
    // Rounds up: 25 hours allow 4000 points.
    const auto days = std::chrono::ceil<std::chrono::days>(span).count();
    return pointsOfADay * static_cast<size_t>(std::max<int64_t>(days, 1));
}

Series::Series(std::vector<Point> points, WallTime now, Duration span)
    : all(std::make_shared<std::vector<Point>>(std::move(points))), kept(trimmed(*all, now, span)) {
    kept = kept.last(std::min(kept.size(), maxPoints(span)));
}

Series Series::With(Point point, WallTime now, Duration span) const {
    // A point with the same time as others goes after them.
    const auto later = std::ranges::upper_bound(kept, point.At, {}, &Point::At);
    std::vector<Point> points;
    points.reserve(kept.size() + 1);
    points.insert(points.end(), kept.begin(), later);
    points.push_back(point);
    points.insert(points.end(), later, kept.end());
    return {std::move(points), now, span};
}

Series Series::Trimmed(WallTime now, Duration span) const {
    Series shorter = *this;
    shorter.kept = trimmed(kept, now, span);
    return shorter;
}

}  // namespace tarnwel::home
