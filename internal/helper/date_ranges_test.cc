/*
 * Tests the date ranges, first contains alone and then whole homes on a fake clock. The homes
 * start with a given state and wall time, and the tests move the clock and look at the contacts on
 * endpoints 301 to 303. Several of them turn on Since, the time of the last judgment, which tells
 * a clock that is behind from one that is right.
 */
#include "internal/helper/date_ranges.h"

#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

// Both ends belong to a range, and 229 to 229 is a range of one day. 1301, 0 and 431 aren't days,
// so their ranges contain nothing.
TEST(DateRanges, Contain) {
    const struct {
        Dates range;
        int64_t day;
        bool want;
    } cases[] = {
        {{1201, 1231}, 1215, true}, {{1201, 1231}, 101, false}, {{1201, 1231}, 1201, true},
        {{1201, 1231}, 1231, true}, {{1220, 105}, 1224, true},  {{1220, 105}, 103, true},
        {{1220, 105}, 105, true},   {{1220, 105}, 106, false},  {{229, 229}, 229, true},
        {{229, 229}, 301, false},   {{1301, 101}, 101, false},  {{0, 101}, 101, false},
        {{101, 431}, 201, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(contains(c.range, c.day), c.want)
            << c.range.From << " to " << c.range.Until << ": " << c.day;
    }
}

TEST(DateRanges, FollowTheDayInTheHomesZone) {
    Trial home({.Dates = 1}, {.Dates = {{1, {1224, 1226}}}},
               [](Config& config) { config.Location = *zone::Zone::Load("Europe/Berlin"); });
    home.Happened();
    EXPECT_FALSE(home.IsClosed(301));
    // Berlin is an hour ahead of UTC in December, so its 24 December starts at 23:00 UTC on the
    // 23rd.
    home.Clock.SetWall(WallTime(std::chrono::sys_days(std::chrono::December / 23 / 2026)) + 23h -
                       1s);
    home.Own->Tick(home.Clock.Now());
    EXPECT_FALSE(home.IsClosed(301));
    home.Advance(1s);
    EXPECT_TRUE(home.IsClosed(301));
    EXPECT_EQ(home.Happened(), "saved");
}

TEST(DateRanges, StayAsTheyWereUntilTheTimeIsKnown) {
    // On 17 October the first range is rightly closed, the second rightly open, and the third
    // wrongly closed.
    const State kept{.Dates = {{1, {1001, 1031, true}}, {2, {101, 101}}, {3, {101, 102, true}}}};
    kit::FakeClock start;
    const auto today = start.Now().Wall;  // 17 October
    Trial home({.Dates = 3}, kept, {}, WallTime());
    const auto shown = [&] {
        return std::vector{home.IsClosed(301), home.IsClosed(302), home.IsClosed(303)};
    };
    std::string told;
    home.OnChange = [&](const dm::Change& change) {
        if (change.Event != nullptr) told += Format("{} ", change.Path.Endpoint);
    };
    // Even a whole day changes nothing, because judge returns before it looks at lastAnswers while
    // the date is unknown.
    home.Advance(24h);
    EXPECT_EQ(shown(), std::vector({true, false, true}));
    home.Clock.SetWall(today);
    home.Advance(1s);
    EXPECT_EQ(shown(), std::vector({true, false, false}));
    // The other two ranges get their Since now as well, but their contacts keep their values and
    // so send no event.
    EXPECT_EQ(told, "303 ");
}

// As on a board whose clock goes on from the last time that was saved.
TEST(DateRanges, StayAsTheyWereWhileTheClockIsBehind) {
    const auto midnight = WallTime(std::chrono::sys_days(std::chrono::December / 24 / 2026));
    std::string saved;
    {
        // Leaves a saved state whose Since is midnight, when the range closed.
        Trial home({.Dates = 1}, {.Dates = {{1, {1224, 1226}}}}, {}, midnight - 1s);
        home.Advance(1s);
        EXPECT_TRUE(home.IsClosed(301));
        saved = home.Saved;
    }
    const auto kept = *json::Decode<State>(saved);
    // The clock starts half an hour before Since, so the range stays closed at first. An hour's
    // correction leads to 24 December, which is in the range, and 96 hours lead to 27 December,
    // which is after it.
    for (const auto& [correction, want] : {std::pair{1h, true}, {96h, false}}) {
        Trial home({.Dates = 1}, kept, {}, midnight - 30min);
        home.Advance(10s);
        EXPECT_TRUE(home.IsClosed(301));
        home.Clock.StepWall(correction);
        home.Advance(1s);
        EXPECT_EQ(home.IsClosed(301), want);
    }
    // It was wrong when that was saved, and is right now.
    Trial home({.Dates = 1}, kept, {}, midnight - 240h);
    // The clock starts on 14 December and stays behind Since throughout. After 24 hours the range
    // is judged by the clock nevertheless, and 15 December is outside it.
    home.Advance(24h - 1s);
    EXPECT_TRUE(home.IsClosed(301));
    home.Advance(2s);
    EXPECT_FALSE(home.IsClosed(301));
}

TEST(DateRanges, ATimeInTheFutureCountsOnlyOnce) {
    kit::FakeClock clock;
    const State wrong{.Dates = {{1, {1201, 1231, false, clock.Now().Wall + 24h * 365}}}};
    Trial first({.Dates = 1}, wrong);
    // After a day, judge replaces the Since that lies a year ahead with the clock's own time. The
    // next home starts later than that, so it is judged at once.
    first.Advance(24h + 1s);
    Trial next({.Dates = 1}, json::Decode<State>(first.Saved).value_or(wrong), {},
               WallTime(std::chrono::sys_days(std::chrono::December / 1 / 2026)));
    next.Advance(1s);
    EXPECT_TRUE(next.IsClosed(301));
}

TEST(DateRanges, Settings) {
    Trial home({.Dates = 1});  // on 17 October
    const struct {
        uint32_t attribute;
        uint64_t day;
        const char* want;
        bool inRange;
    } cases[] = {
        {2, 1001, "ok", false},
        {3, 1031, "ok", true},
        {3, 1332, "im: CONSTRAINT_ERROR", true},
        {3, 230, "im: CONSTRAINT_ERROR", true},
        {2, 1018, "ok", false},
        {2, 1017, "ok", true},
        {3, 0, "ok", false},
    };
    // The first write leaves until at 0, so the range is still empty. Refused days change nothing:
    // the contact stays closed after 1332 and 230.
    for (const auto& c : cases) {
        EXPECT_EQ(home.Write(301, c.attribute, matter::Uint(c.day)), c.want) << c.day;
        EXPECT_EQ(home.IsClosed(301), c.inRange) << c.day;
    }
    EXPECT_EQ(home.Saved, R"({"timers":{},"alerts":{},"dates":{"1":{"from":1017,"until":0}}})");
    EXPECT_EQ(home.Read(301, 2) + " " + home.Read(301, 3), "1017 0");
}

}  // namespace
}  // namespace tarnwel::helper
