/*
 * Checks zones against the C library over two centuries, then against fixed cases for conversion,
 * midnight, names and damaged files. Most tests read the system's time-zone database, so it must
 * be installed, with tzdata.zi. The comparison with the library goes through the TZ variable,
 * which belongs to the whole process; the other tests load zones by name or parse data directly.
 */
#include "platform/zone/zone.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "platform/files/files.h"
#include "platform/zone/rules.h"

namespace tarnwel::zone {
namespace {

using namespace std::chrono_literals;

std::string text(const Civil& c) {
    return Format("{}-{:02}-{:02} {:02}:{:02}:{:02}", c.Year, c.Month, c.Day, c.Hour, c.Minute,
                  c.Second);
}

WallTime at(std::string_view rfc3339) { return ParseTime(rfc3339).value(); }

// What the C library shows at this time, if the zone shows something else.
std::string difference(const Zone& zone, int64_t seconds) {
    if (!std::in_range<std::time_t>(seconds)) return "";  // some boards' library ends in 2038
    const auto time = static_cast<std::time_t>(seconds);
    std::tm shown{};
    localtime_r(&time, &shown);
    // The library counts years from 1900 and months from 0. Nanoseconds stay 0 on both sides, so
    // the whole structs can be compared.
    const Civil want{shown.tm_year + 1900, shown.tm_mon + 1, shown.tm_mday,
                     shown.tm_hour,        shown.tm_min,     shown.tm_sec};
    const auto at = FromUnix(seconds);
    const Civil got = zone.At(at);
    const bool same = got == want && got.Weekday() == shown.tm_wday &&
                      zone.OffsetAt(at).count() == shown.tm_gmtoff &&
                      zone.AbbreviationAt(at) == shown.tm_zone;
    return same ? "" : Format("{}: {}, not {}", seconds, text(got), text(want));
}

// The first second whose offset differs from that at `from`; it must exist up to `to`.
int64_t changeBetween(const Zone& zone, int64_t from, int64_t to) {
    const auto before = zone.OffsetAt(FromUnix(from));
    // Halves the span while the offset at `from` stays the old one and that at `to` differs. When
    // they are one second apart, `to` is the first second after the change. A span of 703,545
    // seconds takes about 20 rounds.
    while (to - from > 1) {
        const int64_t middle = from + (to - from) / 2;
        (zone.OffsetAt(FromUnix(middle)) == before ? from : to) = middle;
    }
    return to;
}

// Checks two hundred years, and both sides of each change.
TEST(Zone, ShowsWhatTheSystemShows) {
    for (const char* name :
         {"America/Los_Angeles", "Europe/Dublin", "Australia/Lord_Howe", "America/Havana",
          "Pacific/Apia", "Africa/Casablanca", "Asia/Gaza", "America/Nuuk", "Asia/Kolkata", "UTC",
          "EST5EDT,M3.2.0,M11.1.0", "<+1030>-10:30<+11>-11,M10.1.0,M4.1.0",
          "AAA3BBB,J60/0,300/-1:30", "IST-1GMT0,M10.5.0,M3.5.0/1"}) {
        setenv("TZ", name, 1);
        // localtime_r needn't look at TZ again by itself, so the library is told here; Zone::Local
        // reads the variable when called.
        tzset();
        const Zone zone = Zone::Local();
        // For a rule alone the library knows nothing before 1971.
        const bool isRule = std::string_view(name).find(',') != std::string_view::npos;
        EXPECT_EQ(zone.Name(), isRule ? "Local" : name);
        // The extra 12,345 seconds shift the time of day at each step, so the samples don't all
        // fall on the same hour.
        constexpr int64_t step = 8 * 86400 + 12345;
        // A rule starts one step after the beginning of 1971, because the loop also looks back to
        // t - step.
        for (int64_t t = isRule ? 31536000 + step : -2208988800; t < 4102444800; t += step) {
            ASSERT_EQ(difference(zone, t), "") << name;
            // Only a different offset starts the search; a change of abbreviation alone is checked
            // just at the samples.
            if (zone.OffsetAt(FromUnix(t)) == zone.OffsetAt(FromUnix(t - step))) continue;
            const int64_t change = changeBetween(zone, t - step, t);
            ASSERT_EQ(difference(zone, change - 1), "") << name;
            ASSERT_EQ(difference(zone, change), "") << name;
        }
    }
    unsetenv("TZ");
    tzset();
}

// Parts left out take Civil's defaults, so {2026, 7, 1, 9} is 9:00:00. For parts out of range,
// December 32 at hour 25, minute -1, second 61 becomes January 2 at 1:00:01, which is 9:00:01 UTC
// in Los Angeles. Month 14, day 0 is January 31 of the next year, and month -1 is November of the
// year before.
TEST(Zone, When) {
    const struct {
        const char* zone;
        Civil civil;
        const char* want;
    } cases[] = {
        {"America/Los_Angeles", {2026, 7, 1, 9}, "2026-07-01T16:00:00Z"},
        {"America/Los_Angeles", {2026, 3, 8, 2, 30}, "2026-03-08T10:30:00Z"},   // skipped: 3:30
        {"America/Los_Angeles", {2026, 11, 1, 1, 30}, "2026-11-01T08:30:00Z"},  // the first of two
        {"America/Los_Angeles", {2026, 11, 1, 2}, "2026-11-01T10:00:00Z"},
        {"America/Los_Angeles", {2026, 12, 32, 25, -1, 61}, "2027-01-02T09:00:01Z"},
        {"Europe/Berlin", {2026, 14, 0}, "2027-01-30T23:00:00Z"},
        {"Europe/Berlin", {2026, -1, 1}, "2025-10-31T23:00:00Z"},
        {"Europe/Berlin", {2050, 3, 27, 3}, "2050-03-27T01:00:00Z"},
        {"UTC", {2026, 1, 1, 0, 0, 0, 5}, "2026-01-01T00:00:00.000000005Z"},
    };
    for (const auto& c : cases) {
        const auto zone = Zone::Load(c.zone);
        // Must stop the test here, since the next line dereferences the zone.
        ASSERT_TRUE(zone) << c.zone;
        EXPECT_EQ(TimeText(zone->When(c.civil)), c.want) << c.zone << " " << text(c.civil);
    }
}

// Where clocks change at midnight, a day may begin at 1:00, or its first hour may come twice.
TEST(Zone, Midnight) {
    // In São Paulo the clocks went back from 0:00 to 23:00, so 02:30 UTC still belongs to the
    // 17th, whose midnight was at the old offset, 02:00 UTC. The 18th began once, at 03:00 UTC. In
    // Havana's spring case the day begins at 1:00, in its autumn case with the first of two
    // midnights.
    const struct {
        const char* zone;
        const char* time;
        const char* want;
    } cases[] = {
        {"Europe/Berlin", "2026-03-29T20:00:00Z", "2026-03-28T23:00:00Z"},
        {"America/Havana", "2026-03-08T12:00:00Z", "2026-03-08T05:00:00Z"},
        {"America/Havana", "2026-11-01T12:00:00Z", "2026-11-01T04:00:00Z"},
        {"America/Sao_Paulo", "2018-02-18T02:30:00Z", "2018-02-17T02:00:00Z"},  // 23:30 again
        {"America/Sao_Paulo", "2018-02-18T03:00:00Z", "2018-02-18T03:00:00Z"},
        {"Pacific/Apia", "2011-12-30T10:00:00Z", "2011-12-30T10:00:00Z"},  // after the lost 30th
    };
    for (const auto& c : cases) {
        const auto zone = Zone::Load(c.zone);
        ASSERT_TRUE(zone) << c.zone;
        EXPECT_EQ(TimeText(zone->Midnight(at(c.time))), c.want) << c.zone << " " << c.time;
    }
}

TEST(Zone, NamesAreNoPaths) {
    // Some of these break the rules for names, while others are well-formed but lead to no zone:
    // "Europe" is a folder and "zone.tab" a table. "Local" can't be loaded either, although Name
    // may return it.
    for (const char* name :
         {"", "Local", "Europe/Atlantis", "/usr/share/zoneinfo/UTC", "../zoneinfo/UTC",
          "Europe/../UTC", "Europe\\Berlin", "Europe", "zone.tab"}) {
        const auto zone = Zone::Load(name);
        EXPECT_FALSE(zone) << name;
        EXPECT_EQ(zone ? "" : zone.error().Text(), "unknown time zone " + std::string(name));
    }
    for (const char* name : {"Europe/Berlin", "europe/berlin", "EUROPE/Berlin"}) {
        EXPECT_EQ(Zone::Load(name)->Name(), "Europe/Berlin");
    }
    EXPECT_EQ(Zone().AbbreviationAt(WallTime{}), "UTC");
}

TEST(Zone, FormerNames) {
    const std::string_view some =
        "R u 1967 2006 - O lastSu 2 0 S\nL Europe/Kyiv Europe/Kiev\n"
        "L America/Los_Angeles US/Pacific\n";
    EXPECT_EQ(presentName(some, "US/Pacific"), "America/Los_Angeles");
    // Europe/Kyiv is the target of a link here, not a former name, so nothing is found.
    EXPECT_EQ(presentName(some, "Europe/Kyiv"), "");

    const auto tzdata = files::Read("/usr/share/zoneinfo/tzdata.zi").value();
    size_t links = 0;
    for (const auto line : Split(AsText(tzdata), '\n')) {
        if (!line.starts_with("L ")) continue;
        // The former name is the last word of the line.
        const std::string former(line.substr(line.rfind(' ') + 1));
        EXPECT_TRUE(Zone::Load(former)) << former;
        links++;
    }
    // Without this, a table with no links would pass the loop unnoticed.
    EXPECT_GT(links, 100);
    EXPECT_EQ(Zone::Load("US/Pacific")->AbbreviationAt(at("2026-07-01T00:00:00Z")), "PDT");
}

TEST(History, CutShort) {
    const auto file = files::Read("/usr/share/zoneinfo/Europe/Berlin").value();
    // The whole file must parse first, or the refusals below would prove nothing.
    ASSERT_TRUE(history::Parse(file));
    // Tries every shorter length, from the empty file to one that lacks just its last byte.
    for (size_t length = 0; length < file.size(); length++) {
        EXPECT_FALSE(history::Parse(Bytes(file.begin(), file.begin() + static_cast<long>(length))));
    }
}

TEST(History, WithoutAnyPeriodIsNone) {
    // Five bytes and 39 zeros make the 44 bytes of a TZif header whose counts are all zero. It
    // comes twice, as version 2 has two blocks, and an empty rule follows.
    const std::string head = "TZif2" + std::string(39, '\0');
    EXPECT_FALSE(history::Parse(AsBytes(head + head + "\n\n")));
}

TEST(Names, CanAllBeLoaded) {
    const auto names = Names();
    // Guards against an empty list, with which the loop would check nothing.
    EXPECT_GT(names.size(), 300U);
    for (const auto& name : names) EXPECT_TRUE(Zone::Load(name)) << name;
}

}  // namespace
}  // namespace tarnwel::zone
