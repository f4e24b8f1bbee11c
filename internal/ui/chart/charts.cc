/*
 * Turns a history's figures into the dashboard's four graphs. Pick chooses a Range by name, Period
 * ties it to the clock, and ChartsOf builds one plotter, whose methods each fill their own chart
 * and figures. Values pass through valuesOf, then peakOf and NiceTop set the scale, chartOf adds
 * the tooltips, and steps, curve or bars give the shapes. An empty optional means a missing value
 * throughout, and shows as a gap rather than as 0.
 */
#include "internal/ui/chart/charts.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/text.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::chart {
namespace {

using history::Figures;
using std::chrono::hours;
using std::chrono::minutes;

constexpr int maxBuckets = 100;
constexpr hours usualSpan(6);

// Takes the shortest step that divides the span into at most maxBuckets. 6 hours are 360 minutes,
// too many at 1 minute but 72 buckets at 5. If none fits, the step is an hour, and the number of
// buckets then has no limit.
Range spanRange(hours span) {
    for (const int length : {1, 5, 15, 30, 60, 120, 180, 240}) {
        const minutes step(length);
        if (span % step == minutes(0) && span / step <= maxBuckets) return {span, step};
    }
    return {span, hours(1)};
}

using values = std::vector<std::optional<double>>;  // one for each bucket

constexpr double bucketWidth = 10;
// The 6 units above it stay free. The Grid that plotter's constructor sets holds the quarters of
// this height, such as 100 - 94 / 4 = 76.5, so both must change together.
constexpr double scaleHeight = 94;  // from the base line to the top value

double leftOf(size_t bucket) { return static_cast<double>(bucket) * bucketWidth; }
double lengthOf(double value, double top) { return value / top * scaleHeight; }
double heightOf(double value, double top) { return Height - lengthOf(value, top); }

double peakOf(const values& all) {
    double peak = 0;
    for (const auto& value : all) peak = std::max(peak, value.value_or(0));
    return peak;
}

void append(std::string& path, char command, double x) { AppendNum(path += command, x); }
void append(std::string& path, char command, double x, double y) {
    append(path, command, x);
    append(path, ' ', y);
}

// Both have gaps where values are missing.
struct outline {
    std::string Line;
    std::string Area;  // between the line and the base
};

// Calls `each(first, end)` for every stretch of buckets that have values.
template <class Each>
void forStretches(const values& all, Each each) {
    // `end` stops at a missing bucket, and ++end steps over it. With values in buckets 0, 1 and 3
    // of 4, this calls each(0, 2) and each(3, 4).
    for (size_t first = 0, end = 0; first < all.size(); first = ++end) {
        while (end < all.size() && all[end]) end++;
        if (end > first) each(first, end);
    }
}

// A level line across each bucket.
outline steps(const values& all, double top) {
    outline paths;
    forStretches(all, [&](size_t first, size_t end) {
        // The part that the line and the area have in common. It leaves out the first point,
        // because the line moves there directly while the area climbs to it from the base.
        std::string onward;
        for (size_t i = first + 1; i < end; i++) {
            if (all[i] == all[i - 1]) continue;
            append(onward, 'H', leftOf(i));
            append(onward, 'V', heightOf(*all[i], top));
        }
        append(onward, 'H', leftOf(end));
        append(paths.Line, 'M', leftOf(first), heightOf(*all[first], top));
        paths.Line += onward;
        append(paths.Area, 'M', leftOf(first), Height);
        append(paths.Area, 'V', heightOf(*all[first], top));
        paths.Area += onward + "V100Z";
    });
    return paths;
}

// A straight line from the middle of one bucket to the next.
outline curve(const values& all, double top) {
    const auto middleOf = [](size_t bucket) { return leftOf(bucket) + bucketWidth / 2; };
    outline paths;
    forStretches(all, [&](size_t first, size_t end) {
        std::string points;
        for (size_t i = first; i < end; i++)
            append(points, 'L', middleOf(i), heightOf(*all[i], top));
        // The first 'L' gives way to an 'M', or the stretch would be joined to the one before it.
        paths.Line += 'M' + points.substr(1);
        if (end == first + 1) paths.Line += "h0";  // a lone point needs this to show as a dot
        append(paths.Area, 'M', middleOf(first), Height);
        paths.Area += points;
        append(paths.Area, 'L', middleOf(end - 1), Height);
        paths.Area += 'Z';
    });
    return paths;
}

// Shared by the four graphs.
class plotter {
public:
    plotter(const history::History& history, const Period& period, WallTime began);

    void Activity(Charts& charts) const;
    void Log(Charts& charts) const;
    void CPU(Charts& charts, int cores) const;
    void Memory(Charts& charts) const;

private:
    template <class Pick>
    values valuesOf(Pick pick) const {
        values all(buckets.size());
        for (size_t i = 0; i < buckets.size(); i++) {
            if (buckets[i]) all[i] = pick(*buckets[i]);
        }
        return all;
    }

    // A chart without shapes. Each bucket that has a value gets a tooltip: its time, and
    // `tell(bucket)`.
    template <class Tell>
    Chart chartOf(std::string label, std::string top, const values& all, Tell tell) const {
        Chart chart = blank;
        chart.Label = std::move(label);
        chart.Top = std::move(top);
        chart.Hover.reserve(all.size());
        // `tell` is called in order of time and only for buckets with a value. CPU and Memory rely
        // on both to end up with their latest figure.
        for (size_t i = 0; i < all.size(); i++) {
            if (!all[i]) continue;
            chart.Hover.push_back(
                {"hover", leftOf(i), 0, bucketWidth, Height, labels[i] + tell(i)});
        }
        return chart;
    }

    // Must stay above `blank`, whose width the constructor computes from the size of this.
    const std::vector<std::optional<Figures>> buckets;
    std::vector<std::string> labels;  // "09:05–09:10: "
    Chart blank;
};

plotter::plotter(const history::History& history, const Period& period, WallTime began)
    : buckets(history.Buckets(period.From, period.Range.Step, period.Range.Buckets())),
      blank{.W = leftOf(buckets.size()), .Grid = {76.5, 53, 29.5, 6}, .Axis = period.Axis} {
    blank.Gap = period.ShareOf(began) * blank.W;
    const auto step = period.Range.Step;
    auto start = look::HourText(period.From, period.Zone);
    for (auto next = period.From + step; next <= period.End; next += step) {
        auto end = look::HourText(next, period.Zone);
        labels.push_back(step == std::chrono::minutes(1) ? start + ": " : start + "–" + end + ": ");
        start = std::move(end);
    }
}

void plotter::Activity(Charts& charts) const {
    const auto timers = valuesOf([](const Figures& of) { return static_cast<double>(of.Timers); });
    const auto alerts = valuesOf([](const Figures& of) { return static_cast<double>(of.Alerts); });
    charts.PeakTimers = static_cast<int64_t>(peakOf(timers));
    charts.PeakAlerts = static_cast<int64_t>(peakOf(alerts));
    const double top = std::ceil(NiceTop(std::max(peakOf(timers), peakOf(alerts))));
    charts.Activity = chartOf("Timers running and alerts showing", Num(top), timers, [&](size_t i) {
        return look::Counted(buckets[i]->Timers, "timer") + " running, " +
               look::Counted(buckets[i]->Alerts, "alert") + " showing";
    });
    const auto paths = steps(timers, top);
    charts.Activity.Areas = {{"area-timers", paths.Area}};
    charts.Activity.Lines = {{"line-timers", paths.Line}, {"line-alerts", steps(alerts, top).Line}};
}

void plotter::Log(Charts& charts) const {
    const auto lines = valuesOf([](const Figures& of) { return static_cast<double>(of.Lines); });
    const double top = std::ceil(NiceTop(peakOf(lines)));
    // This replaces the whole chart, so it has to come before the bars are added.
    charts.Log =
        chartOf("Log lines, and those that mention an error", Num(top), lines, [&](size_t i) {
            return look::Counted(buckets[i]->Lines, "log line") + ", " +
                   std::to_string(buckets[i]->Problems) + " mentioning an error";
        });
    // Leaves 1 unit free on either side and draws nothing for 0. The bar for errors is added after
    // that for all lines, in the same place and from the same base.
    const auto bar = [&](std::string_view shapeClass, size_t bucket, int64_t count) {
        if (count == 0) return;
        const double length = lengthOf(static_cast<double>(count), top);
        charts.Log.Bars.push_back(
            {shapeClass, leftOf(bucket) + 1, Height - length, bucketWidth - 2, length});
    };
    for (size_t i = 0; i < buckets.size(); i++) {
        if (!buckets[i]) continue;
        charts.Lines += buckets[i]->Lines;
        charts.Problems += buckets[i]->Problems;
        bar("bar", i, buckets[i]->Lines);
        bar("bar bad", i, buckets[i]->Problems);
    }
}

void plotter::CPU(Charts& charts, int cores) const {
    const auto percent = valuesOf([&](const Figures& of) {
        // Without wall time this is infinite or not a number, and the bucket becomes a gap. 3
        // seconds of CPU in 60, on 2 cores, are 2.5%.
        const double share = of.CPU / of.Wall / cores * 100;
        return std::isfinite(share) ? std::optional(share) : std::nullopt;
    });
    const double top = NiceTop(peakOf(percent));
    charts.CPU = chartOf("CPU used, percent of all cores", Num(top) + "%", percent, [&](size_t i) {
        // Overwritten at each call, so the last bucket with a value decides.
        charts.CPUNow = Pct(*percent[i]);
        return charts.CPUNow + " CPU";
    });
    const auto paths = curve(percent, top);
    charts.CPU.Areas = {{"area-cpu", paths.Area}};
    charts.CPU.Lines = {{"line-cpu", paths.Line}};
}

void plotter::Memory(Charts& charts) const {
    const auto megabytes = valuesOf([](const Figures& of) {
        // 0 counts as missing. The factor turns bytes into units of 2^20 bytes.
        return of.Memory != 0 ? std::optional(static_cast<double>(of.Memory) * 0x1p-20)
                              : std::nullopt;
    });
    const double top = NiceTop(peakOf(megabytes));
    charts.Memory = chartOf("Memory, MB", Num(top) + " MB", megabytes, [&](size_t i) {
        charts.MemNow = Num(*megabytes[i]) + " MB";
        return charts.MemNow + " of memory";
    });
    const auto paths = curve(megabytes, top);
    charts.Memory.Areas = {{"area-memory", paths.Area}};
    charts.Memory.Lines = {{"line-memory", paths.Line}};
}

constexpr std::chrono::hours day(24);

}  // namespace

std::string Range::Name() const { return Format("{}h", Span.count()); }

// A time on the edge of two buckets belongs to the later one: with steps of 5 minutes, both 12:00
// and 12:04 give 12:05. The second remainder is for times before the epoch, where the first is
// negative.
WallTime Range::End(WallTime now) const {
    const Duration step = Step;
    return now - (now.time_since_epoch() % step + step) % step + step;
}

// Rounds the window down to whole hours, but to no less than one, so the list is never empty. The
// strict comparison avoids a duplicate: a window of 24 hours gives 1, 6 and 24.
std::vector<Range> Ranges(Duration window) {
    const auto whole = std::max(std::chrono::floor<hours>(window), hours(1));
    std::vector<Range> ranges;
    for (const auto span : {hours(1), usualSpan, hours(24)}) {
        if (span < whole) ranges.push_back(spanRange(span));
    }
    ranges.push_back(spanRange(whole));
    return ranges;
}

Range Pick(Duration window, std::string_view name) {
    const auto hours =
        name.ends_with('h') ? ParseNumber(name.substr(0, name.size() - 1)) : std::nullopt;
    const int64_t asked = hours.value_or(0);
    const auto ranges = Ranges(window);
    // A name that can't be parsed asks for 0, which no range has, so 6 hours are tried next. A
    // window of 3 hours doesn't offer those either and ends with its longest.
    for (const int64_t wanted : {asked, int64_t{usualSpan.count()}}) {
        for (const auto& range : ranges) {
            if (range.Span.count() == wanted) return range;
        }
    }
    return ranges.back();
}

// End has to be declared before From, which is computed from it. The body needs the member Zone,
// since the parameter has been moved from.
Period::Period(chart::Range range, WallTime now, zone::Zone zone)
    : Range(range), Zone(std::move(zone)), Now(now), End(range.End(now)), From(End - range.Span) {
    const bool weekday = range.Span >= day;
    Axis = {ClockLabel(From, Zone, weekday), ClockLabel(From + (End - From) / 2, Zone, weekday)};
}

double Period::ShareOf(WallTime time) const {
    return std::chrono::duration<double>(std::clamp(time, From, End) - From) / Range.Span;
}

Charts ChartsOf(const history::History& history, const Period& period, WallTime began, int cores) {
    Charts charts;
    if (began > period.From)
        charts.Since = ClockLabel(began, period.Zone, period.Now - began >= day);
    const plotter plot(history, period, began);
    plot.Activity(charts);
    plot.Log(charts);
    plot.CPU(charts, cores);
    plot.Memory(charts);
    return charts;
}

std::string Pct(double percent) {
    if (percent >= 10) return Format("{:.0f}%", percent);
    if (percent >= 1) return Num(percent) + "%";
    auto text = Format("{:.2f}", percent);
    // "0.50" becomes "0.5", while "0.00" is first cut to "0." and then loses its point.
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text + "%";
}

double NiceTop(double value) {
    // This also covers 0, as when there are no data, so the logarithm is defined and lengthOf
    // never divides by 0.
    if (value <= 1) return 1;
    const double power = std::pow(10, std::floor(std::log10(value)));
    for (const double factor : {1.0, 2.0, 2.5, 5.0}) {
        if (factor * power >= value) return factor * power;
    }
    // For 700 the power is 100, and even 500 is too low, which leaves 1000.
    return 10 * power;
}

}  // namespace tarnwel::ui::chart
