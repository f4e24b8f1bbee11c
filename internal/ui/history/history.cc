#include "internal/ui/history/history.h"

#include <algorithm>

namespace tarnwel::ui::history {
namespace {

constexpr std::chrono::minutes oneMinute(1);

double inSeconds(Duration time) { return std::chrono::duration<double>(time).count(); }

void add(Figures& sum, const Figures& later) {
    sum.Timers = std::max(sum.Timers, later.Timers);
    sum.Alerts = std::max(sum.Alerts, later.Alerts);
    sum.Lines += later.Lines;
    sum.Problems += later.Problems;
    if (later.Memory != 0) sum.Memory = later.Memory;
    sum.CPU += later.CPU;
    sum.Wall += later.Wall;
}

// A run that is gone at its deadline or later has finished. Before that, it ended `early`.
void end(TimerRun& run, WallTime now, RunState early) {
    run.End = std::max(std::min(now, run.Deadline), run.Start);  // the clock may have gone back
    run.State = now < run.Deadline ? early : RunState::Finished;
}

// Prefers the start that the timer itself has recorded, unless the run would be longer than its
// settings allow.
WallTime startOf(const helper::Running& running, const helper::State& state) {
    if (const auto found = state.Timers.find(running.Timer); found != state.Timers.end()) {
        const auto& timer = found->second;
        const auto earliest = running.Deadline - std::chrono::seconds(timer.Seconds + timer.Random);
        if (timer.Deadline == running.Deadline && timer.Started >= earliest) return *timer.Started;
    }
    return running.Deadline - std::chrono::seconds(running.Total());
}

TimerRun runOf(const helper::Running& running, const helper::State& state, WallTime now) {
    return {.Timer = running.Timer,
            .Label = running.Label,
            .Start = std::min(startOf(running, state), now),
            .Deadline = running.Deadline,
            .Due = running.Due};
}

// Setting the clock moves a run's deadline, but not Due.
bool isSame(const TimerRun& run, const helper::Running& running) {
    return run.Deadline == running.Deadline || (run.Due && run.Due == running.Due);
}

}  // namespace

std::string_view NameOf(RunState state) {
    constexpr std::string_view names[] = {"running", "finished", "stopped", "restarted"};
    return names[static_cast<size_t>(state)];
}

History::History(Duration window)
    : Window(std::max<Duration>(std::chrono::floor<std::chrono::minutes>(window),
                                std::chrono::hours(1))),
      minutes(static_cast<size_t>(Window / oneMinute)) {}

int64_t History::numberOf(WallTime time) {
    return std::chrono::floor<std::chrono::minutes>(time.time_since_epoch()).count();
}

size_t History::slotOf(int64_t number) const {
    const auto slots = static_cast<int64_t>(minutes.size());
    return static_cast<size_t>((number % slots + slots) % slots);  // negative before 1970
}

Figures& History::figuresAt(WallTime time) {
    const int64_t number = numberOf(time);
    auto& slot = minutes[slotOf(number)];
    if (slot.Number != number) slot = {number, {}};
    if (events.Since == WallTime{} || time < events.Since) events.Since = FromUnix(number * 60);
    return slot.Figures;
}

void History::Record(const Sample& sample) {
    const MutexLock lock(mutex);
    Figures seen{.Memory = sample.Memory};
    if (sample.Helper != nullptr) {
        seen.Timers = std::ssize(sample.Helper->Running);
        seen.Alerts = std::ssize(sample.Helper->Showing);
        trackRuns(sample.At, *sample.Helper);
        pruneRuns(sample.At);
        trackFires(sample.At, *sample.Helper);
    }
    add(figuresAt(sample.At), seen);
    if (sample.Processor) countProcessor(sample.At, *sample.Processor);
    countLines(sample.At, sample.Lines);
}

// Counts the time used since the last reading, unless that is too long ago to belong to this
// minute.
void History::countProcessor(WallTime now, Duration used) {
    if (lastReading) {
        const auto passed = now - lastReading->At;
        if (passed > Duration{} && passed < oneMinute && used >= lastReading->Used) {
            add(figuresAt(now),
                {.CPU = inSeconds(used - lastReading->Used), .Wall = inSeconds(passed)});
        }
    }
    lastReading = {now, used};
}

void History::countLines(WallTime now, std::span<const Line> lines) {
    for (const auto& line : lines) {
        if (line.Seq <= seq) continue;
        seq = line.Seq;
        // Compares whole minutes: the window's oldest, partial minute has the same slot as the
        // newest.
        const bool inWindow = line.At <= now && numberOf(line.At) > numberOf(now - Window);
        add(figuresAt(inWindow ? line.At : now), {.Lines = 1, .Problems = line.Problem() ? 1 : 0});
    }
}

void History::trackRuns(WallTime now, const helper::Snapshot& helper) {
    std::map<int, const helper::Running*> unseen;
    for (const auto& running : helper.Running) unseen[running.Timer] = &running;
    for (auto& run : events.Runs) {
        if (!run.IsOpen()) continue;
        const auto found = unseen.find(run.Timer);
        if (found == unseen.end()) {
            end(run, now, RunState::Stopped);
        } else if (!isSame(run, *found->second)) {
            end(run, now, RunState::Restarted);
        } else {
            run = runOf(*found->second, helper.State, now);
            unseen.erase(found);
        }
    }
    for (const auto& running : helper.Running) {
        if (!unseen.contains(running.Timer)) continue;
        events.Runs.push_back(runOf(running, helper.State, now));
    }
}

void History::pruneRuns(WallTime now) {
    size_t left = events.Runs.size();
    std::erase_if(events.Runs, [&](const TimerRun& run) {
        const bool goes = !run.IsOpen() && (left > MaxRuns || run.End < now - Window);
        if (goes) left--;
        return goes;
    });
}

void History::trackFires(WallTime now, const helper::Snapshot& helper) {
    const auto cutoff = now - Window;
    auto& fires = events.Fires;
    for (const auto& [number, alert] : helper.State.Alerts) {
        if (!alert.Fired || fired[number] == *alert.Fired) continue;
        const auto at = fired[number] = *alert.Fired;
        if (at <= cutoff || at > now) continue;
        fires.insert(std::ranges::upper_bound(fires, at, {}, &AlertFire::At),
                     {number, alert.Message, at});
    }
    fires.erase(fires.begin(), std::ranges::lower_bound(fires, cutoff, {}, &AlertFire::At));
    if (fires.size() > MaxFires) fires.erase(fires.begin(), fires.end() - MaxFires);
}

uint64_t History::LastSeq() const {
    const MutexLock lock(mutex);
    return seq;
}

std::vector<std::optional<Figures>> History::Buckets(WallTime from, Duration step,
                                                     size_t count) const {
    std::vector<std::optional<Figures>> buckets(count);
    const MutexLock lock(mutex);
    int64_t number = numberOf(from);
    for (auto& bucket : buckets) {
        for (const int64_t next = number + step / oneMinute; number < next; number++) {
            const auto& slot = minutes[slotOf(number)];
            if (slot.Number != number) continue;
            add(bucket ? *bucket : bucket.emplace(), slot.Figures);
        }
    }
    return buckets;
}

Events History::Events() const {
    const MutexLock lock(mutex);
    return events;
}

}  // namespace tarnwel::ui::history
