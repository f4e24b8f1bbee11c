/*
 * Makes up one day of the helper and its log from a few constant tables. The tables hold ages
 * before now, so the same now gives the same day, and the state, the log and the samples agree
 * because they share the runs and alerts. The present state is the state at one moment with the
 * saved timers and date ranges added. The log must be written into Logs before replayDay runs,
 * because that reads the lines back and hands them to the history, step by step, with the state of
 * each moment.
 */
#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/ui/demo/made_up.h"

namespace tarnwel::ui::demo {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

// The first is timer 1.
constexpr struct {
    // Empty for timer 8, which has no run in the table below either.
    const char* Label;
    seconds Length;
} timers[] = {
    {"Porch light, off after 10 min", 10min},  {"Laundry check, step 2", 45min},
    {"Hall light, off after 5 min", 5min},     {"Garage door, remind after 30 min", 30min},
    {"Bathroom fan, off after 20 min", 20min}, {"Kids' bedtime, lights dim", 15min},
    {"Coffee machine, off after 1 h", 1h},     {"", 1min},
};

constexpr struct alert {
    int Number;
    const char* Message;
    // Without a value the alert has not fired: it still gets its entry and message in the state,
    // but no log line.
    std::optional<seconds> FiredAgo;
} alerts[] = {
    {1, "The laundry is done", 38min},
    {2, "The garage door has been open for 30 minutes", 410min},
    {3, "Water detected under the sink", 20s},
    {4, "Back door opened while you're away", std::nullopt},
};
constexpr seconds alertShows = 2min;

// Timer has to be from 1 to 8, since Label and Length use it minus 1 as an index.
struct run {
    int Timer;
    seconds Ago;           // its start
    bool Stopped = false;  // after a third of its time

    const char* Label() const { return timers[Timer - 1].Label; }
    seconds Length() const { return timers[Timer - 1].Length; }
    WallTime Start(WallTime now) const { return now - Ago; }
    // The stopped run of timer 6 began 130 minutes ago and had 15 minutes, so it ends after 5,
    // which is 125 minutes ago.
    WallTime End(WallTime now) const { return Start(now) + Length() / (Stopped ? 3 : 1); }
};

// Keep the oldest start first: madeUpHelper lets a later row replace an earlier one of the same
// timer. The last two rows are still running at now, timer 2 with 31 minutes left and timer 3 with
// 150 seconds.
constexpr run runs[] = {
    {1, 1380min},      {7, 1290min}, {3, 1100min}, {2, 980min}, {6, 870min}, {5, 700min},
    {3, 520min, true}, {4, 410min},  {1, 330min},  {5, 260min}, {3, 185min}, {6, 130min, true},
    {2, 95min},        {3, 52min},   {1, 31min},   {2, 14min},  {3, 150s},
};

// These may stand in any order, since madeUpLog sorts its lines at the end.
constexpr std::pair<seconds, const char*> singleLines[] = {
    {17h, "rainbird: Sprinkler: Home turned Front Lawn on for 10m0s"},
    {16h + 50min, "rainbird: Sprinkler: Front Lawn off"},
    {9h, "ring: Front Door: motion"},
    {9h - 2s, "camera Front Door: recording for Home, 14 s"},
    {3h + 12min, "ring: Front Door: someone rang"},
    {47min, "discover: 9 devices, 1 to add straight to Home"},
};

// The running timers and the fired alerts at a moment of the day that ends `now`.
helper::Snapshot helperAt(WallTime moment, WallTime now) {
    helper::Snapshot helper;
    for (const auto& run : runs) {
        if (moment < run.Start(now) || moment >= run.End(now)) continue;
        // This is the planned end, even for a run that will be stopped early. Such a run counts
        // down towards it and then drops out of the list at End.
        const auto deadline = run.Start(now) + run.Length();
        const auto left = std::chrono::floor<seconds>(deadline - moment);
        helper.Running.push_back(
            {run.Timer, run.Label(), run.Length().count(), left.count(), deadline});
    }
    // The next to finish comes first. At now that is timer 3, though timer 2 started earlier.
    std::ranges::sort(helper.Running, {}, &helper::Running::Deadline);
    for (const auto& [number, message, ago] : alerts) {
        auto& state = helper.State.Alerts[number] = {.Message = message};
        if (!ago || now - *ago > moment) continue;
        state.Fired = now - *ago;
        // At now only alert 3 still shows, as it fired 20 seconds ago.
        if (moment - *state.Fired < alertShows) helper.Showing.push_back(number);
    }
    return helper;
}

}  // namespace

helper::Snapshot madeUpHelper(WallTime now) {
    auto helper = helperAt(now, now);
    helper.Counts = {.Timers = std::size(timers), .Alerts = std::size(alerts), .Dates = 2};

    const helper::Dates winter{1201, 106};
    const helper::Dates summer{401, 1031};
    const auto today = zone::Zone().At(now);
    // Month and day become one number that compares in calendar order: 15 July is 715, which lies
    // between 401 and 1031.
    const int day = today.Month * 100 + today.Day;
    const bool isSummer = day >= summer.From && day <= summer.Until;
    helper.State.Dates = {{1, winter}, {2, summer}};
    helper.InRange = {{1, !isSummer}, {2, isSummer}};

    for (int number = 1; const auto& [label, length] : timers) {
        helper.State.Timers[number++] = {.Seconds = length.count(), .Label = label};
    }
    for (const auto& run : runs) {  // a timer's last one decides
        auto& timer = helper.State.Timers[run.Timer];
        // The new value drops the deadline, end and stop of an earlier run and keeps the duration
        // and label. Timer 1 ends up with an Ended of 21 minutes ago, timer 2 with a Deadline 31
        // minutes ahead.
        timer = {.Seconds = timer.Seconds, .Label = timer.Label, .Started = run.Start(now)};
        (run.End(now) > now ? timer.Deadline : timer.Ended) = run.End(now);
        timer.Stopped = run.Stopped;
    }
    return helper;
}

std::vector<Line> madeUpLog(WallTime now) {
    std::vector<Line> lines;
    const auto add = [&](WallTime at, std::string_view text) {
        const auto time = zone::Zone().At(at);
        lines.push_back(
            {.Text = Format("{}/{:02}/{:02} {:02}:{:02}:{:02} {}", time.Year, time.Month, time.Day,
                            time.Hour, time.Minute, time.Second, text),
             .At = at});
    };
    for (const auto& run : runs) {
        add(run.Start(now), Format("helper: Home started timer {} ({}): {}", run.Timer, run.Label(),
                                   DurationText(run.Length())));
        // A run that is still going has only its start in the log.
        if (run.End(now) > now) continue;
        add(run.End(now),
            run.Stopped ? Format("helper: Home stopped timer {} early", run.Timer)
                        : Format("helper: timer {} finished; Home runs the next step", run.Timer));
    }
    for (const auto& [number, message, ago] : alerts) {
        if (!ago) continue;
        add(now - *ago, Format("helper: alert {} fired: {}", number, message));
        add(now - *ago + 1s, Format("ntfy: sent alert {}", number));
    }
    for (auto at = now - 24h + 7min; at < now; at += 37min) {
        add(at, "flo: Home: 62 psi, 21.5 °C, valve open");
    }
    for (auto at = now - 24h + 19min; at < now; at += 3h) {
        add(at, "rainbird: Sprinkler: rain delay 0 days, zones idle");
    }
    for (const auto& [ago, text] : singleLines) add(now - ago, text);
    // Export moves its clock along with the lines and replayDay walks them once, so both need them
    // in order of time. Lines of the same second stay as they were added.
    std::ranges::stable_sort(lines, {}, &Line::At);
    return lines;
}

void replayDay(history::History& history, const Logs& logs, WallTime now) {
    const auto lines = logs.Since(0).Lines;
    // Kept from one step to the next, so that no line is handed over twice.
    auto next = lines.begin();
    Duration processor{};
    // With now at 12:00:20, the samples go from 12:01:00 on the day before to 12:00:00, oldest
    // first.
    const WallTime first = std::chrono::floor<std::chrono::minutes>(now - 23h - 59min);
    for (auto at = first; at <= now; at += 30s) {
        const auto helper = helperAt(at, now);
        const auto begin = next;
        while (next != lines.end() && next->At <= at) ++next;
        const double hour = static_cast<double>(UnixSeconds(at)) / 3600;
        // Stays between 18.9 and 23.1. It depends only on the time, so it is the same in each
        // export for the same now.
        const double mebibytes = 21 + 1.5 * std::sin(0.9 * hour) + 0.6 * std::sin(3.1 * hour);
        const double busy = 0.4 + 0.25 * std::sin(1.7 * hour) + 0.15 * std::sin(5.3 * hour);
        // A running total. As busy stays between 0 and 0.8, it does not fall; at 0.4 a step of 30
        // seconds adds 240 ms, or 0.8% of one processor.
        processor += std::chrono::duration_cast<Duration>(Duration(600ms) * busy);
        history.Record({.At = at,
                        .Helper = &helper,
                        .Lines = {begin, next},
                        .Memory = static_cast<uint64_t>(mebibytes * (1 << 20)),
                        .Processor = processor});
    }
}

}  // namespace tarnwel::ui::demo
