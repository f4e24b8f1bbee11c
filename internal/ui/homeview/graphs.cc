/*
 * Turns the history of controls into shapes and texts for charts. A Window fixes the time range,
 * cuts it into clock hours and maps times to x, and the other functions place things by it.
 * SpansOf makes bars of the times when something was on, LineOf draws values as paths on one
 * shared vertical scale, and ActivityChart draws a count for each hour. Points are expected in
 * order of time.
 */
#include "internal/ui/homeview/graphs.h"

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::homeview {
namespace {

using chart::AppendNum;
using chart::StripWidth;
using std::chrono::hours;

// When the zone's clocks next show a whole hour. It is found by the offset from UTC, since on the
// calendar an hour can come twice.
WallTime nextHour(WallTime time, const zone::Zone& zone) {
    // With an offset of 5:30, 10:10 UTC is 15:40 on the clock; the next whole hour is 16:00, which
    // is 10:30 UTC. A time on the hour gives the following one, so the loop in Window moves on.
    const auto offset = zone.OffsetAt(time);
    return std::chrono::floor<hours>(time + offset) + hours(1) - offset;
}

// The lowest and the highest value of a line, and where values are drawn between them.
struct band {
    // The limits are swapped at first, so that the first value replaces both.
    double Low = std::numeric_limits<double>::max();
    double High = std::numeric_limits<double>::lowest();

    // Larger values lie higher, with a smaller y. The padding is at least 0.5, which prevents a
    // division by zero for a flat line: if all values are 21, y is 96 - 0.5 / 1 * 92 = 50.
    double Y(double value) const {
        const double pad = std::max(0.12 * (High - Low), 0.5);
        return 96 - (value - Low + pad) / (High - Low + 2 * pad) * 92;
    }
};

Line::Series seriesOf(const LineInput& input, const Scale& scale, const band& band,
                      const Window& window) {
    // A target holds until it is changed, so its line goes across and then up or down instead of
    // sloping.
    const bool stepped = input.Class == Target;
    // Only the last of the points at or before the left edge counts.
    auto points = input.Points;
    while (points.size() > 1 && points[1].At <= window.From) points = points.subspan(1);
    std::string path;
    for (const auto& point : points) {
        const bool first = path.empty();
        AppendNum(path += first ? "M" : stepped ? " H" : " L", window.X(point.At));
        AppendNum(path += stepped && !first ? " V" : " ", band.Y(scale.Convert(point.V)));
    }
    // The last value still holds, so the line is carried on to the right edge.
    AppendNum(path += " H", StripWidth);
    // Closes the shape along the bottom, back to where the line began. If points were skipped
    // above, the first one lies at or before the left edge, and X puts both it and the line's
    // start at 0.
    auto area = stepped ? "" : path + " V100 H" + chart::Num(window.X(input.Points[0].At)) + " Z";
    return {input.Name, input.Class, std::move(path), std::move(area),
            scale.Text(scale.Convert(input.Points.back().V))};
}

// A column for each hour, with a tooltip that has the values at its end.
std::vector<chart::Rect> hoverOf(const std::vector<LineInput>& inputs, const Scale& scale,
                                 const Window& window) {
    struct cursor {
        Points Ahead;
        std::string Text;  // the value of the last point that was passed
    };
    // One for each input, at the same index. Each moves only forward, so a point is passed once
    // for all the columns together.
    std::vector<cursor> cursors;
    cursors.reserve(inputs.size());
    for (const auto& input : inputs) cursors.push_back({input.Points});

    std::vector<chart::Rect> columns;
    columns.reserve(window.Hours.size());
    for (const auto& hour : window.Hours) {
        std::string title;
        for (size_t i = 0; i < inputs.size(); i++) {
            auto& [ahead, text] = cursors[i];
            const home::Point* last = nullptr;
            // A point exactly at the hour's end still counts for this hour.
            for (; !ahead.empty() && ahead[0].At <= hour.End; ahead = ahead.subspan(1)) {
                last = ahead.data();
            }
            // Without a new point the text from an earlier hour stays, since the value hasn't
            // changed.
            if (last != nullptr) text = scale.Text(scale.Convert(last->V));
            if (text.empty()) continue;
            title += title.empty() ? hour.EndText + ": " : ", ";
            if (inputs.size() > 1) title.append(inputs[i].Name) += ' ';
            title += text;
        }
        // Hours before the first point of any line get no column.
        if (title.empty()) continue;
        columns.push_back(
            {"hover", hour.X, 0, std::max(hour.W, 1.0), chart::Height, std::move(title)});
    }
    return columns;
}

}  // namespace

// The length must be above zero, since X divides by it and HourOf needs at least one hour. From,
// Now and Zone are set before the body because X and nextHour use them there.
Window::Window(WallTime now, Duration length, zone::Zone zone)
    : From(now - length), Now(now), Zone(std::move(zone)), Name(chart::SpanName(length)) {
    const bool weekday = length > hours(24);
    Axis = {chart::ClockLabel(From, Zone, weekday),
            chart::ClockLabel(From + length / 2, Zone, weekday)};
    // The first and last hours can be cut short: from 14:10 to 15:40 gives 14:10 to 15:00 and
    // 15:00 to "now".
    for (auto start = From; start < Now; start = Hours.back().End) {
        const auto end = std::min(nextHour(start, Zone), Now);
        Hours.push_back({end, X(start), X(end) - X(start), ClockOrNow(end)});
    }
}

// Times outside the window land on its edges. Counting in double keeps the division from dropping
// the fraction.
double Window::X(WallTime time) const {
    const std::chrono::duration<double> passed = std::clamp(time, From, Now) - From;
    return passed / (Now - From) * StripWidth;
}

size_t Window::HourOf(WallTime time) const {
    // Finds the first hour that ends after the time, so 15:00 belongs to the hour that starts
    // then. The last hour is left out of the search and is the answer when no other fits, which
    // keeps the index in range.
    const auto hour =
        std::ranges::upper_bound(Hours.begin(), Hours.end() - 1, time, {}, &Hour::End);
    return static_cast<size_t>(hour - Hours.begin());
}

std::string Window::ClockOrNow(WallTime time) const {
    return time < Now ? look::HourText(time, Zone) : "now";
}

std::string HowLong(Duration time) {
    // Drops the seconds: 59 s is "under a minute", and 125 minutes are "2 h 5 min".
    const auto minutes = time / std::chrono::minutes(1);
    if (minutes < 1) return "under a minute";
    if (minutes < 60) return std::to_string(minutes) + " min";
    const auto whole = std::to_string(minutes / 60) + " h";
    return minutes % 60 == 0 ? whole : whole + " " + std::to_string(minutes % 60) + " min";
}

// The graph must have IsOn set. Neighbouring points that are on become one bar, from the first of
// them to the next point that is off.
std::optional<Spans> SpansOf(const Graph& graph, Points points, const Window& window) {
    constexpr double minWidth = 4;
    const auto isOn = [&](const home::Point& point) { return graph.IsOn(point.V); };
    Spans spans{.Word = graph.Word, .Alarmed = graph.Alarm};
    Duration total{};
    for (auto off = points.begin();;) {
        const auto on = std::find_if(off, points.end(), isOn);
        if (on == points.end()) break;
        off = std::find_if_not(on, points.end(), isOn);
        const bool isOnNow = off == points.end();
        const auto end = isOnNow ? window.Now : off->At;
        // Also makes sure that From is before the end, as clamp below requires.
        if (end <= window.From) continue;
        const auto start = std::clamp(on->At, window.From, end);  // the clock may have gone back
        // Moves a bar near the right edge to the left, so that its least width still fits.
        const double left = std::min(window.X(start), StripWidth - minWidth);
        auto title = std::string(graph.Word) + " " + look::HourText(start, window.Zone) + "–" +
                     (isOnNow ? "now" : look::HourText(end, window.Zone)) + " (" +
                     HowLong(end - start) + ")";
        spans.Bars.push_back({"", left, 0, std::max(window.X(end) - left, minWidth),
                              chart::StripHeight, std::move(title)});
        // Adds the real time within the window, not the width of a bar that was widened to be
        // seen.
        total += end - start;
    }
    // Also covers an empty history, so points[0] exists below.
    if (spans.Bars.empty()) return {};
    spans.Gap = window.X(points[0].At);
    spans.Total = HowLong(total);
    return spans;
}

std::vector<WallTime> Transitions(const Graph& graph, Points points, WallTime from) {
    std::vector<WallTime> times;
    bool wasOn = true;  // a history that begins with "on" doesn't tell since when
    for (const auto& point : points) {
        const bool isOn = graph.IsOn(point.V);
        // Points up to `from` aren't listed but still update wasOn, so something already on by
        // then isn't taken for a new start.
        if (isOn && !wasOn && point.At > from) times.push_back(point.At);
        wasOn = isOn;
    }
    return times;
}

chart::Chart ActivityChart(const std::vector<int>& changesByHour, const Window& window) {
    constexpr double maxLength = 96;
    // The list needs a count for each of the window's hours, in the same order. If all are 0,
    // nothing divides by max, since only hours with changes get a bar.
    const int max = *std::ranges::max_element(changesByHour);
    chart::Chart activity{.Label = "Changes by the hour",
                          .W = StripWidth,
                          .Top = std::to_string(max),
                          .Grid = {50},
                          .Axis = window.Axis};
    auto start = window.ClockOrNow(window.From);
    for (size_t i = 0; i < window.Hours.size(); i++) {
        const auto& hour = window.Hours[i];
        if (const int changes = changesByHour[i]; changes > 0) {
            // With a maximum of 8, an hour with 2 changes gets 96 * 2 / 8 = 24.
            const double length = maxLength * changes / max;
            activity.Bars.push_back(
                {"bar act", hour.X + 3, chart::Height - length, std::max(hour.W - 6, 2.0), length});
        }
        // Quiet hours get a tooltip too, and each begins with the text at which the one before
        // ended.
        activity.Hover.push_back(
            {"hover", hour.X, 0, std::max(hour.W, 1.0), chart::Height,
             Format("{}–{}: {}", start, hour.EndText, look::Counted(changesByHour[i], "change"))});
        start = hour.EndText;
    }
    return activity;
}

// Goes over the inputs twice, because the band must cover all of them before the first can be
// drawn. Each input needs at least one point.
Line LineOf(const std::vector<LineInput>& inputs, const Scale& scale, const Window& window) {
    band band;
    auto earliest = window.Now;
    for (const auto& input : inputs) {
        const auto [low, high] = std::ranges::minmax(input.Points, {}, &home::Point::V);
        // Converts just the two extremes, which relies on Convert keeping the order of values.
        band.Low = std::min(band.Low, scale.Convert(low.V));
        band.High = std::max(band.High, scale.Convert(high.V));
        earliest = std::min(earliest, input.Points[0].At);
    }
    Line line{.Top = scale.Text(band.High),
              .Bottom = scale.Text(band.Low),
              .Gap = window.X(earliest),
              .Hover = hoverOf(inputs, scale, window)};
    for (const auto& input : inputs) line.All.push_back(seriesOf(input, scale, band, window));
    return line;
}

}  // namespace tarnwel::ui::homeview
