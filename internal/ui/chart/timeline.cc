/*
 * Turns the recorded runs of timers and fires of alerts into rows of bars for a period, and into
 * lists with the newest first. The helper's snapshot fills in labels and messages that the events
 * lack, tells which alerts are showing, and adds finished runs that the events missed. TimelineOf
 * passes one Timeline through addRuns and then addFires, so the rows of timers come before those
 * of alerts.
 */
#include "internal/ui/chart/timeline.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::ui::chart {
namespace {

using history::RunState;
using std::chrono::seconds;

constexpr double minRunWidth = 3;
constexpr double fireWidth = 4;

std::string lengthText(Duration time) { return DurationText(std::chrono::round<seconds>(time)); }

// A deadline that has passed gives a length of zero rather than a negative one.
std::string leftText(WallTime deadline, WallTime now) {
    return lengthText(std::max(deadline, now) - now);
}

std::string timeText(WallTime time, const zone::Zone& zone) {
    const auto shown = zone.At(time);
    return Format("{:02}:{:02}:{:02}", shown.Hour, shown.Minute, shown.Second);
}

// The label recorded with the run comes first, then the one in the helper's state. The result
// refers into one of the arguments, so it must not outlive them.
const std::string& labelOf(const history::TimerRun& run, const helper::Snapshot& helper) {
    const auto timer = helper.State.Timers.find(run.Timer);
    return run.Label.empty() && timer != helper.State.Timers.end() ? timer->second.Label
                                                                   : run.Label;
}

const std::string& messageOf(const history::AlertFire& fire, const helper::Snapshot& helper) {
    const auto alert = helper.State.Alerts.find(fire.Alert);
    const bool known = alert != helper.State.Alerts.end();
    return fire.Message.empty() && known ? alert->second.Message : fire.Message;
}

Rect barOf(const history::TimerRun& run, WallTime end, const std::string& label,
           const Period& period) {
    // Indexed by the number of the state, so the order must be that of RunState, and a new state
    // needs an entry here. A restarted run looks like a stopped one.
    constexpr std::string_view classes[] = {"run running", "run finished", "run stopped",
                                            "run stopped"};
    // ShareOf keeps both ends within the period, so a run that began earlier starts at 0. The
    // title still gives its full times.
    const double left = period.ShareOf(run.Start) * StripWidth;
    const double right = period.ShareOf(end) * StripWidth;
    const auto state = run.IsOpen() ? Format("running, {} left", leftText(run.Deadline, period.Now))
                                    : std::string(NameOf(run.State));
    return {.Class = classes[static_cast<size_t>(run.State)],
            .X = left,
            .Y = 1,
            .W = std::max(right - left, minRunWidth),
            .H = StripHeight - 2,
            .Title = Format("{}: {} to {}, {}, {}", TimerName(run.Timer, label),
                            timeText(run.Start, period.Zone), timeText(end, period.Zone),
                            lengthText(end - run.Start), state)};
}

void addRuns(Timeline& timeline, const history::Events& events, const Period& period,
             const helper::Snapshot& helper) {
    std::map<int, GanttRow> rows;
    seconds sum{};
    seconds longest{};
    for (const auto& run : events.Runs) {
        const auto end = run.IsOpen() ? period.Now : run.End;
        // This has to come before rows[run.Timer], which would otherwise create an empty row for a
        // timer without a bar in the period.
        if (end <= period.From || run.Start > period.End) continue;
        const auto& label = labelOf(run, helper);
        auto& row = rows[run.Timer];
        row.Timer = run.Timer;
        // The latest label names the row. A run without one only supplies a name if there is none
        // yet.
        if (!label.empty() || row.Name.empty()) row.Name = TimerName(run.Timer, label);
        row.Bars.push_back(barOf(run, end, label, period));
        timeline.Runs++;
        if (run.IsOpen()) continue;
        (run.State == RunState::Finished ? timeline.Finished : timeline.Stopped)++;
        const auto length = std::chrono::round<seconds>(end - run.Start);
        sum += length;
        longest = std::max(longest, length);
    }
    if (const int ended = timeline.Finished + timeline.Stopped; ended > 0) {
        // Adding half the divisor rounds to the nearest second: for runs of 3 and 360 seconds,
        // (363 + 1) / 2 is 182.
        timeline.Average = lengthText((sum + seconds(ended / 2)) / ended);
        timeline.Longest = lengthText(longest);
    }
    // The map is sorted by number, so the rows are too, whatever the order of the events.
    for (auto& [number, row] : rows) timeline.Rows.push_back(std::move(row));
}

void addFires(Timeline& timeline, const history::Events& events, const Period& period,
              const helper::Snapshot& helper) {
    std::map<int, GanttRow> rows;
    for (const auto& fire : events.Fires) {
        if (fire.At < period.From || fire.At > period.End) continue;
        auto& row = rows[fire.Alert];
        row.Alert = fire.Alert;
        if (const auto& message = messageOf(fire, helper); !message.empty()) row.Name = message;
        if (row.Name.empty()) row.Name = Format("Alert {}", fire.Alert);
        // The mark is centred on its time, then moved inward at the edges: one at the very start
        // goes from -2 to 0.
        const double left = period.ShareOf(fire.At) * StripWidth - fireWidth / 2;
        row.Bars.push_back(
            {"fire", std::clamp(left, 0.0, StripWidth - fireWidth), 0, fireWidth, StripHeight,
             Format("Alert {} fired at {}", fire.Alert, timeText(fire.At, period.Zone))});
        timeline.Fires++;
    }
    for (auto& [number, row] : rows) timeline.Rows.push_back(std::move(row));
}

}  // namespace

std::string TimerName(int timer, const std::string& label) {
    return label.empty() ? Format("Timer {}", timer) : label;
}

Timeline TimelineOf(const history::Events& events, const Period& period,
                    const helper::Snapshot& helper) {
    Timeline timeline;
    addRuns(timeline, events, period, helper);
    addFires(timeline, events, period, helper);
    return timeline;
}

std::vector<Fired> FiredList(const history::Events& events, WallTime from,
                             const helper::Snapshot& helper) {
    std::vector<Fired> list;
    // Walks back from the newest and stops at the first fire before `from`, so it depends on Fires
    // being in order of time.
    for (auto fire = events.Fires.rbegin(); fire != events.Fires.rend() && fire->At >= from;
         ++fire) {
        const auto alert = helper.State.Alerts.find(fire->Alert);
        // Only the fire that the helper knows as the alert's last can be showing. Earlier ones of
        // the same alert can't.
        const bool latest = alert != helper.State.Alerts.end() && alert->second.Fired == fire->At;
        list.push_back({fire->Alert, messageOf(*fire, helper), fire->At,
                        latest && std::ranges::count(helper.Showing, fire->Alert) > 0});
    }
    return list;
}

std::vector<Ran> RanList(const history::Events& events, WallTime from, WallTime now,
                         const helper::Snapshot& helper) {
    std::vector<Ran> list;
    for (const auto& run : events.Runs) {
        // An open run is kept no matter how long ago it began.
        if (!run.IsOpen() && run.End < from) continue;
        list.push_back(
            {run.Timer, TimerName(run.Timer, labelOf(run, helper)),
             lengthText(run.Deadline - run.Start), run.Start, run.State,
             run.IsOpen() ? leftText(run.Deadline, now) : lengthText(run.End - run.Start)});
    }
    for (const auto& [number, timer] : helper.State.Timers) {
        // Only timers that have started and ended are of use here. One with a deadline is skipped.
        if (!timer.Started || !timer.Ended || timer.Deadline || *timer.Ended < from) continue;
        // Starts less than two seconds apart count as the same run, since the two sources may
        // differ slightly.
        const auto isListed = [which = number, start = *timer.Started](const Ran& ran) {
            return ran.Timer == which && std::chrono::abs(ran.Started - start) < seconds(2);
        };
        if (std::ranges::any_of(list, isListed)) continue;
        list.push_back({number, TimerName(number, timer.Label), lengthText(seconds(timer.Seconds)),
                        *timer.Started, timer.Stopped ? RunState::Stopped : RunState::Finished,
                        lengthText(*timer.Ended - *timer.Started)});
    }
    // Needed because the helper's timers were added at the end, by number and not by time.
    std::ranges::stable_sort(list, std::greater(), &Ran::Started);
    return list;
}

}  // namespace tarnwel::ui::chart
