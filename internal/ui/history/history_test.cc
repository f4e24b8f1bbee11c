/*
 * Feeds History with samples through Record(), or with saved data through Restore(), and compares
 * what Buckets(), Events() and LastSeq() then give. The helpers at the top turn these answers into
 * one line of text, with times in seconds from a fixed noon, so a case is an input and the string
 * it leads to. Times come with the samples, so no test waits or depends on the real clock.
 */
#include "internal/ui/history/history.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::ui::history {
namespace {

using namespace std::chrono_literals;

const WallTime noon = FromUnix(1792238400);  // 2026-10-17

int64_t afterNoon(WallTime time) { return (time - noon) / 1s; }

// The figures of one step: timers, alerts, lines, problems, memory, processor seconds and seconds
// passed.
std::string figuresAt(const History& history, WallTime time, Duration step = 1min) {
    const auto of = history.Buckets(time, step, 1)[0];
    if (!of) return "none";
    return Format("{} {} {} {} {} {} {}", of->Timers, of->Alerts, of->Lines, of->Problems,
                  of->Memory, of->CPU, of->Wall);
}

std::string runsOf(const History& history) {
    return JoinTexts(history.Events().Runs, ", ", [](const TimerRun& run) {
        return Format("{}: {} to {} {}", run.Timer, afterNoon(run.Start),
                      afterNoon(run.IsOpen() ? run.Deadline : run.End), NameOf(run.State));
    });
}

std::string firesOf(const History& history) {
    return JoinTexts(history.Events().Fires, ", ", [](const AlertFire& fire) {
        return Format("{} at {}", fire.Alert, afterNoon(fire.At));
    });
}

// Timer 1 in a run of a minute that ends `deadline` seconds after noon; for 0 it doesn't run.
helper::Snapshot timerUntil(int deadline) {
    helper::Snapshot helper;
    // The length stays at 60 seconds and the start follows from the deadline, so timerUntil(65)
    // stands for a run from 5 to 65.
    if (deadline != 0) helper.Running = {{1, "", 60, 0, noon + deadline * 1s}};
    return helper;
}

// CPU and Wall grow by the difference of two readings that are close together: 13 - 10 = 3 seconds
// over 10 at noon. The 37 seconds across the gap are left out. A sample without a reading keeps
// the last one, so noon + 110s is measured from noon + 100s. A memory of 0 leaves the earlier 90.
TEST(History, KeepsPeaksSumsAndTheLastMemory) {
    History history(1h);
    const helper::Snapshot busy{.Running = {{1}, {2}}, .Showing = {1}};
    const helper::Snapshot idle;
    history.Record({noon, &busy, {}, 100, 10s});
    history.Record({noon + 5s, &idle, {}, 90, 11s});
    history.Record({noon + 10s, &idle, {}, 0, 13s});
    history.Record({noon + 100s, &idle, {}, 70, 50s});  // after a gap
    history.Record({noon + 105s, nullptr, {}, 0, {}});
    history.Record({noon + 110s, nullptr, {}, 0, 51s});
    EXPECT_EQ(figuresAt(history, noon), "2 1 0 0 90 3 10");
    EXPECT_EQ(figuresAt(history, noon + 1min), "0 0 0 0 70 1 10");
    EXPECT_EQ(figuresAt(history, noon, 5min), "2 1 0 0 70 4 20");

    history.Record({noon + 1h, &idle});
    EXPECT_EQ(figuresAt(history, noon), "none") << "its slot is used again";
    EXPECT_EQ(figuresAt(history, noon + 1h), "0 0 0 0 0 0 0");
}

// An interval of -30 minutes can't be counted, but the reading at noon must still replace the
// later one, so that the next sample adds 4 - 2 = 2 seconds over 5.
TEST(History, CountsProcessorTimeAgainAfterTheClockWentBack) {
    History history(1h);
    history.Record({.At = noon + 30min, .Processor = 1s});
    history.Record({.At = noon, .Processor = 2s});
    history.Record({.At = noon + 5s, .Processor = 4s});
    EXPECT_EQ(figuresAt(history, noon), "0 0 0 0 0 2 5");
}

TEST(History, CountsEachLineOnceInItsOwnMinute) {
    History history(1h);
    const auto now = noon + 30s;
    const Line lines[] = {
        {1, "lamp: timed out", noon - 30min},
        {2, "from the future", now + 1h},
        {3, "from before the window", now - 2h},
        {4, "an hour before this minute's end", noon - 1h + 45s},
    };
    history.Record({.At = now, .Lines = std::span(lines).first(2), .Memory = 7});
    history.Record({.At = now, .Lines = lines});
    EXPECT_EQ(figuresAt(history, noon - 30min), "0 0 1 1 0 0 0");
    EXPECT_EQ(figuresAt(history, noon), "0 0 3 0 7 0 0");
    EXPECT_EQ(history.LastSeq(), 4u);
    EXPECT_EQ(history.Events().Since, noon - 30min);
}

TEST(History, TellsHowRunsEnd) {
    // A start is the deadline less 60 seconds, but not later than the sample. A run that vanishes
    // or changes before its deadline ends when that is noticed, at 7; after its deadline it ends
    // there, at 60, though noticed at 62. At 3661 the window begins at 61, so the run that ended
    // at 60 is gone.
    const struct {
        std::vector<std::pair<int, int>> samples;  // when, and the timer's deadline then
        const char* want;
    } cases[] = {
        {{{2, 60}, {7, 60}}, "1: 0 to 60 running"},
        {{{2, 60}, {7, 0}}, "1: 0 to 7 stopped"},
        {{{2, 60}, {60, 0}}, "1: 0 to 60 finished"},
        {{{2, 60}, {7, 65}}, "1: 0 to 7 restarted, 1: 5 to 65 running"},
        {{{2, 60}, {62, 120}}, "1: 0 to 60 finished, 1: 60 to 120 running"},
        {{{2, 90}}, "1: 2 to 90 running"},  // it never starts in the future
        {{{2, 60}, {62, 0}, {3661, 0}}, ""},
        // The clock goes back, and then the timer starts again.
        {{{2, 60}, {-593, -540}}, "1: 0 to 0 restarted, 1: -600 to -540 running"},
    };
    for (const auto& c : cases) {
        History history(1h);
        for (const auto& [at, deadline] : c.samples) {
            const auto helper = timerUntil(deadline);
            history.Record({noon + at * 1s, &helper});
        }
        EXPECT_EQ(runsOf(history), c.want);
    }
}

// Due is on the monotonic clock and stays the same, which marks this as one run although its
// deadline jumped. Its start moves along: 1860 - 60 = 1800.
TEST(History, FollowsARunWhenTheClockIsSet) {
    History history(1h);
    auto helper = timerUntil(60);
    helper.Running[0].Due = MonoTime(90s);
    history.Record({noon + 2s, &helper});
    helper.Running[0].Deadline += 30min;
    history.Record({noon + 30min + 7s, &helper});
    EXPECT_EQ(runsOf(history), "1: 1800 to 1860 running");
}

// The first sample would put the start 1800 seconds ahead. At 1810 it can be reckoned as 1860 -
// 60, and the run must stay a single one.
TEST(History, FindsTheStartOfARunOnceTheClockIsRight) {
    History history(1h);
    const auto helper = timerUntil(1860);  // it has run since before a power cut
    history.Record({noon, &helper});
    history.Record({noon + 1810s, &helper});
    EXPECT_EQ(runsOf(history), "1: 1800 to 1860 running");
}

// The run lasts 80 seconds, 20 more than its Seconds. A random extension of up to 30 allows that,
// so Started is accepted; one of up to 10 doesn't, and the start becomes 60 - 60 = 0.
TEST(History, AcceptsTheRecordedStartOfARunWithARandomExtension) {
    for (const auto& [random, want] :
         {std::pair(30, "1: -20 to 60 running"), std::pair(10, "1: 0 to 60 running")}) {
        History history(1h);
        auto helper = timerUntil(60);
        helper.State.Timers[1] = {
            .Seconds = 60, .Random = random, .Deadline = noon + 60s, .Started = noon - 20s};
        history.Record({noon + 2s, &helper});
        EXPECT_EQ(runsOf(history), want);
    }
}

// Timer 2 runs throughout and timer 1 restarts each second, which makes 1 + 1001 runs. Two exceed
// MaxRuns: those of timer 1 that began at 0 and 1 go, although timer 2's run is older.
TEST(History, DropsTheOldestRunsButNoneThatIsOpen) {
    History history(24h);
    for (int i = 0; i <= 1000; i++) {
        auto helper = timerUntil(60 + i);
        helper.Running.insert(helper.Running.begin(), {2, "", 7200, 0, noon + 2h});
        history.Record({noon + i * 1s, &helper});
    }
    EXPECT_EQ(history.Events().Runs.size(), 1000u);
    EXPECT_TRUE(runsOf(history).starts_with("2: 0 to 7200 running, 1: 2 to 3 restarted"));
}

// Alert 4 is first seen while its firing is still ahead, and it isn't listed later either, when
// that time has passed. At noon + 1h the window begins at noon.
TEST(History, ListsEachFiringOnceInTheOrderOfTime) {
    History history(1h);
    helper::Snapshot helper;
    helper.State.Alerts = {{1, {"", noon - 1s}},
                           {2, {"", noon - 9s}},
                           {3, {"too old", noon - 2h}},
                           {4, {"not yet", noon + 3s}}};
    history.Record({noon, &helper});
    helper.State.Alerts[2].Fired = noon + 4s;
    history.Record({noon + 5s, &helper});
    EXPECT_EQ(firesOf(history), "2 at -9, 1 at -1, 2 at 4");
    history.Record({noon + 1h, &helper});
    EXPECT_EQ(firesOf(history), "2 at 4");
}

// The run and the firing are in the file and in the next snapshot, and must not be listed twice.
// Since stays two hours back, though the new window no longer holds that minute.
TEST(History, GoesOnAfterARestartWithAShorterWindow) {
    History before(3h);
    auto helper = timerUntil(60);
    helper.State.Alerts[1].Fired = noon;
    before.Record({.At = noon - 2h, .Memory = 1});
    before.Record({noon, &helper, {}, 2});

    History after(1h);
    after.Restore(*json::Decode<Saved>(json::Encode(before.Save(noon))), noon + 5s);
    after.Record({noon + 5s, &helper});
    EXPECT_EQ(figuresAt(after, noon - 2h), "none");
    EXPECT_EQ(figuresAt(after, noon), "1 0 0 0 2 0 0");
    EXPECT_EQ(runsOf(after), "1: 0 to 60 running");
    EXPECT_EQ(firesOf(after), "1 at 0");
    EXPECT_EQ(after.Events().Since, noon - 2h);
}

TEST(History, SkipsInvalidSavedEntries) {
    constexpr double minute = 29870640;  // noon
    const std::vector<double> unsound[] = {
        {minute, 0, 0, 2.5},
        {minute, -1},
        {minute, 0, 2147483648.0},
        {minute, 0, 0, 0, 0, 0x1p53},
        {minute + 0.5},
        {minute, 0, 0, 0, 0, 0, -1},
        {minute + 60},
        {minute - 60, 1},
    };
    Saved saved{.Since = noon + 1h, .Minutes = {std::begin(unsound), std::end(unsound)}};
    saved.Minutes.push_back({minute - 59, 1, 2, 3, 4, 5, 6.5, 7});
    saved.Runs = {
        {1, noon - 9s, noon - 8s, noon, "cancelled"},
        {1, noon - 9s, noon - 8s, noon, ""},
        {1, noon - 9s, noon - 8s, noon, "running"},
        {1, noon - 9s, {}, noon, "stopped"},
        {1, noon - 9s, noon + 1s, noon, "stopped"},
        {1, noon - 3h, noon - 2h, noon, "stopped"},
        {1, noon + 1s, {}, noon + 9s},
        {1, WallTime::min(), {}, WallTime::max()},
        {2, noon - 9s, {}, noon + 1s},
        {2, noon - 5s, {}, noon + 5s},
    };
    saved.Fires = {{1, "", noon}, {2, "", noon - 1s}, {3, "", noon + 1s}, {4, "", noon - 2h}, {5}};

    History history(1h);
    history.Restore(saved, noon);
    EXPECT_EQ(figuresAt(history, noon - 1h, 3h), "1 2 3 4 5 6.5 7");
    EXPECT_EQ(figuresAt(history, noon), "none");
    // Two open runs of one timer can't both go on, so the earlier one ends where the later one
    // starts, at -5.
    EXPECT_EQ(runsOf(history), "2: -9 to -5 restarted, 2: -5 to 5 running");
    EXPECT_EQ(firesOf(history), "2 at -1, 1 at 0");
    EXPECT_EQ(history.Events().Since, WallTime{});
}

}  // namespace
}  // namespace tarnwel::ui::history
