/*
 * Checks the numbers behind dimmable lights, from the plain mapping in numberAt to whole Trial
 * homes that are dimmed, written to and restarted. A restart is a second Trial made from the state
 * of the first, either taken from memory or decoded from the saved text. Time passes only when a
 * test advances the clock, so fades and timers reach exact points. Two tests use a second thread,
 * to show that writes don't overwrite each other and that a slow disk doesn't hold up a fade.
 */
#include "internal/helper/numbers.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/wait.h"
#include "internal/helper/trial_test.h"
#include "platform/json/record.h"
#include "tests/matter/fields.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Text;
using matter::Uint;

constexpr uint16_t light = 402;  // number 2's
enum Attribute : uint32_t { Min = 8, Max, Unit, Value };

TEST(Numbers, LevelsStandForWholeNumbers) {
    // The last two cases lie on both sides of a half: -126 / 253 is -0.498 and rounds to 0, -127 /
    // 253 is -0.502 and rounds to -1. A range from 10 down to 0 works here too, though a write
    // can't set one.
    const struct {
        int64_t level;
        int64_t min;
        int64_t max;
        int64_t want;
    } cases[] = {
        {0, 0, 100, 0},     {1, 0, 100, 0},       {2, 0, 100, 0},     {3, 0, 100, 1},
        {127, 0, 100, 50},  {128, 0, 100, 50},    {254, 0, 100, 100}, {255, 0, 100, 100},
        {64, -10, 10, -5},  {128, -10, 10, 0},    {200, 15, 30, 27},  {128, 10, 0, 5},
        {1, -506, 0, -506}, {2, -253, 253, -251}, {2, 0, -126, 0},    {2, 0, -127, -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(numberAt({.Level = c.level, .Min = c.min, .Max = c.max}), c.want)
            << c.level << " from " << c.min << " to " << c.max;
    }
}

TEST(Numbers, FollowTheLight) {
    Trial home({.Numbers = 2});
    home.Dim(light, 254);
    EXPECT_EQ(home.Happened(), "saved, saved, 402:11");
    EXPECT_EQ(home.Read(light, Value), "100");
    // Switching off saves the record, but the number stays and isn't announced.
    home.Switch(light, false);
    EXPECT_EQ(home.Happened(), "saved");
    EXPECT_EQ(home.Read(light, Value), "100");
    EXPECT_EQ(home.Saved, R"({"timers":{},"alerts":{},"dates":{},)"
                          R"("numbers":{"2":{"level":254,"on":false,"min":0,"max":100}}})");

    Trial later({.Numbers = 2}, home.Own->State());
    EXPECT_EQ(later.Read(light, Value), "100");
}

TEST(Numbers, RangesAreCheckedAsAWhole) {
    Trial home({.Numbers = 2});
    // The range starts as 0 to 100, and equal bounds are refused as well.
    EXPECT_EQ(home.Write(light, Min, Uint(100)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(light, Max, Int(0)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(light, Max, Int(1000001)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(light, Min, Text("1")), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(home.Write(light, Unit, Text("seventeen octets!")), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(light, Value, Int(1)), "im: UNSUPPORTED_WRITE");
    // None of the refused writes saved or announced anything.
    EXPECT_EQ(home.Happened(), "");
    EXPECT_EQ(home.Write(light, Min, Int(-1000000)), "ok");
    EXPECT_EQ(home.Happened(), "saved, 402:8, 402:9, 402:10, 402:11");
    EXPECT_EQ(home.Write(light, Max, Int(5)), "ok");
    EXPECT_EQ(home.Write(light, Unit, Text("l")), "ok");
    // The light was never dimmed, so the number is at the lower bound.
    EXPECT_EQ(home.Read(light, Value), "-1000000");
    EXPECT_EQ(home.Read(light, Unit), "\"l\"");
}

TEST(Numbers, TwoWritesAtOnceLoseNothing) {
    Trial home({.Numbers = 2});
    // Both threads change the same record. If reading and storing it weren't one step, a write
    // could bring back the other bound's old value. Min only falls from 0 and Max stays above 0,
    // so the range remains valid in any order.
    const auto keepWriting = [&](Attribute bound, int64_t sign) {
        for (int64_t i = 1; i <= 300; i++) {
            ASSERT_EQ(home.Write(light, bound, Int(sign * i)), "ok");
            ASSERT_EQ(home.Read(light, bound), std::to_string(sign * i));
        }
    };
    const Thread other("other", [&] { keepWriting(Min, -1); });
    keepWriting(Max, 1);
}

TEST(Numbers, AFadeGoesOnAfterARestart) {
    constexpr uint32_t timedOff = 0x42;
    constexpr uint32_t stop = 7;
    const auto nothing = [](Trial&) {};
    // These times are in tenths of a second: 36000 is an hour, 9000 a quarter of an hour and the
    // fade's 18000 half an hour.
    const auto onForAnHour = [](Trial& home) {
        home.Invoke(light, onOffCluster, timedOff, matter::With(0, 36000, 0));
    };
    // After ten of thirty minutes the level has gone a third of the way, hence 33. With the clock
    // a year behind, the rest takes the full thirty minutes again, so ten minutes later it is at
    // 33 + 67 / 3 = 55. The quarter of an hour ends 25 minutes into the fade, before its end, so
    // the level stays at 33.
    const struct {
        const char* what;
        uint8_t from;
        uint8_t to;                             // within half an hour
        std::function<void(Trial& home)> then;  // after ten minutes, before the restart
        Duration outage;                        // as the clock shows it
        const char* want;                       // after the start, ten minutes later and at the end
    } cases[] = {
        {"a short outage", 1, 254, nothing, 0s, "on 33, on 66, on 100"},
        {"over meanwhile", 1, 254, nothing, 1h, "on 100, on 100, on 100"},
        {"the clock is behind", 1, 254, nothing, -24h * 365, "on 33, on 55, on 100"},
        {"to off", 254, 0, nothing, 0s, "on 67, on 34, off 0"},
        {"to off, over meanwhile", 254, 0, nothing, 1h, "off 0, off 0, off 0"},
        {"on for an hour", 1, 254, onForAnHour, 0s, "on 33, on 66, on 100"},
        {"on for an hour, over meanwhile", 1, 254, onForAnHour, 2h, "off 100, off 100, off 100"},
        {"on for a quarter of an hour, over meanwhile", 1, 254,
         [](Trial& home) { home.Invoke(light, onOffCluster, timedOff, matter::With(0, 9000, 0)); },
         2h, "off 33, off 33, off 33"},
        {"turned off", 1, 254, [](Trial& home) { home.Switch(light, false); }, 0s,
         "off 33, off 33, off 33"},
        {"stopped", 1, 254,
         [](Trial& home) { home.Invoke(light, levelCluster, stop, matter::With(0, 0)); }, 0s,
         "on 33, on 33, on 33"},
    };
    for (const auto& c : cases) {
        Trial before({.Numbers = 2}, {.Numbers = {{2, {.Level = c.from, .On = true}}}});
        before.Invoke(light, levelCluster, 4, matter::With(c.to, 18000, 0, 0));
        before.Clock.Advance(10min);
        c.then(before);

        // The new home gets only what was written to the disk, so anything the fade needs must
        // have been saved by then.
        const auto saved = json::Decode<State>(before.Saved);
        Trial home({.Numbers = 2}, *saved, nullptr, before.Clock.Now().Wall + c.outage);
        std::string shown;
        // The first second lets everything that is already due happen; together the steps outlast
        // a whole fade.
        for (const Duration time : {Duration(1s), Duration(10min), Duration(20min)}) {
            home.Clock.Advance(time);
            shown += shown.empty() ? "" : ", ";
            shown += (home.IsOn(light) ? "on " : "off ") + home.Read(light, Value);
        }
        EXPECT_EQ(shown, c.want) << c.what;
    }
}

// The fade's steps run on the thread of all timers, and need the helper's mutex.
TEST(Numbers, AFadeGoesOnWhileATickWaitsForTheDisk) {
    Signal saving;
    Signal saved;
    Trial home({.Timers = 1, .Numbers = 2}, {.Timers = {{1, {.Seconds = 1}}}}, [&](Config& config) {
        // Holds up the save until the test sets the second signal. The wait has a clock of its
        // own, apart from the one the test advances.
        config.Flush = [&] {
            kit::FakeClock clock;
            saving.Set();
            EXPECT_TRUE(saved.Wait(Context::Root(clock)));
        };
    });
    // Starts the timer of one second, so that the tick below has something to save.
    home.Switch(102, true);
    home.Invoke(light, levelCluster, 4, matter::With(254, 20, 0, 0));  // within two seconds
    home.Clock.Advance(1s);
    const Thread slow("slow", [&] { home.Own->Tick(home.Clock.Now()); });
    // From here on the tick is known to be inside Flush.
    ASSERT_TRUE(saving.Wait(Context::Root(home.Clock)));
    // Runs the second half of the fade. If the tick kept the mutex while it saves, the steps would
    // wait for a release that comes only after the check below.
    home.Clock.Advance(1s);
    EXPECT_EQ(home.Read(light, Value), "100");
    saved.Set();
}

}  // namespace
}  // namespace tarnwel::helper
