/*
 * Checks the choice of ranges, the wording of numbers, the shapes of the graphs and the rows and
 * lists of the timeline. Times are fixed around one noon in UTC, and shapes are compared as text,
 * so a change in rounding or in the units of a drawing shows up in many of the expected strings.
 */
#include "internal/ui/chart/charts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "internal/ui/chart/timeline.h"

namespace tarnwel::ui::chart {
namespace {

using namespace std::chrono_literals;
using history::RunState;
using testing::HasSubstr;

const WallTime noon = FromUnix(1792238400);  // Saturday, 2026-10-17

Period periodOf(std::string_view range, WallTime now, const zone::Zone& zone = {}) {
    return {Pick(48h, range), now, zone};
}

// The title comes last, after a space, so a shape without one leaves a space at the end of its
// line.
std::string shown(const std::vector<Rect>& rects) {
    return JoinTexts(rects, "\n", [](const Rect& rect) {
        return Format("{} {},{} {}x{} {}", rect.Class, Num(rect.X), Num(rect.Y), Num(rect.W),
                      Num(rect.H), rect.Title);
    });
}

TEST(Range, IsPickedFromThoseThatTheWindowOffers) {
    // A name that isn't offered falls back to 6 hours, or to the longest range if the window is
    // shorter than that. 107 hours would need 107 buckets of an hour, and no longer step divides
    // them, so they exceed the usual limit of 100.
    const struct {
        int window;
        const char* asked;
        const char* want;
    } cases[] = {
        {48, "48h", "96 of 30 min, from 1h 6h 24h 48h"},
        {48, "01h", "60 of 1 min, from 1h 6h 24h 48h"},
        {48, "12h", "72 of 5 min, from 1h 6h 24h 48h"},
        {24, "24h", "96 of 15 min, from 1h 6h 24h"},
        {24, "24", "72 of 5 min, from 1h 6h 24h"},
        {12, "h", "72 of 5 min, from 1h 6h 12h"},
        {3, "24h", "36 of 5 min, from 1h 3h"},
        {1, "", "60 of 1 min, from 1h"},
        {107, "107h", "107 of 60 min, from 1h 6h 24h 107h"},
        {168, "168h", "84 of 120 min, from 1h 6h 24h 168h"},
    };
    for (const auto& c : cases) {
        const auto range = Pick(c.window * 1h, c.asked);
        EXPECT_EQ(Format("{} of {} min, from {}", range.Buckets(), range.Step.count(),
                         JoinTexts(Ranges(c.window * 1h), " ", &Range::Name)),
                  c.want);
    }
}

TEST(Period, BeginsAtAWholeStepOfUTC) {
    const auto kathmandu = *zone::Zone::Load("Asia/Kathmandu");  // 5:45 ahead
    // It is 18:14 in Kathmandu. The period ends at 12:30 UTC, which is 18:15 there, while a whole
    // half hour of local time would have been 18:30.
    const auto period = periodOf("48h", noon + 29min, kathmandu);
    EXPECT_EQ(period.End, noon + 30min);
    EXPECT_EQ(period.Axis.From + ", " + period.Axis.Mid, "Thu 18:15, Fri 18:15");
    // Noon opens a new bucket that lasts until 12:05, and 6 hours before that is 06:05.
    EXPECT_EQ(periodOf("6h", noon).Axis.From, "06:05");
}

TEST(Chart, SaysNumbers) {
    // 0.25, -3.25 and 12.5 lie exactly between two results and go to the even digit. 0.15 as a
    // double is slightly less than its name, so it goes down.
    const std::pair<std::string, const char*> cases[] = {
        {Num(5), "5"},
        {Num(76.5), "76.5"},
        {Num(0.04), "0"},
        {Num(9.96), "10"},
        {Num(0.25), "0.2"},
        {Num(0.15), "0.1"},
        {Num(-3.25), "-3.2"},
        {Num(1e10), "10000000000"},
        {Pct(0.001), "0%"},
        {Pct(0.05), "0.05%"},
        {Pct(0.5), "0.5%"},
        {Pct(0.999), "1%"},
        {Pct(9.96), "10%"},
        {Pct(12.5), "12%"},
        {Num(NiceTop(0.4)), "1"},
        {Num(NiceTop(2)), "2"},
        {Num(NiceTop(2.1)), "2.5"},
        {Num(NiceTop(700)), "1000"},
        {SpanWords(24h), "a day"},
        {SpanWords(25h), "25 hours"},
        {SpanName(1h), "the last hour"},
        {SpanName(24h), "the day"},
        {SpanName(72h), "the last 3 days"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(text, want);
}

TEST(Charts, AreInterruptedWhereTheProgramDidNotRun) {
    constexpr double MiB = 1 << 20;
    constexpr double minute = 29870640;  // noon
    history::History history(1h);
    // The period is 11:01 to 12:01, so 11:56 is bucket 55, at x = 550. There is no entry for
    // 11:59, which interrupts every graph. The one for 11:58 has no memory and no wall time, so
    // only the CPU and memory curves miss it.
    history.Restore({.Minutes = {{minute - 4, 3, 0, 4, 1, 10 * MiB, 3, 60},
                                 {minute - 3, 3, 1, 0, 0, 20 * MiB, 6, 60},
                                 {minute - 2, 1, 1, 1, 0, 0, 0, 0},
                                 {minute, 0, 0, 0, 0, 15 * MiB, 0.3, 60}}},
                    noon);
    const auto charts = ChartsOf(history, periodOf("1h", noon), noon - 19min, 2);
    EXPECT_EQ(charts.Since, "11:41");
    EXPECT_EQ(Num(charts.Activity.Gap), "400");

    EXPECT_EQ(charts.Activity.Top, "5");
    EXPECT_EQ(charts.PeakTimers, 3);
    // With 5 at the top, 3 timers reach 3 / 5 * 94 = 56.4 units up, to y = 43.6. The first two
    // minutes are equal and share one H.
    EXPECT_EQ(charts.Activity.Lines[0].D, "M550 43.6H570V81.2H580M590 100H600");
    EXPECT_EQ(charts.Activity.Areas[0].D, "M550 100V43.6H570V81.2H580V100ZM590 100V100H600V100Z");
    EXPECT_EQ(shown({charts.Activity.Hover[1]}),
              "hover 560,0 10x100 11:57: 3 timers running, 1 alert showing");

    EXPECT_EQ(Format("{} {}", charts.Lines, charts.Problems), "5 1");
    EXPECT_EQ(shown(charts.Log.Bars),
              "bar 551,24.8 8x75.2 \nbar bad 551,81.2 8x18.8 \nbar 571,81.2 8x18.8 ");

    // 6 seconds of CPU in a minute on 2 cores are the peak of 5%, and the last sample, 0.3
    // seconds, is 0.25%.
    EXPECT_EQ(charts.CPU.Top + " " + charts.CPUNow, "5% 0.25%");
    EXPECT_EQ(charts.CPU.Lines[0].D, "M555 53L565 6M595 95.3h0");
    EXPECT_EQ(charts.Memory.Top + " " + charts.MemNow, "20 MB 15 MB");
    EXPECT_EQ(charts.Memory.Areas[0].D, "M555 100L555 53L565 6L565 100ZM595 100L595 29.5L595 100Z");

    // The bucket from 11:55 takes in the first three entries, while that of noon falls into the
    // next. The data begin before 06:05, so Since stays empty.
    const auto coarse = ChartsOf(history, periodOf("6h", noon), noon - 7h, 2);
    EXPECT_EQ(coarse.Since, "");
    EXPECT_EQ(coarse.Log.Hover[0].Title, "11:55–12:00: 5 log lines, 1 mentioning an error");
}

class Events : public testing::Test {
protected:
    Events() {
        Helper.State.Timers[2].Label = "Saved label";
        Helper.State.Alerts[1] = {"Saved message", noon};
        Helper.Showing = {1};
    }

    // Both lists go from old to new, as FiredList requires. Empty labels and messages are there to
    // be filled in from Helper.
    const history::Events All{
        .Runs = {{2, "", noon - 3h, noon - 2h, noon - 2h, RunState::Finished},
                 {7, "", noon - 2h, {}, noon + 250s, RunState::Running},
                 {2, "", noon - 29min, noon - 29min + 3s, noon, RunState::Restarted},
                 {2, "Porch", noon - 11min, noon - 5min, noon - 5min, RunState::Finished}},
        .Fires = {{3, "", noon - 2h}, {1, "Old", noon - 59min}, {1, "", noon}}};
    helper::Snapshot Helper;
};

TEST_F(Events, AreDrawnWithinThePeriod) {
    // The period begins at 11:01, so the first run and the first fire are left out, and timer 7 is
    // cut off at 0. The run of 3 seconds would be 0.8 wide and gets the minimum of 3.
    const auto timeline = TimelineOf(All, periodOf("1h", noon + 59s), Helper);
    EXPECT_EQ(JoinTexts(timeline.Rows, "\n",
                        [](const GanttRow& row) { return row.Name + "\n" + shown(row.Bars); }),
              R"(Porch
run stopped 500,1 3x8 Saved label: 11:31:00 to 11:31:03, 3s, restarted
run finished 800,1 100x8 Porch: 11:49:00 to 11:55:00, 6m0s, finished
Timer 7
run running 0,1 999.7x8 Timer 7: 10:00:00 to 12:00:59, 2h0m59s, running, 3m11s left
Saved message
fire 0,0 4x10 Alert 1 fired at 11:01:00
fire 981.3,0 4x10 Alert 1 fired at 12:00:00)");
    // The restarted run counts as stopped, and the running one isn't part of the average: 3 and
    // 360 seconds give 181.5, rounded up.
    EXPECT_EQ(Format("{} {} {} {} {}", timeline.Runs, timeline.Finished, timeline.Stopped,
                     timeline.Average, timeline.Longest),
              "3 1 1 3m2s 6m0s");
}

TEST_F(Events, AreListedNewestFirstWithRunsThatNoSampleSaw) {
    // One second from the start of the "Porch" run, so it counts as the same one and isn't listed
    // twice. Timer 4 matches no run and is added.
    Helper.State.Timers[2].Started = noon - 11min + 1s;
    Helper.State.Timers[2].Ended = noon - 5min;
    Helper.State.Timers[4] = {
        .Seconds = 9, .Started = noon - 3s, .Ended = noon - 1s, .Stopped = true};
    EXPECT_EQ(JoinTexts(RanList(All, noon - 1h, noon, Helper), "; ",
                        [](const Ran& ran) {
                            return Format("{} {} {}/{}", ran.Label, NameOf(ran.How), ran.For,
                                          ran.Wait);
                        }),
              "Timer 4 stopped 2s/9s; Porch finished 6m0s/6m0s; Saved label restarted 3s/29m0s; "
              "Timer 7 running 4m10s/2h4m10s");
    // Alert 1 fired twice, but only the later time matches the helper's state, so only that one is
    // showing now.
    EXPECT_EQ(
        JoinTexts(FiredList(All, noon - 1h, Helper), "; ",
                  [](const Fired& fired) { return Format("{} {}", fired.Message, fired.Now); }),
        "Saved message true; Old false");
}

TEST(Chart, EscapesItsTooltips) {
    const Chart chart{.W = 10, .Hover = {{"hover", 0, 0, 2.5, 100, "</title><img src=x>"}}};
    EXPECT_THAT(Draw(chart).Text(),
                HasSubstr(R"(<rect class="hover" width="2.5" height="100">)"
                          R"(<title>&lt;/title&gt;&lt;img src=x&gt;</title></rect>)"));
}

}  // namespace
}  // namespace tarnwel::ui::chart
