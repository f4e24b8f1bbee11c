#include "base/time_text.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/text.h"

namespace tarnwel {

namespace {

constexpr int64_t second = 1'000'000'000;

// ".25" for 250 of 1000, and nothing for 0.
std::string fraction(uint64_t part, uint64_t whole) {
    if (part == 0) return "";
    std::string digits = Format("{}", part + whole).substr(1);  // with the zeros in front
    digits.erase(digits.find_last_not_of('0') + 1);
    return "." + digits;
}

std::string inUnit(uint64_t nanoseconds, uint64_t unit, const char* name) {
    return Format("{}{}{}", nanoseconds / unit, fraction(nanoseconds % unit, unit), name);
}

}  // namespace

std::string DurationText(Duration time) {
    const int64_t signedCount = time.count();
    if (signedCount == 0) return "0s";
    const auto count = signedCount < 0 ? 0 - static_cast<uint64_t>(signedCount)
                                       : static_cast<uint64_t>(signedCount);
    std::string text = signedCount < 0 ? "-" : "";
    if (count < 1'000) return text + inUnit(count, 1, "ns");
    if (count < 1'000'000) return text + inUnit(count, 1'000, "µs");
    if (count < second) return text + inUnit(count, 1'000'000, "ms");
    const uint64_t minutes = count / (60 * second);
    if (minutes >= 60) text += Format("{}h", minutes / 60);
    if (minutes > 0) text += Format("{}m", minutes % 60);
    return text + inUnit(count % (60 * second), second, "s");
}

namespace {

struct unit {
    std::string_view name;
    int64_t length;
};

constexpr unit units[] = {{"ms", 1'000'000},  {"us", 1'000}, {"µs", 1'000},
                          {"μs", 1'000},      {"ns", 1},     {"h", 3600 * second},
                          {"m", 60 * second}, {"s", second}};

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Takes the digits off the front.
std::string_view takeDigits(std::string_view& text) {
    const auto end = std::find_if_not(text.begin(), text.end(), isDigit);
    const auto digits = text.substr(0, static_cast<size_t>(end - text.begin()));
    text.remove_prefix(digits.size());
    return digits;
}

// "1.5h" off the front, added to `sum`.
bool takePart(std::string_view& text, int64_t& sum) {
    const auto whole = takeDigits(text);
    std::string_view part;
    if (text.starts_with('.')) {
        text.remove_prefix(1);
        part = takeDigits(text);
    }
    if (whole.empty() && part.empty()) return false;
    const auto* known = std::find_if(std::begin(units), std::end(units),
                                     [&](const auto& u) { return text.starts_with(u.name); });
    if (known == std::end(units)) return false;
    text.remove_prefix(known->name.size());

    const auto count = ParseNumber(whole.empty() ? "0" : whole);
    int64_t length = 0;
    if (!count || __builtin_mul_overflow(*count, known->length, &length)) return false;
    const auto share = ParseReal("0." + std::string(part.empty() ? "0" : part));
    if (!share) return false;
    // Well below 2^53 nanoseconds, so nothing is lost.
    const auto rest = std::round(*share * static_cast<double>(known->length));
    if (__builtin_add_overflow(length, static_cast<int64_t>(rest), &length)) return false;
    return !__builtin_add_overflow(sum, length, &sum);
}

}  // namespace

std::optional<Duration> ParseDuration(std::string_view text) {
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    if (text.empty()) return std::nullopt;
    int64_t sum = 0;
    if (text == "0") text = {};
    while (!text.empty()) {
        if (!takePart(text, sum)) return std::nullopt;
    }
    return Duration(negative ? -sum : sum);
}

std::string TimeText(WallTime time, std::chrono::seconds offset) {
    if (time == WallTime{}) return "0001-01-01T00:00:00Z";
    const int64_t part = (time.time_since_epoch().count() % second + second) % second;
    const auto local = std::chrono::sys_seconds(std::chrono::seconds(UnixSeconds(time))) + offset;
    const auto day = std::chrono::floor<std::chrono::days>(local);
    const std::chrono::year_month_day date(day);
    const auto ofDay = (local - day).count();
    std::string text =
        Format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}", static_cast<int>(date.year()),
               static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), ofDay / 3600,
               ofDay / 60 % 60, ofDay % 60, fraction(static_cast<uint64_t>(part), second));
    const auto minutes = std::abs(offset.count()) / 60;
    if (minutes == 0) return text + "Z";
    return text +
           Format("{}{:02}:{:02}", offset.count() < 0 ? '-' : '+', minutes / 60, minutes % 60);
}

namespace {

// Reads a text from its front; after the first mismatch everything fails.
class reader {
public:
    explicit reader(std::string_view text) : text(text) {}

    // Exactly so many digits, for a number of `max` at most.
    int number(size_t digits, int max) {
        int value = 0;
        for (size_t i = 0; i < digits; i++) {
            if (text.size() <= i || !isDigit(text[i])) return fail();
            value = value * 10 + (text[i] - '0');
        }
        text.remove_prefix(digits);
        return value <= max ? value : fail();
    }

    bool take(std::string_view any) {
        if (text.empty() || any.find(text[0]) == any.npos) return false;
        text.remove_prefix(1);
        return true;
    }

    void expect(std::string_view any) {
        if (!take(any)) fail();
    }

    // Nanoseconds; digits after the ninth don't count.
    int64_t fraction() {
        const auto digits = takeDigits(text);
        if (digits.empty()) return fail();
        int64_t value = 0;
        for (size_t i = 0; i < 9; i++)
            value = value * 10 + (i < digits.size() ? digits[i] - '0' : 0);
        return value;
    }

    bool finished() const { return good && text.empty(); }

private:
    int fail() {
        good = false;
        return 0;
    }

    std::string_view text;
    bool good = true;
};

}  // namespace

std::optional<WallTime> ParseTime(std::string_view text) {
    reader from(text);
    const std::chrono::year year(from.number(4, 9999));
    from.expect("-");
    const std::chrono::month month(static_cast<unsigned>(from.number(2, 12)));
    from.expect("-");
    const std::chrono::day day(static_cast<unsigned>(from.number(2, 31)));
    from.expect("Tt");
    int64_t seconds = from.number(2, 23) * 3600;
    from.expect(":");
    seconds += from.number(2, 59) * 60;
    from.expect(":");
    seconds += from.number(2, 60);  // a leap second counts as the next minute's first
    const int64_t nanoseconds = from.take(".") ? from.fraction() : 0;
    if (!from.take("Zz")) {
        const bool east = from.take("+");
        if (!east) from.expect("-");
        const int hours = from.number(2, 23);
        from.expect(":");
        const int offset = hours * 3600 + from.number(2, 59) * 60;
        seconds += east ? -offset : offset;
    }
    const std::chrono::year_month_day date(year, month, day);
    if (!from.finished() || !date.ok()) return std::nullopt;
    const int64_t days = std::chrono::sys_days(date).time_since_epoch().count();
    return static_cast<int>(year) == 1 ? WallTime{} : FromUnix(days * 86400 + seconds, nanoseconds);
}

}  // namespace tarnwel
