#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "platform/html/html.h"
#include "platform/zone/zone.h"

// Graphs as SVG. A drawing has its own coordinates, with 0 at the top. The browser stretches it to
// its box, so all texts are outside of it.
namespace tarnwel::ui::chart {

inline constexpr double Height = 100;       // of a Chart
inline constexpr double StripWidth = 1000;  // of a row in a timeline
inline constexpr double StripHeight = 10;

// The Class of every shape is a constant from the style sheet.
struct Rect {
    std::string_view Class;
    double X = 0;
    double Y = 0;
    double W = 0;
    double H = 0;
    std::string Title;  // its tooltip, if any
};

struct Path {
    std::string_view Class;
    std::string D;
};

// The labels below a graph, to the left of "now".
struct Axis {
    std::string From;
    std::string Mid;
};

struct Chart {
    std::string Label;  // for screen readers
    double W = 0;
    std::string Top;           // the value at the top of the scale
    double Gap = 0;            // width of the part at the left that has no data yet
    std::vector<double> Grid;  // the heights of the grid lines
    chart::Axis Axis;
    std::vector<Path> Areas;
    std::vector<Rect> Bars;
    std::vector<Path> Lines;
    std::vector<Rect> Hover;  // invisible; they carry the tooltips
};

html::Markup Draw(const Chart& chart);
html::Markup Draw(const Axis& axis);

// These append to the page without a copy, since it has thousands of shapes.
void Append(html::Markup& page, const std::vector<Rect>& rects);
void Append(html::Markup& page, const std::vector<Path>& paths);
html::Markup NoData(double width, double height, std::string_view why);  // empty if the width is 0

// An entry of <ul class="legend">: a sample shape of the class, and its meaning.
html::Markup LineKey(std::string_view shapeClass, const html::Markup& meaning);
html::Markup BoxKey(std::string_view shapeClass, const html::Markup& meaning);

// With one decimal unless that is 0: "5", "76.5".
std::string Num(double value);
void AppendNum(std::string& to, double value);

std::string ClockLabel(WallTime time, const zone::Zone& zone, bool weekday);  // "Tue 09:05"
std::string SpanWords(Duration span);  // "an hour", "36 hours", "2 days"
std::string SpanName(Duration span);   // "the last hour", "the day", "the last 2 days"

}  // namespace tarnwel::ui::chart
