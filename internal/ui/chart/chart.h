#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "platform/html/html.h"
#include "platform/zone/zone.h"

// Graphs as SVG. A drawing has coordinates of its own, with 0 at the top, and the browser stretches
// it to its box; so all texts stand outside of it.
namespace tarnwel::ui::chart {

inline constexpr double Height = 100;       // of a Chart
inline constexpr double StripWidth = 1000;  // of a row in a timeline
inline constexpr double StripHeight = 10;

// In all shapes, Class is a constant that the style sheet knows.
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

// What is written below a graph, beside "now".
struct Axis {
    std::string From;
    std::string Mid;
};

struct Chart {
    std::string Label;  // for those who can't see it
    double W = 0;
    std::string Top;           // the value at the top of the scale
    double Gap = 0;            // the width at the left from before there were data
    std::vector<double> Grid;  // the heights of its lines
    chart::Axis Axis;
    std::vector<Path> Areas;
    std::vector<Rect> Bars;
    std::vector<Path> Lines;
    std::vector<Rect> Hover;  // unseen; they carry the tooltips
};

html::Markup Draw(const Chart& chart);
html::Markup Draw(const Axis& axis);

// A page has thousands of shapes, so these write straight to its end.
void Append(html::Markup& page, const std::vector<Rect>& rects);
void Append(html::Markup& page, const std::vector<Path>& paths);
html::Markup NoData(double width, double height, std::string_view why);  // nothing without a width

// An entry of <ul class="legend">: a sample of the shapes of a class, and what they stand for.
html::Markup LineKey(std::string_view shapeClass, const html::Markup& meaning);
html::Markup BoxKey(std::string_view shapeClass, const html::Markup& meaning);

// With one decimal unless that is 0: "5", "76.5".
std::string Num(double value);
void AppendNum(std::string& to, double value);

std::string ClockLabel(WallTime time, const zone::Zone& zone, bool weekday);  // "Tue 09:05"
std::string SpanWords(Duration span);  // "an hour", "36 hours", "2 days"
std::string SpanName(Duration span);   // "the last hour", "the day", "the last 2 days"

}  // namespace tarnwel::ui::chart
