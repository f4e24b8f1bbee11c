/*
 * Writes charts as HTML with inline SVG, along with the words for their time spans and the entries
 * of their legends. Draw(Chart) opens the figure, appends the layers from back to front and closes
 * it with the axis. The two Append functions turn shapes into markup, and Num and AppendNum keep
 * the coordinates short. All shapes share one coordinate system, as wide as the chart's W and 100
 * high, with y growing downwards.
 */
#include "internal/ui/chart/chart.h"

#include <charconv>
#include <cmath>

#include "base/text.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::chart {

using html::Markup;

// Writes at most one decimal and no trailing zero: 12.34 becomes 123 tenths and then "12.3", and
// 12.0 becomes "12".
void AppendNum(std::string& to, double value) {
    // Printing a double takes several times as long as printing a whole number. It is needed only
    // for values that are too large for a whole number, or so near to a half that multiplying might
    // round them wrongly.
    const double tenths = std::rint(value * 10);
    // The comparison is negated so that NaN, which fails both tests, also takes the slow way, as
    // negative tenths do. 12.25 gives 122.5, exactly a half, and goes there too.
    if (!(tenths >= 0 && tenths < 1e9) || std::fabs(value * 10 - tenths) > 0.499) {
        to += Format("{:.1f}", value);
        if (to.ends_with(".0")) to.resize(to.size() - 2);
        return;
    }
    const auto whole = static_cast<unsigned>(tenths);
    // Tenths below 1e9 leave at most 8 digits before the point, so with the point and one decimal
    // 10 characters are enough.
    char digits[16];
    char* end = std::to_chars(digits, digits + 10, whole / 10).ptr;
    if (whole % 10 != 0) {
        *end++ = '.';
        *end++ = static_cast<char>('0' + whole % 10);
    }
    to.append(digits, static_cast<size_t>(end - digits));
}

std::string Num(double value) {
    std::string text;
    AppendNum(text, value);
    return text;
}

std::string ClockLabel(WallTime time, const zone::Zone& zone, bool weekday) {
    const auto hour = look::HourText(time, zone);
    return weekday ? Format("{} {}", look::WeekdayName(zone.At(time).Weekday()), hour) : hour;
}

// Counts whole hours, so 90 minutes are "an hour". Days are used only if they come out even: 48
// hours are "2 days", but 36 stay "36 hours".
std::string SpanWords(Duration span) {
    const auto hours = span / std::chrono::hours(1);
    if (hours == 1) return "an hour";
    if (hours == 24) return "a day";
    return hours % 24 != 0 ? Format("{} hours", hours) : Format("{} days", hours / 24);
}

std::string SpanName(Duration span) {
    const auto hours = span / std::chrono::hours(1);
    if (hours == 24) return "the day";
    // One hour needs its own words, as SpanWords would make it "the last an hour".
    return hours == 1 ? "the last hour" : "the last " + SpanWords(span);
}

// Takes the text out of the page, appends to it directly and puts it back at the end, so nothing
// may return in between. The class is written without escaping and must be a plain class name.
void Append(Markup& page, const std::vector<Rect>& rects) {
    auto text = std::move(page).Release();
    const auto number = [&](std::string_view attribute, double value) {
        if (value == 0) return;  // the default
        text += attribute;
        AppendNum(text, value);
        text += '"';
    };
    for (const auto& rect : rects) {
        text += "<rect";
        if (!rect.Class.empty()) text.append(" class=\"").append(rect.Class) += '"';
        number(" x=\"", rect.X);
        number(" y=\"", rect.Y);
        number(" width=\"", rect.W);
        number(" height=\"", rect.H);
        if (rect.Title.empty()) {
            text += "/>";
        } else {
            // The title is free text, so it is escaped here; Markup::Trusted below takes the text
            // as finished markup. Browsers show it as a tooltip.
            html::AppendEscaped(text += "><title>", rect.Title);
            text += "</title></rect>";
        }
    }
    page = Markup::Trusted(std::move(text));
}

void Append(Markup& page, const std::vector<Path>& paths) {
    for (const auto& path : paths) {
        // A chart without grid lines, for example, gets no empty element.
        if (!path.D.empty())
            page += html::Write(R"(<path class="{}" d="{}"/>)", path.Class, path.D);
    }
}

Markup NoData(double width, double height, std::string_view why) {
    Markup shape;
    // The shape starts at the left edge, where the oldest times are. Without a gap nothing is
    // drawn.
    if (width > 0) Append(shape, {Rect{"nodata", 0, 0, width, height, std::string(why)}});
    return shape;
}

Markup Draw(const Axis& axis) {
    return html::Write(R"(<p class="axis"><span>{}</span><span>{}</span><span>now</span></p>)",
                       axis.From, axis.Mid);
}

// SVG paints later elements over earlier ones, so the order of the calls is the order of the
// layers. Hover comes last, which lets its shapes get the pointer and show their titles.
Markup Draw(const Chart& chart) {
    const auto width = Num(chart.W);
    auto figure = html::Write(R"(<figure class="chart"><p class="scale">{}</p>)"
                              R"(<svg viewBox="0 0 {} 100" preserveAspectRatio="none" role="img" )"
                              R"(aria-label="{}">{})",
                              chart.Top, width, chart.Label,
                              NoData(chart.Gap, Height, "The helper wasn't running yet"));
    Path grid{"grid"};
    // Puts all lines into one path: 25 and 50 in a chart 400 wide give "M0 25H400M0 50H400".
    for (const double y : chart.Grid) grid.D += "M0 " + Num(y) + "H" + width;
    Append(figure, {grid, Path{"base", "M0 100H" + width}});
    Append(figure, chart.Areas);
    Append(figure, chart.Bars);
    Append(figure, chart.Lines);
    Append(figure, chart.Hover);
    figure += html::Write("</svg>{}</figure>", Draw(chart.Axis));
    return figure;
}

// The drawing is hidden from screen readers, which get only the meaning. The class should be the
// one used in the chart, so that both look alike.
Markup LineKey(std::string_view shapeClass, const Markup& meaning) {
    return html::Write(R"(<li><svg class="key" viewBox="0 0 16 10" aria-hidden="true">)"
                       R"(<path class="{}" d="M0 5H16"/></svg>{}</li>)",
                       shapeClass, meaning);
}

// The box is 12 by 8 in a space of 16 by 10, which leaves 2 at each side and 1 above and below.
Markup BoxKey(std::string_view shapeClass, const Markup& meaning) {
    return html::Write(
        R"(<li><svg class="key" viewBox="0 0 16 10" aria-hidden="true">)"
        R"(<rect class="{}" x="2" y="1" width="12" height="8" rx="2"/></svg>{}</li>)",
        shapeClass, meaning);
}

}  // namespace tarnwel::ui::chart
