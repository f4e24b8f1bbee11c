/*
 * Turns windows, on-times, hourly counts and lines into short strings and compares them with the
 * expected ones. Nearly all times are offsets from one fixed noon, and a strip is 1000 wide, so
 * each position follows from the window's length: in a window of 10 hours, an hour is 100 wide.
 * Only the first test loads zones by name. The others use a default zone, in which noon reads
 * 12:00.
 */
#include "internal/ui/homeview/graphs.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::ui::homeview {
namespace {

using namespace std::chrono_literals;
using chart::Num;

const WallTime noon = FromUnix(1792238400);  // 2026-10-17

// Writes a rectangle as its left edge, "+", its width and its title. Heights are left out, so a
// test that depends on one must check H itself.
std::string shown(const std::vector<chart::Rect>& rects) {
    return JoinTexts(rects, "; ", [](const chart::Rect& rect) {
        return Format("{}+{} {}", Num(rect.X), Num(rect.W), rect.Title);
    });
}

TEST(Window, FollowsTheHoursOfTheClock) {
    // The cuts fall on the full hours of the local clock. Kathmandu is 5:45 ahead of UTC, so its
    // window runs from 14:45 to 17:45 and has four hours, the first only 15 minutes long. When
    // summer time ends, 02:00 comes twice, and when it begins, 02:00 is missing.
    const struct {
        const char* zone;
        int64_t now;
        const char* want;  // where its hours end
    } cases[] = {
        {"UTC", 1792238400, "10:00 11:00 now"},
        {"Asia/Kathmandu", 1792238400, "15:00 16:00 17:00 now"},
        {"Europe/Berlin", 1792895400, "02:00 02:00 03:00 now"},  // summer time ends
        {"Europe/Berlin", 1792901400,
         "03:00 04:00 05:00 now"},  // it begins in the hour that repeats
        {"Europe/Berlin", 1774751400, "01:00 03:00 04:00 now"},  // summer time begins
    };
    for (const auto& c : cases) {
        const Window window(FromUnix(c.now), 3h, *zone::Zone::Load(c.zone));
        EXPECT_EQ(JoinTexts(window.Hours, " ", &Window::Hour::EndText), c.want) << c.now;
    }
}

TEST(Spans, ShowWhenAControlWasOn) {
    // Motion of 59 seconds would be 1.6 wide and is widened to 4. The bar that begins 2 seconds
    // before the end is moved left to 996 so that it fits. A lock is on both when unlocked and
    // when jammed, so 10:00 to 11:01 is one bar and one change.
    const struct {
        const char* kind;
        std::vector<home::Point> points;
        const char* want;  // the bars, their total time, the gap, the changes to on
    } cases[] = {
        {"contact", {{noon - 20h, 1}}, "0+1000 Open 02:00–now (10 h) | 10 h | 0 | 0"},
        {"contact", {{noon - 20h, 1}, {noon - 10h, 0}}, "none"},
        {"contact", {}, "none"},
        {"motion",
         {{noon - 5h, 0}, {noon - 1h, 1}, {noon - 1h + 59s, 0}, {noon - 2s, 1}},
         "900+4 Motion 11:00–11:00 (under a minute); 996+4 Motion 11:59–now (under a minute) | "
         "1 min | 500 | 2"},
        {"lockCurrent",  // unlocked, then jammed
         {{noon - 11h, 1}, {noon - 2h, 0}, {noon - 1h, 2}, {noon - 59min, 1}},
         "800+101.7 Unlocked 10:00–11:01 (1 h 1 min) | 1 h 1 min | 0 | 1"},
        {"power",
         {{noon + 1h, 1}},
         "996+4 On 12:00–now (under a minute) | under a minute | 1000 | 0"},
    };
    const Window window(noon, 10h, {});
    for (const auto& c : cases) {
        // A control that is on from its first point has a bar but 0 changes, as nothing shows it
        // going from off to on.
        const auto spans = SpansOf(GraphOf(c.kind), c.points, window);
        EXPECT_EQ(
            !spans ? "none"
                   : Format("{} | {} | {} | {}", shown(spans->Bars), spans->Total, Num(spans->Gap),
                            Transitions(GraphOf(c.kind), c.points, window.From).size()),
            c.want);
    }
}

TEST(Activity, CountsChangesByTheHour) {
    const Window window(noon + 30min, 2h, {});
    std::vector<int> changes(window.Hours.size());
    // These are 10:31, 12:00 and 12:30. A full hour belongs to the hour that it starts, and the
    // window's very end to the last one.
    for (const auto time : {noon - 89min, noon, noon + 30min}) changes.at(window.HourOf(time))++;
    const auto activity = ActivityChart(changes, window);
    EXPECT_EQ(shown(activity.Hover),
              "0+250 10:30–11:00: 1 change; 250+500 11:00–12:00: 0 changes; "
              "750+250 12:00–now: 2 changes");
    // A bar is inset by 3 on both sides, 250 - 6 = 244. The hour without changes keeps its hover
    // area but gets no bar.
    EXPECT_EQ(shown(activity.Bars), "3+244 ; 753+244 ");
    EXPECT_EQ(activity.Bars[0].H, 48);
}

TEST(Line, SlopesForWhatIsMeasuredAndStepsForWhatIsSet) {
    // The window starts at 08:00 and an hour is 250 wide, so 09:30 is at 375 and 11:00 at 750.
    const home::Point measured[] = {{noon - 3h + 30min, 20}, {noon - 1h, 21.55}};
    const home::Point set[] = {{noon - 90min, 20}, {noon - 30min, 21}};
    const Window window(noon, 4h, {});
    const auto line =
        LineOf({{"Hall", "s0", measured}, {"Set to", Target, set}}, Scale::Degrees("F"), window);
    EXPECT_EQ(Format("{} to {} from {}", line.Bottom, line.Top, line.Gap),
              "68 °F to 70.8 °F from 375");
    EXPECT_EQ(line.All[0].Area, "M375 83.9 L750 16.1 H1000 V100 H375 Z");
    EXPECT_EQ(line.All[1].Path, "M625 83.9 H875 V40.3 H1000");
    EXPECT_EQ(line.All[1].Area, "");
    // The texts give the values at the end of each hour, so the point at 11:00 sharp counts for
    // 11:00. No series has begun by 09:00, so the first hour has no text.
    EXPECT_EQ(shown(line.Hover),
              "250+250 10:00: Hall 68 °F; "
              "500+250 11:00: Hall 70.8 °F, Set to 68 °F; "
              "750+250 now: Hall 70.8 °F, Set to 69.8 °F");

    // The highest value equals the lowest, which leaves no range to scale by. The line is expected
    // at half height, 50.
    const home::Point level[] = {{noon - 9h, 41}, {noon - 4h, 41}, {noon, 41}};
    const auto flat = LineOf({{"Humidity", "s0", level}}, Scale::Percent(), window);
    EXPECT_EQ(flat.All[0].Path, "M0 50 L1000 50 H1000");
    EXPECT_EQ(flat.Hover.at(0).Title, "09:00: 41%");
}

}  // namespace
}  // namespace tarnwel::ui::homeview
