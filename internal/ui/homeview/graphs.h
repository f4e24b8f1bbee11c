#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "internal/home/history.h"
#include "internal/ui/chart/chart.h"
#include "internal/ui/homeview/controls.h"

// The graphs of the controls' histories. All are chart::StripWidth wide, and each is made in one
// pass over its points.
namespace tarnwel::ui::homeview {

using Points = std::span<const home::Point>;  // oldest first

// The time that the graphs show.
struct Window {
    Window(WallTime now, Duration length, zone::Zone zone);

    // An hour of the clock. The first and the last may be cut short.
    struct Hour {
        WallTime End;
        double X = 0;
        double W = 0;
        std::string EndText;  // ClockOrNow
    };

    WallTime From;
    WallTime Now;
    zone::Zone Zone;
    std::string Name;  // "the day"
    chart::Axis Axis;
    std::vector<Hour> Hours;

    double X(WallTime time) const;
    size_t HourOf(WallTime time) const;  // its index in Hours
    std::string ClockOrNow(WallTime time) const;
};

// When a control was on.
struct Spans {
    std::vector<chart::Rect> Bars;
    double Gap = 0;  // width of the part before its history begins
    std::string Total;
    std::string_view Word;
    bool Alarmed = false;
};
// None when it was never on within the window.
std::optional<Spans> SpansOf(const Graph& graph, Points points, const Window& window);

// The times after `from` when it went from off to on.
std::vector<WallTime> Transitions(const Graph& graph, Points points, WallTime from);
chart::Chart ActivityChart(const std::vector<int>& changesByHour, const Window& window);

struct LineInput {
    std::string Name;
    std::string_view Class;   // "s0" to "s4", or Target
    homeview::Points Points;  // at least one
};
// The class of a value that is set, not measured. It is drawn in steps, and without an area.
inline constexpr std::string_view Target = "target";

// Values over time.
struct Line {
    struct Series {
        std::string Name;
        std::string_view Class;
        std::string Path;
        std::string Area;
        std::string Now;  // its last value
    };

    std::string Top;  // the highest value
    std::string Bottom;
    double Gap = 0;
    std::vector<Series> All;
    std::vector<chart::Rect> Hover;
};
Line LineOf(const std::vector<LineInput>& inputs, const Scale& scale, const Window& window);

std::string HowLong(Duration time);  // "under a minute", "15 min", "3 h 5 min"

}  // namespace tarnwel::ui::homeview
