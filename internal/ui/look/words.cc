/*
 * Turns moments, durations, dates and counts into the short texts of the pages. Callers pass in
 * the time, the current moment and the zone, so no function here reads a clock. Moments are first
 * split by the zone into civil fields, and the small helpers for day and time then build the text
 * from those. Left and Uptime round to whole seconds before they choose their words.
 */
#include "internal/ui/look/words.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::ui::look {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

constexpr auto day = 24h;

// Rounds halves away from zero.
seconds rounded(Duration time) {
    // The cast cuts toward zero, so half a second is added first: 1400ms becomes 1900ms and then
    // 1s, while -400ms becomes -900ms and then 0s.
    return std::chrono::duration_cast<seconds>(time < 0s ? time - 500ms : time + 500ms);
}

// Drops the time of day, so that two dates can be subtracted even if a day between them had 23 or
// 25 hours.
std::chrono::sys_days dateOf(const zone::Civil& civil) {
    return std::chrono::year(civil.Year) / civil.Month / civil.Day;
}

std::string dayAndMonth(const zone::Civil& civil) {
    return Format("{} {}", civil.Day, MonthName(civil.Month));
}

std::string timeOfDay(const zone::Civil& civil) {
    return Format("{:02}:{:02}:{:02}", civil.Hour, civil.Minute, civil.Second);
}

}  // namespace

std::string Dur(int64_t seconds) {
    return seconds < 1 ? "not set" : DurationText(std::chrono::seconds(seconds));
}

std::string Left(WallTime deadline, WallTime now) {
    const auto left = rounded(deadline - now);
    // A deadline that passed less than half a second ago has rounded to zero and still reads "0s
    // left".
    return left < 0s ? "due now" : DurationText(left) + " left";
}

std::string Since(WallTime time, WallTime now) {
    const auto age = now - time;
    // A time in the future has a negative age and ends here too.
    if (age < 1min) return "just now";
    if (age < 1h) return Format("{} min ago", age / 1min);
    // Hours run on to two days, so the last line starts at "2 days ago" and needs no singular.
    if (age < 2 * day) return Format("{:.1f} h ago", age / std::chrono::duration<double>(1h));
    return Format("{} days ago", age / day);
}

std::string Uptime(Duration time) {
    // Rounding comes before the choice of units, so 59600ms reads "1m 0s" and not "60s".
    const auto up = std::max(rounded(time), 0s);
    if (up < 1min) return Format("{}s", up.count());
    if (up < 1h) return Format("{}m {}s", up / 1min, up % 1min / 1s);
    if (up < day) return Format("{}h {}m", up / 1h, up % 1h / 1min);
    return Format("{}d {}h", up / day, up % day / 1h);
}

std::string Day(int monthAndDay) {
    const zone::Civil date{.Month = monthAndDay / 100, .Day = monthAndDay % 100};
    // The month's range is tested first: std::chrono::month need not keep values above 255, so the
    // 257 from 25701 could turn into a real month. Without a year, 29 February passes.
    const bool exists =
        date.Month >= 1 && date.Month <= 12 && (std::chrono::month(date.Month) / date.Day).ok();
    return exists ? dayAndMonth(date) : "not set";
}

std::string_view MonthName(int month) {
    static constexpr std::array names{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    // at throws for a month outside 1 to 12.
    return names.at(month - 1);
}

std::string_view WeekdayName(int weekday) {
    static constexpr std::array names{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    return names.at(weekday);
}

std::string HourText(WallTime time, const zone::Zone& zone) {
    // Formatted by hand for speed, since the graphs' tooltips need it many thousand times.
    const auto digit = [](int value) { return static_cast<char>('0' + value % 10); };
    const auto civil = zone.At(time);
    return {digit(civil.Hour / 10), digit(civil.Hour), ':', digit(civil.Minute / 10),
            digit(civil.Minute)};
}

std::string ClockText(WallTime time, const zone::Zone& zone) {
    const auto civil = zone.At(time);
    return dayAndMonth(civil) + " " + timeOfDay(civil);
}

std::string FullText(WallTime time, const zone::Zone& zone) {
    const auto civil = zone.At(time);
    return Format("{} {} {} {}", WeekdayName(civil.Weekday()), dayAndMonth(civil), civil.Year,
                  timeOfDay(civil));
}

std::string WhenSaid(WallTime time, WallTime now, const zone::Zone& zone) {
    const auto then = zone.At(time);
    const auto today = zone.At(now);
    const auto hour = HourText(time, zone);
    const auto daysAgo = (dateOf(today) - dateOf(then)).count();
    if (daysAgo == 0) return "today " + hour;
    if (daysAgo == 1) return "yesterday " + hour;
    // Stops at six days, since a week ago the weekday would have today's name. A future date has a
    // negative count and is shown as a date below.
    if (daysAgo > 1 && daysAgo < 7) return Format("{} {}", WeekdayName(then.Weekday()), hour);
    if (then.Year == today.Year) return dayAndMonth(then) + " " + hour;
    return Format("{} {} {}", dayAndMonth(then), then.Year, hour);
}

int Percent(int64_t part, int64_t whole) {
    if (whole <= 0) return 0;
    // The clamp keeps the result within 0 to 100, and 199 of 200 gives 99.
    return static_cast<int>(std::clamp<int64_t>(part, 0, whole) * 100 / whole);
}

std::string Counted(int64_t count, std::string_view noun) {
    return std::to_string(count).append(" ").append(noun).append(count == 1 ? "" : "s");
}

}  // namespace tarnwel::ui::look
