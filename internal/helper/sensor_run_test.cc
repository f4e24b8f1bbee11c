/*
 * Feeds sensorRun lists of source values under a fake clock and compares its figure and its yes or
 * no as one short text. A run remembers earlier evaluations, so the order of the lines within a
 * test matters until the test replaces the run. Advancing the clock moves wall time and monotonic
 * time together, while stepping or setting it moves wall time alone. SensorRestart adds a round
 * trip through the saved settings, for what must outlast the process.
 */
#include "internal/helper/sensor_run.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/text.h"
#include "base/time_text.h"
#include "tests/kit/clock.h"

namespace tarnwel::helper {
namespace {

using namespace std::chrono_literals;
using values = std::vector<std::optional<double>>;

constexpr std::nullopt_t unknown = std::nullopt;

class SensorRun : public testing::Test {
protected:
    // "20 yes", "unknown no"
    std::string evaluate(const values& from) {
        run.Evaluate(settings, from, clock.Now(), zone);
        // Four significant digits are enough to tell 7.991 from 8, which would be the same change
        // over exactly half an hour.
        return (run.Figure ? Format("{:.4g}", *run.Figure) : "unknown") +
               (run.Yes ? " yes" : " no");
    }

    std::string evaluateAfter(Duration time, const values& from) {
        clock.Advance(time);
        return evaluate(from);
    }

    void setWall(const char* text) { clock.SetWall(ParseTime(text).value()); }

    kit::FakeClock clock;
    zone::Zone zone;
    Sensor settings;
    sensorRun run;
};

// Thresholds are in hundredths and must be exceeded here: an average of 15 is not beyond 1500, but
// it is beyond 1499. One unknown or NaN source makes the whole average unknown.
TEST_F(SensorRun, FiguresOfTheMoment) {
    const struct {
        int64_t function;
        int64_t threshold;
        values from;
        const char* want;
    } cases[] = {
        {1, 1500, {10, 20}, "15 no"},
        {1, 1499, {10, 20}, "15 yes"},
        {1, 0, {10, unknown}, "unknown no"},
        {1, 0, {10, std::nan("")}, "unknown no"},
        {2, 0, {10, -2, 3}, "-2 no"},
        {3, 999, {3, 10, -2}, "10 yes"},
        {0, 0, {10}, "unknown no"},
        {9, 0, {10}, "unknown no"},
        {1, 0, {}, "unknown no"},
        {6, 0, {}, "unknown no"},
    };
    // The run is carried from case to case, so these figures must depend on the present values
    // alone.
    for (const auto& c : cases) {
        settings = {.Function = c.function, .Threshold = c.threshold};
        EXPECT_EQ(evaluate(c.from), c.want) << c.function;
    }
}

// The samples are averages of the sources: from 15 to 16 in half an hour is 2 an hour. Reaching
// the threshold of 2.00 is enough for a change, unlike for an average.
TEST_F(SensorRun, ChangeAnHourNeedsHalfItsTime) {
    settings = {.Function = 4, .Threshold = 200, .Minutes = 60};
    EXPECT_EQ(evaluate({10, 20}), "unknown no");
    EXPECT_EQ(evaluateAfter(30min - 1s, {12, 20}), "unknown no");
    EXPECT_EQ(evaluateAfter(1s, {12, 20}), "2 yes");
    EXPECT_EQ(evaluateAfter(30min, {13, 20}), "1.5 no");  // the first sample is an hour old
    // The sample from the start has just left the hour, so the change counts from the next one: 20
    // - 16 = 4 in 1802 s, and 4 * 3600 / 1802 = 7.991.
    EXPECT_EQ(evaluateAfter(1s, {20, 20}), "7.991 yes");  // 4 in 30 min and 2 s
    settings.Function = 5;
    EXPECT_EQ(evaluateAfter(30min, {5, 20}), "-7.996 yes");  // -4 in 30 min and 1 s
    // An unknown source drops the history. Otherwise the next line would find a sample that is
    // half an hour old and give a figure.
    EXPECT_EQ(evaluateAfter(1s, {unknown, 20}), "unknown no");
    EXPECT_EQ(evaluateAfter(30min - 1s, {5, 20}), "unknown no");
    EXPECT_EQ(evaluateAfter(30min - 1s, {5, 20}), "unknown no");
    settings.Minutes = 0;
    EXPECT_EQ(evaluateAfter(1h, {5, 20}), "unknown no");
}

// The figure is in hours and the limit in minutes. Each stretch of time counts by the reading at
// its start, so the first ten minutes add nothing, and the next 49 add 49 / 60 = 0.8167.
TEST_F(SensorRun, TimeOnTodayBeginsAtMidnight) {
    zone = *zone::Zone::Load("Europe/Berlin");
    settings = {.Function = 6, .Minutes = 60};
    setWall("2026-01-10T23:00:00+01:00");
    EXPECT_EQ(evaluate({0, 1}), "0 no");
    EXPECT_EQ(evaluateAfter(10min, {1}), "0 no");
    EXPECT_EQ(evaluateAfter(49min, {1}), "0.8167 no");
    EXPECT_EQ(evaluateAfter(66s, {1}), "0.001667 no");  // six seconds after midnight
    EXPECT_EQ(evaluateAfter(1h - 7s, {1}), "0.9997 no");
    // The last second still counts, because the reading before it was on. The hour after it
    // doesn't, as the source was unknown, but the figure stays.
    EXPECT_EQ(evaluateAfter(1s, {unknown}), "1 yes");
    EXPECT_EQ(evaluateAfter(1h, {1}), "1 yes");
    // The wall clock jumps, but only the 30 minutes that really passed are added to the figure.
    clock.StepWall(3h);
    EXPECT_EQ(evaluateAfter(30min, {0}), "1.5 yes");
    EXPECT_EQ(evaluateAfter(24h, {0}), "0 no");
    settings.Minutes = 0;
    EXPECT_EQ(evaluate({0}), "0 yes");
}

// This happens after a power cut on a board without a battery clock.
TEST_F(SensorRun, TimeOnTodayLastsWhenTheClockIsSet) {
    settings = {.Function = 6};
    for (const auto* wrong : {"1970-01-01T00:00:10Z", "2026-01-09T21:00:00Z"}) {
        run = {};
        setWall(wrong);
        EXPECT_EQ(evaluate({1}), "0 yes");
        EXPECT_EQ(evaluateAfter(30min, {1}), "0.5 yes");
        // Setting the clock changes the date without clearing the half hour counted so far. A
        // midnight that passes while the clock runs does clear it: 24 hours later it is 08:30,
        // hence 8.5.
        setWall("2026-01-10T08:00:00Z");
        EXPECT_EQ(evaluateAfter(30min, {1}), "1 yes") << wrong;
        EXPECT_EQ(evaluateAfter(24h, {1}), "8.5 yes") << wrong;
    }
}

class SensorRestart : public SensorRun {
protected:
    // Keep must come first: it writes the run's progress into the settings, and the new run knows
    // nothing else of the old one.
    void restart() {
        run.Keep(settings);
        run = sensorRun(settings);
    }
};

TEST_F(SensorRestart, TimeOnTodayGoesOn) {
    settings = {.Function = 6, .Minutes = 60};
    setWall("2026-01-10T00:10:00Z");
    evaluate({1});
    EXPECT_EQ(evaluateAfter(50min, {1}), "0.8333 no");
    restart();
    clock.StepWall(-2h);  // the clock is behind, on the day before
    EXPECT_EQ(evaluate({1}), "0.8333 no");
    EXPECT_EQ(evaluateAfter(10min, {0}), "1 yes");
    restart();
    clock.StepWall(2h);
    EXPECT_EQ(evaluate({0}), "1 yes");
    restart();
    // The wall clock now shows 00:10 on the next day, so the saved hour no longer counts.
    clock.StepWall(23h);
    EXPECT_EQ(evaluate({1}), "0 no") << "another day";
    EXPECT_EQ(evaluateAfter(30min, {0}), "0.5 no");
    restart();
    // A saved day that lies ahead of the clock keeps its time until the next midnight passes.
    setWall("2026-01-09T00:10:00Z");  // the clock was ahead
    EXPECT_EQ(evaluate({0}), "0.5 no");
    EXPECT_EQ(evaluateAfter(24h, {0}), "0 no");
}

// Otherwise each restart would run the home's rules again.
TEST_F(SensorRestart, TheLastAnswerStandsUntilTheFirstFigure) {
    const auto saved = [&](int64_t function, int64_t minutes) {
        settings = {.Function = function, .Threshold = 100, .Minutes = minutes, .Yes = true};
        run = sensorRun(settings);
    };
    saved(8, 5);
    EXPECT_EQ(evaluate({unknown}), "unknown yes");
    // The saved yes also spares the sensor its five minutes of waiting. After a no, the wait
    // applies again, as the last line for this function shows.
    EXPECT_EQ(evaluateAfter(1h, {2}), "2 yes");
    EXPECT_EQ(evaluateAfter(10s, {1}), "1 no");
    EXPECT_EQ(evaluateAfter(10s, {2}), "2 no");
    saved(3, 0);
    EXPECT_EQ(evaluate({unknown}), "unknown yes");
    // Without a figure the saved answer doesn't stand forever. With the window of 600 minutes
    // below it lasts longer, since a change needs half of that, five hours, for its first figure.
    EXPECT_EQ(evaluateAfter(2h, {unknown}), "unknown no");
    saved(4, 600);
    EXPECT_EQ(evaluate({10}), "unknown yes");
    EXPECT_EQ(evaluateAfter(5h - 1s, {20}), "unknown yes");
    EXPECT_EQ(evaluateAfter(1s, {20}), "2 yes");
}

TEST_F(SensorRun, StaysBeyondTheThreshold) {
    settings = {.Function = 8, .Threshold = 2000, .Minutes = 5};
    EXPECT_EQ(evaluate({21}), "21 no");
    EXPECT_EQ(evaluateAfter(5min - 1s, {30}), "30 no");
    // The wait follows the monotonic clock, so this step back doesn't prolong it.
    clock.StepWall(-1h);
    EXPECT_EQ(evaluateAfter(1s, {21}), "21 yes");
    EXPECT_EQ(evaluateAfter(10s, {20}), "20 no");
    EXPECT_EQ(evaluateAfter(10s, {21}), "21 no");
    // An unknown value ends the stay beyond the threshold, and the next known one starts the wait
    // from zero.
    EXPECT_EQ(evaluateAfter(5min, {unknown}), "unknown no");
    EXPECT_EQ(evaluateAfter(10s, {21}), "21 no");
    settings = {.Function = 7, .Threshold = 2000, .Minutes = 0};
    EXPECT_EQ(evaluateAfter(10s, {21}), "21 no");
    EXPECT_EQ(evaluateAfter(10s, {19}), "19 yes");
}

}  // namespace
}  // namespace tarnwel::helper
