/*
 * Parses the text of a yearly rule and tells which of its periods holds at a time. rule::Parse
 * takes the parts from a reader strictly from front to back and asks once, at the end, whether
 * they all fitted. rule::at has yearly::in work out both changes for the year of the time, with
 * days counted by daysFromCivil, and compares.
 */
#include <chrono>
#include <cstdlib>

#include "platform/zone/rules.h"

namespace tarnwel::zone {

namespace {

constexpr int64_t day = 86400;

int yearOf(int64_t time) {
    // Rounds down, so that the second before 1970 falls in 1969; division toward zero would give
    // 1970.
    const auto date =
        std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds(std::chrono::seconds(time)));
    return static_cast<int>(std::chrono::year_month_day(date).year());
}

// Day 0 was a Thursday, 4 when Sunday is 0. The second % serves days before 1970: day -5 gives -1,
// then 6, a Saturday.
int weekdayOf(int64_t days) { return static_cast<int>(((days + 4) % 7 + 7) % 7); }

}  // namespace

int64_t daysFromCivil(int year, int month, int dayOfMonth) {
    const int months = month - 1;
    // Division rounds toward zero, so a negative rest takes off one more year: month 0 becomes
    // December of the year before. Month 13 becomes January of the next.
    const int years = months / 12 - (months % 12 < 0 ? 1 : 0);
    const std::chrono::year_month_day first(
        std::chrono::year(year + years),
        std::chrono::month(static_cast<unsigned>(months - years * 12 + 1)), std::chrono::day(1));
    return std::chrono::sys_days(first).time_since_epoch().count() + dayOfMonth - 1;
}

int64_t yearly::in(int year) const {
    int64_t days = 0;
    if (form == Form::Week) {
        const int64_t first = daysFromCivil(year, month, 1);
        // M10.5.0 in 2024: October 1 is a Tuesday, so the first Sunday is 5 days on and the fifth
        // 33, on November 3, which goes back to October 27.
        days = first + (day - weekdayOf(first) + 7) % 7 + (week - 1) * 7;
        if (days >= daysFromCivil(year, month + 1, 1)) days -= 7;  // the fifth week means the last
    } else {
        days = daysFromCivil(year, 1, 1) + day;
        const bool leap = std::chrono::year(year).is_leap();
        // J60 is March 1 in any year: 59 days after January 1, or 60 in a leap year, where
        // February 29 isn't counted.
        if (form == Form::DayWithoutLeap) days += leap && day >= 60 ? 0 : -1;
    }
    return days * zone::day + time;
}

const period& rule::at(int64_t time) const {
    if (!summer) return standard;
    const int year = yearOf(time + standard.offset);
    // The start is told by standard clocks and the end by summer clocks, so each takes off a
    // different offset.
    const int64_t begins = start.in(year)-standard.offset;
    const int64_t ends = end.in(year)-summer->offset;
    // South of the equator summer time includes the new year.
    const bool isSummer =
        begins < ends ? time >= begins && time < ends : time >= begins || time < ends;
    return isSummer ? *summer : standard;
}

namespace {

// Reads the text of a rule from its front. After the first mismatch everything fails.
class reader {
public:
    explicit reader(std::string_view text) : text(text) {}

    bool finished() const { return good && text.empty(); }
    bool atEnd() const { return text.empty(); }
    bool startsTime() const {
        return !text.empty() && (text[0] == '-' || text[0] == '+' || isDigit(text[0]));
    }

    bool take(char c) {
        if (text.empty() || text[0] != c) return false;
        text.remove_prefix(1);
        return true;
    }
    void expect(char c) {
        if (!take(c)) good = false;
    }

    int number(int max) {
        int value = 0;
        if (text.empty() || !isDigit(text[0])) good = false;
        // Stops as soon as the value passes max, so a long row of digits can't overflow it.
        while (!text.empty() && isDigit(text[0]) && value <= max) {
            value = value * 10 + (text[0] - '0');
            text.remove_prefix(1);
        }
        if (value > max) good = false;
        return value;
    }

    // Reads "PST", or "<+03>" for a name that isn't only letters.
    std::string name() {
        const bool quoted = take('<');
        const size_t end = quoted ? text.find('>') : text.find_first_of("+-,0123456789");
        std::string name(text.substr(0, end));
        text.remove_prefix(name.size());
        if (quoted) expect('>');
        if (name.size() < 3) good = false;
        return name;
    }

    // "-2:30:15"
    int32_t time() {
        const bool negative = take('-');
        if (!negative) take('+');
        int32_t seconds = number(167) * 3600;
        if (take(':')) seconds += number(59) * 60;
        if (take(':')) seconds += number(59);
        return negative ? -seconds : seconds;
    }

    yearly change() {
        yearly on;
        expect(',');
        if (take('M')) {
            on.month = number(12);
            expect('.');
            on.week = number(5);
            expect('.');
            on.day = number(6);
            if (on.month == 0 || on.week == 0) good = false;
        } else {
            on.form = take('J') ? yearly::Form::DayWithoutLeap : yearly::Form::DayOfYear;
            on.day = number(365);
        }
        if (take('/')) on.time = time();
        return on;
    }

private:
    static bool isDigit(char c) { return c >= '0' && c <= '9'; }

    std::string_view text;
    bool good = true;
};

}  // namespace

std::optional<rule> rule::Parse(std::string_view text) {
    reader from(text);
    rule parsed;
    parsed.standard.abbreviation = from.name();
    parsed.standard.offset = -from.time();  // in this format west is positive
    if (!from.atEnd()) {
        period summer{0, from.name()};
        summer.offset = from.startsTime() ? -from.time() : parsed.standard.offset + 3600;
        parsed.summer = summer;
        parsed.start = from.change();
        parsed.end = from.change();
    }
    // Also refuses text left over after a complete rule.
    if (!from.finished()) return std::nullopt;
    return parsed;
}

}  // namespace tarnwel::zone
