/*
 * Checks the wording where rounding, a change of unit or the calendar decides it. Both tests
 * compare tables of cases against fixed moments, so the real clock plays no part.
 */
#include "internal/ui/look/words.h"

#include <gtest/gtest.h>

namespace tarnwel::ui::look {
namespace {

using namespace std::chrono_literals;

TEST(Words, SpansAndDays) {
    const WallTime now = FromUnix(1792266108);
    // The pairs sit on both sides of a limit: 400ms late is still "0s left", 2s late is "due now".
    const std::pair<std::string, const char*> cases[] = {
        {Dur(0), "not set"},
        {Dur(3600), "1h0m0s"},
        {Left(now + 1400ms, now), "1s left"},
        {Left(now - 400ms, now), "0s left"},
        {Left(now - 2s, now), "due now"},
        {Since(now + 1h, now), "just now"},
        {Since(now - 61s, now), "1 min ago"},
        {Since(now - 90min, now), "1.5 h ago"},
        {Since(now - 47h - 58min, now), "48.0 h ago"},
        {Since(now - 95h, now), "3 days ago"},
        {Uptime(-5s), "0s"},
        {Uptime(59600ms), "1m 0s"},
        {Uptime(3660s), "1h 1m"},
        {Uptime(90061s), "1d 1h"},
        {Day(229), "29 Feb"},
        {Day(230), "not set"},
        {Day(1200), "not set"},
        {Day(25701), "not set"},
        {Day(-101), "not set"},
    };
    for (const auto& [got, want] : cases) EXPECT_EQ(got, want);
}

// The clocks there went forward on Sunday, 8 March 2026.
TEST(Words, WhenSaidCountsTheDaysOfTheCalendar) {
    const auto zone = zone::Zone::Load("America/Los_Angeles").value();
    // The 8th had only 23 hours, so 24h before this moment is its midnight, and 25h before is
    // already Saturday, two dates back.
    const auto now = zone.When({2026, 3, 9, 1});
    const std::pair<Duration, const char*> cases[] = {
        {1h, "today 00:00"},    {2h, "yesterday 23:00"},         {24h, "yesterday 00:00"},
        {25h, "Sat 23:00"},     {6 * 24h, "Tue 00:00"},          {7 * 24h, "2 Mar 00:00"},
        {-24h, "10 Mar 01:00"}, {68 * 24h, "31 Dec 2025 00:00"},
    };
    // A negative `ago` lies in the future, which gets a plain date.
    for (const auto& [ago, want] : cases) EXPECT_EQ(WhenSaid(now - ago, now, zone), want);
    EXPECT_EQ(FullText(now, zone), "Mon 9 Mar 2026 01:00:00");
}

}  // namespace
}  // namespace tarnwel::ui::look
