/*
 * Drives the timers through a trial home with a fake clock: switches and attributes go in, and a
 * text of saves, log lines, attribute changes and presses comes out. Happened returns what came
 * since its last call, so several tests call it just to discard the events of their setup. Advance
 * lets time pass with ticks, while moving the Clock alone needs a Tick by hand. The tests cover
 * normal runs, repeats, restarts, changed wall clocks, switching during a tick and the limits of
 * the settings.
 */
#include "internal/helper/timers.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

// Timers 1 to 3 have their switches at endpoints 102, 104 and 106, with the buttons at 103, 105
// and 107.
constexpr Counts three{.Timers = 3};

TEST(Timers, PressTheButtonWhenTheTimeIsUp) {
    Trial home(three);
    EXPECT_EQ(home.Write(102, 0, matter::Uint(5)), "ok");
    EXPECT_EQ(home.Happened(), "saved, 102:0");
    EXPECT_EQ(home.Saved, R"({"timers":{"1":{"seconds":5}},"alerts":{},"dates":{}})");

    home.Switch(102, true);
    EXPECT_EQ(home.Happened(), "saved, timer 1: waiting 5 s, 102:5");
    home.Advance(4s);
    // 4.5 of 5 s have passed. The half second left is rounded up to 1.
    home.Clock.Advance(500ms);
    EXPECT_EQ(home.Read(102, 5), "1");
    EXPECT_EQ(home.Happened(), "");
    home.Clock.Advance(500ms);
    // The end is noticed only by a tick, not by the passing of time.
    home.Own->Tick(home.Clock.Now());
    EXPECT_EQ(home.Happened(), "saved, timer 1: done, 102:5, 103 pressed");
    EXPECT_FALSE(home.IsOn(102));
    EXPECT_EQ(home.Read(102, 5), "0");
}

TEST(Timers, StopWithoutAPress) {
    Trial home(three, {.Timers = {{2, {.Seconds = 60}}}});
    home.Switch(104, true);
    home.Advance(2s);
    home.Happened();
    home.Switch(104, false);
    EXPECT_EQ(home.Happened(), "saved, timer 2: stopped, 104:5");
    EXPECT_TRUE(home.Own->State().Timers[2].Stopped);
    // Well past the old end of 60 s: a stopped run must not press the button later.
    home.Advance(2min);
    EXPECT_EQ(home.Happened(), "");

    home.Switch(104, true);
    EXPECT_EQ(kit::Show(home.Own->Cancel(2)), "ok");
    EXPECT_FALSE(home.IsOn(104));
    EXPECT_EQ(kit::Show(home.Own->Cancel(2)), "timer 2 isn't running");
    // Numbers begin at 1, so 0 is unknown and not merely idle.
    EXPECT_EQ(kit::Show(home.Own->Cancel(0)), "no timer 0");
}

TEST(Timers, GoOffAgainWithoutALength) {
    Trial home(three);
    home.Switch(102, true);
    EXPECT_EQ(home.Happened(), "timer 1: timer has no duration");
    EXPECT_FALSE(home.IsOn(102));
}

TEST(Timers, Repeat) {
    Trial home(three, {.Timers = {{1, {.Seconds = 60, .Repeat = true}}}});
    home.Switch(102, true);
    home.Happened();
    // Time for exactly two runs of 60 s, with the switch staying on between them.
    home.Advance(2min);
    EXPECT_EQ(home.Happened(),
              "saved, timer 1: done, again in 60 s, 102:5, 103 pressed, "
              "saved, timer 1: done, again in 60 s, 102:5, 103 pressed");
    EXPECT_TRUE(home.IsOn(102));
    // The board was asleep: one press, and then a full run.
    home.Clock.Advance(10min);
    // The next run, counted from the old end, would be over already, so it starts from now. That
    // is why 60 s are left instead of a press for each missed run.
    home.Own->Tick(home.Clock.Now());
    EXPECT_EQ(home.Happened(), "saved, timer 1: done, again in 60 s, 102:5, 103 pressed");
    EXPECT_EQ(home.Read(102, 5), "60");
}

TEST(Timers, AddRandomTime) {
    Trial home(three, {.Timers = {{1, {.Seconds = 60, .Random = 2}}}});
    std::map<std::string, int> lengths;
    for (int i = 0; i < 100; i++) {
        home.Switch(102, true);
        lengths[home.Read(102, 5)]++;
        home.Switch(102, false);
    }
    // Has to come before the lookups below, which would add a missing length to the map and so
    // hide it.
    EXPECT_EQ(lengths.size(), 3U);
    EXPECT_EQ(lengths["60"] + lengths["61"] + lengths["62"], 100);
}

TEST(Timers, OutliveARestart) {
    const auto deadline = kit::FakeClock().Now().Wall + 30s;
    // Without a start date the full length is taken from the 60 s setting, and the deadline in 30
    // s comes first.
    const State saved{.Timers = {{1, {.Seconds = 60, .Deadline = deadline}},
                                 {5, {.Seconds = 60, .Deadline = deadline}}}};
    Trial home(three, saved);
    EXPECT_TRUE(home.IsOn(102));
    home.Advance(29s);
    EXPECT_EQ(home.Happened(), "");
    home.Advance(1s);
    EXPECT_EQ(home.Happened(), "saved, timer 1: done, 102:5, 103 pressed");
    EXPECT_FALSE(home.IsOn(102));
    // Timer 5 is beyond the current count. It waits until there are more timers again.
    EXPECT_EQ(home.Own->State().Timers[5].Deadline, deadline);
}

TEST(Timers, IgnoreChangesOfTheWallClock) {
    const auto began = kit::FakeClock().Now().Wall;
    Trial home(three,
               {.Timers = {{1, {.Seconds = 60}}, {2, {.Seconds = 600, .Deadline = began + 60s}}}});
    // Timer 1 starts now and gets a monotonic end. Timer 2 was already running in the saved state,
    // so it has only its date.
    home.Switch(102, true);
    const auto due = home.Clock.Now().Mono + 60s;
    home.Advance(10s);
    home.Happened();
    // For timer 1 this changes just the dates: 60 - 10 - 1 leaves 49 s. For timer 2 the date is
    // now more than an hour away.
    home.Clock.StepWall(-1h);
    home.Advance(1s);
    // The date for the next restart is adjusted.
    EXPECT_EQ(home.Happened(), "saved");
    EXPECT_EQ(home.Own->State().Timers[1].Deadline, began - 1h + 60s);
    EXPECT_EQ(home.Own->Snapshot().Running.front().Due, due);
    EXPECT_EQ(home.Read(102, 5), "49");
    home.Advance(49s);
    // Timer 2 isn't done yet, although 60 s have passed: its date is an hour off, and its latest
    // end is 600 s after the start.
    EXPECT_EQ(home.Happened(), "saved, timer 1: done, 102:5, 103 pressed");
    // The run from before the restart has only the date of its end.
    home.Clock.StepWall(1h);
    home.Own->Tick(home.Clock.Now());
    EXPECT_EQ(home.Happened(), "saved, timer 2: done, 104:5, 105 pressed");
}

TEST(Timers, LastAtMostTheirFullLengthWhenTheClockWasSetBack) {
    const auto now = kit::FakeClock().Now().Wall;
    const auto run = [&](Duration began) {
        // The run lasts 60 s although the setting is 10, so the test can tell which of the two
        // limits it.
        return Timer{.Seconds = 10, .Deadline = now + began + 60s, .Started = now + began};
    };
    Trial home(three, {.Timers = {{1, run(2h)}, {2, run(2h)}}});
    // By the dates two hours and 60 s would be left. The limit of one full length wins.
    EXPECT_EQ(home.Read(102, 5), "60");
    home.Advance(20s);
    EXPECT_EQ(home.Own->Snapshot().Running.front().Left, 40);
    // Stops timer 2 before its limit, so that only timer 1 is left to end.
    home.Switch(104, false);
    home.Happened();
    home.Advance(40s);
    EXPECT_EQ(home.Happened(), "saved, timer 1: done, 102:5, 103 pressed");
    // The end is the date on the present clock, not the saved deadline two hours later.
    EXPECT_EQ(home.Own->State().Timers[1].Ended, now + 60s);
}

TEST(Timers, GoOnWhenStartedAgainAtTheirEnd) {
    Trial home(three, {.Timers = {{1, {.Seconds = 5}}, {2, {.Seconds = 5}}}});
    home.Switch(102, true);
    home.Switch(104, true);
    // The tick has found that both are done, but has handled only the first.
    home.OnChange = [&](const dm::Change& change) {
        if (change.Path.Endpoint != 103) return;
        // Removed first, because the two switches below cause changes of their own.
        home.OnChange = nullptr;
        home.Switch(104, false);
        // Timer 2 now has a new end, 5 s away, so the tick under way must not finish it or show
        // its switch as off.
        home.Switch(104, true);
    };
    home.Advance(5s);
    EXPECT_FALSE(home.IsOn(102));
    EXPECT_TRUE(home.IsOn(104));
    // The whole length is left, since the new run began at the moment the old one was due.
    EXPECT_EQ(home.Read(104, 5), "5");
}

TEST(Timers, StayInStepWithTheirSwitch) {
    Trial home(three, {.Timers = {{1, {.Seconds = 1}}}});
    for (int round = 0; round < 100; round++) {
        home.Switch(102, true);
        // Switches off and on while the tick below may be ending the same run, so the steps can
        // interleave in a different way in each round.
        Thread person("person", [&] {
            home.Switch(102, false);
            home.Switch(102, true);
        });
        home.Advance(1s);
        person.Join();
        // Either result is fine, running or done, as long as the switch agrees with the record.
        const bool runs = home.Own->State().Timers[1].Deadline.has_value();
        ASSERT_EQ(home.IsOn(102), runs) << "round " << round;
    }
}

TEST(Timers, SaveOnceForAllThatEnd) {
    Trial home(three, {.Timers = {{1, {.Seconds = 1}}, {2, {.Seconds = 1}}}});
    home.Switch(102, true);
    home.Switch(104, true);
    home.Happened();
    // Both end in the same tick and share one change, so "saved" appears once, ahead of both
    // timers.
    home.Advance(1s);
    EXPECT_EQ(home.Happened(),
              "saved, timer 1: done, 102:5, 103 pressed, timer 2: done, 104:5, 105 pressed");
}

TEST(Timers, Settings) {
    Trial home(three);
    // A signed 60 would be in range, but the attribute takes only unsigned numbers.
    const auto signedNumber = matter::Value([](tlv::Writer& to) { to.Int(tlv::Anonymous, 60); });
    const struct {
        uint32_t attribute;
        tlv::Node value;
        const char* want;
        const char* happened;
    } cases[] = {
        {0, matter::Uint(0), "im: CONSTRAINT_ERROR", ""},
        {0, matter::Uint(604800), "ok", "saved, 102:0"},
        {0, matter::Uint(604800), "ok", "saved, 102:0"},  // reported again
        {0, matter::Uint(604801), "im: CONSTRAINT_ERROR", ""},
        {0, matter::Uint(UINT64_MAX), "im: CONSTRAINT_ERROR", ""},
        {0, signedNumber, "im: INVALID_DATA_TYPE", ""},
        {4, matter::Text(std::string(64, 'x')), "ok", "saved, 102:4"},
        {4, matter::Text(std::string(64, 'x')), "ok", ""},
        {4, matter::Text(std::string(65, 'x')), "im: CONSTRAINT_ERROR", ""},
        {4, matter::Uint(1), "im: INVALID_DATA_TYPE", ""},
        {5, matter::Uint(1), "im: UNSUPPORTED_WRITE", ""},
        {6, matter::Uint(604800), "ok", "saved, 102:6"},
        {7, matter::Truth(true), "im: INVALID_DATA_TYPE", ""},
        {7, matter::Uint(2), "im: CONSTRAINT_ERROR", ""},
        {7, matter::Uint(1), "ok", "saved, 102:7"},
        {8, matter::Uint(1), "im: UNSUPPORTED_WRITE", ""},
    };
    // The cases build on each other: the same timer keeps what earlier ones wrote. Hence a
    // repeated label reports nothing, while a repeated length is reported again.
    for (const auto& c : cases) {
        const auto name = Format("{} {}", c.attribute, matter::Show(c.value));
        EXPECT_EQ(home.Write(102, c.attribute, c.value), c.want) << name;
        EXPECT_EQ(home.Happened(), c.happened) << name;
    }
    // The three answers are joined as text: 604800, 604800 and 1. The refused writes have left no
    // trace.
    EXPECT_EQ(home.Read(102, 0) + home.Read(102, 6) + home.Read(102, 7), "6048006048001");
    EXPECT_EQ(home.Read(102, 8), "im: UNSUPPORTED_ATTRIBUTE");
}

}  // namespace
}  // namespace tarnwel::helper
