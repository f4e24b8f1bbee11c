/*
 * Answers what the clocks of a zone show at a time, from a TZif file. history::Parse reads the
 * file's second block, with 64-bit times, into sorted changes, and its footer into a rule for the
 * time after them. history::at searches the changes and hands later times to rule::at, which
 * computes both changes of that year from their yearly descriptions. Both parsers return nothing
 * for input that doesn't fit, so the lookups can rely on the order and indexes checked there.
 */
#include "platform/zone/rules.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

namespace tarnwel::zone {

namespace {

constexpr int64_t day = 86400;

int yearOf(int64_t time) {
    const auto date =
        std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds(std::chrono::seconds(time)));
    return static_cast<int>(std::chrono::year_month_day(date).year());
}

// 1970-01-01 was a Thursday, 4 when Sunday is 0. Adding 7 after the first % lifts the negative
// rests of earlier days.
int weekdayOf(int64_t days) { return static_cast<int>(((days + 4) % 7 + 7) % 7); }

}  // namespace

int64_t daysFromCivil(int year, int month, int dayOfMonth) {
    const int months = month - 1;
    // Month 13 is carried into the next year. Month 0 leaves the rest -1, which takes one year off
    // and gives December.
    const int years = months / 12 - (months % 12 < 0 ? 1 : 0);
    const std::chrono::year_month_day first(
        std::chrono::year(year + years),
        std::chrono::month(static_cast<unsigned>(months - years * 12 + 1)), std::chrono::day(1));
    // The days are added after the month is settled, so they may run past its end.
    return std::chrono::sys_days(first).time_since_epoch().count() + dayOfMonth - 1;
}

int64_t yearly::in(int year) const {
    int64_t days = 0;
    if (form == Form::Week) {
        const int64_t first = daysFromCivil(year, month, 1);
        // M3.2.0 in 2024: March 1 is a Friday, so the first Sunday is 2 days on and the second 9,
        // on March 10.
        days = first + (day - weekdayOf(first) + 7) % 7 + (week - 1) * 7;
        // For December this asks for month 13, which daysFromCivil carries over.
        if (days >= daysFromCivil(year, month + 1, 1)) days -= 7;  // the fifth week means the last
    } else {
        days = daysFromCivil(year, 1, 1) + day;
        const bool leap = std::chrono::year(year).is_leap();
        // Day 60 is March 1 in this form. A leap year has February 29 before it, which makes up
        // for counting from 1.
        if (form == Form::DayWithoutLeap) days += leap && day >= 60 ? 0 : -1;
    }
    // The member day hides the constant of that name, so the constant needs its namespace.
    return days * zone::day + time;
}

const period& rule::at(int64_t time) const {
    if (!summer) return standard;
    const int year = yearOf(time + standard.offset);
    // With "CET-1CEST,M3.5.0,M10.5.0/3" summer begins at 2:00 less one hour and ends at 3:00 less
    // two, both 1:00 UTC.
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
        // If ">" is missing, the name takes the whole rest and expect fails below.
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
        // The sign covers minutes and seconds too: "-2:30:15" is -9015.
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
            // number checks only the upper limit, so zero is refused here; week 0 would fall
            // before the month.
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
        // In "CET-1CEST,M3.5.0,M10.5.0/3" no time follows the second name, so summer is 3600 +
        // 3600 = 7200 seconds east.
        summer.offset = from.startsTime() ? -from.time() : parsed.standard.offset + 3600;
        parsed.summer = summer;
        parsed.start = from.change();
        parsed.end = from.change();
    }
    if (!from.finished()) return std::nullopt;
    return parsed;
}

const period& history::at(int64_t time) const {
    // The change before the one found is the last that isn't later than the time. A time equal to
    // a change already belongs to the new period.
    const auto after = std::upper_bound(changes.begin(), changes.end(), time);
    // Tested first, so that a history without changes uses its rule and not periods[0].
    if (after == changes.end() && afterwards) return afterwards->at(time);
    if (after == changes.begin()) return periods[0];
    return periods[next[static_cast<size_t>(after - changes.begin()) - 1]];
}

namespace {

// The counts in the header of each of a file's two blocks, in the file's order.
struct head {
    uint32_t utcMarks, standardMarks, leaps, changes, periods, letters;

    // The length of the block's data; `size` is that of a time.
    size_t length(size_t size) const {
        return changes * (size + 1) + periods * size_t{6} + letters + leaps * (size + 4) +
               standardMarks + utcMarks;
    }
};

constexpr size_t headLength = 44;

std::optional<head> takeHead(ByteView& file) {
    if (file.size() < headLength || AsText(file.first(4)) != "TZif") return std::nullopt;
    // Copies the view from before file is moved, as the loop below still reads through it.
    const auto count = [counts = file.subspan(20)](size_t i) {
        return ReadBig<uint32_t>(counts.subspan(4 * i));
    };
    const head numbers{count(0), count(1), count(2), count(3), count(4), count(5)};
    file = file.subspan(headLength);
    constexpr uint32_t max = 1 << 16;  // real files stay far below
    for (size_t i = 0; i < 6; i++) {
        // With this limit the sum in length stays below two million, far from an overflow.
        if (count(i) > max) return std::nullopt;
    }
    return numbers;
}

}  // namespace

std::optional<history> history::Parse(ByteView file) {
    // Looks at the octet after "TZif", which takeHead is about to move past.
    const bool isOld = file.size() < 5 || file[4] < '2';  // has only 32-bit times, until 2038
    auto numbers = takeHead(file);
    // The first block's data is skipped, but its counts are needed to find where the second
    // begins.
    if (!numbers || isOld || file.size() < numbers->length(4)) return std::nullopt;
    file = file.subspan(numbers->length(4));
    numbers = takeHead(file);
    if (!numbers || numbers->periods == 0 || file.size() < numbers->length(8)) return std::nullopt;
    const auto block = file.first(numbers->length(8));
    const auto times = block.first(numbers->changes * size_t{8});
    const auto kinds = block.subspan(times.size(), numbers->changes);
    const auto periods = block.subspan(times.size() + kinds.size(), numbers->periods * size_t{6});
    const auto letters =
        AsText(block.subspan(times.size() + kinds.size() + periods.size(), numbers->letters));

    history read;
    // Otherwise the default UTC period would stay at index 0 and shift the file's own.
    read.periods.clear();
    for (size_t i = 0; i < periods.size(); i += 6) {
        const auto offset = static_cast<int32_t>(ReadBig<uint32_t>(periods.subspan(i)));
        // The last of a period's six octets tells where its name begins in letters; the name runs
        // to the next zero octet.
        const size_t name = periods[i + 5];
        // Widened first, since the lowest int32_t has no positive counterpart.
        if (std::abs(int64_t{offset}) > 26 * 3600 || name >= letters.size()) return std::nullopt;
        const auto from = letters.substr(name);
        read.periods.push_back({offset, std::string(from.substr(0, from.find('\0')))});
    }
    for (size_t i = 0; i < numbers->changes; i++) {
        read.changes.push_back(static_cast<int64_t>(ReadBig<uint64_t>(times.subspan(i * 8))));
        read.next.push_back(kinds[i]);
        if (kinds[i] >= numbers->periods) return std::nullopt;
    }
    // upper_bound in at needs this order; equal times may follow each other.
    if (!std::is_sorted(read.changes.begin(), read.changes.end())) return std::nullopt;

    auto footer = AsText(file.subspan(block.size()));
    // The length keeps a single line break from serving as both ends. An empty text between the
    // two means that the last period goes on.
    if (footer.size() < 2 || footer.front() != '\n' || footer.back() != '\n') return std::nullopt;
    footer = footer.substr(1, footer.size() - 2);
    if (!footer.empty()) {
        read.afterwards = rule::Parse(footer);
        if (!read.afterwards) return std::nullopt;
    }
    return read;
}

}  // namespace tarnwel::zone
