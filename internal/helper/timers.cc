/*
 * Runs countdown timers, each with a switch that starts and stops it and a button that is pressed
 * when the time is up. A run is kept twice: as wall clock dates in the saved state, which outlive
 * a restart, and as a monotonic end in memory, which ignores clock changes. Add must come before
 * the first Tick, because it sets the limits for runs taken over from the saved state. Tick then
 * corrects the dates and finishes what is due, while start, stop and Set change the same records,
 * save them and announce the changed attributes.
 */
#include "internal/helper/timers.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/text.h"

namespace tarnwel::helper {

namespace {

using std::chrono::seconds;

constexpr int64_t maxSeconds = 604800;  // a week
constexpr size_t maxLabel = 64;

// Controllers read and write by these numbers, so they must stay as they are.
enum Attribute : uint32_t { Length = 0, Label = 4, Remaining = 5, Random = 6, Repeat = 7 };

// The planned length including the random part, if the start is known; otherwise the set length
// without it. Started outlasts a run, so callers must check Deadline first.
Duration lengthOf(const Timer& running) {
    return running.Started ? *running.Deadline - *running.Started : seconds(running.Seconds);
}

// Rounds up, so half a second left counts as 1 and 0 appears only at the end. A time that has
// passed gives 0, not a negative number.
int64_t secondsLeft(MonoTime end, MonoTime now) {
    return std::max<int64_t>(std::chrono::ceil<seconds>(end - now).count(), 0);
}

}  // namespace

void Describe(json::Fields& fields, timerSettings& wanted) {
    fields("seconds", wanted.Seconds);
    fields("label", wanted.Label);
    fields("random", wanted.Random);
    fields("repeat", wanted.Repeat);
}

// Timer n has its switch at endpoint 102 + 2 * (n - 1) and its button one above: timer 2 uses 104
// and 105.
timers::timers(core& shared)
    : kind(shared, {.Name = "Timer",
                    .Plural = "Timers",
                    .Count = &Counts::Timers,
                    .Endpoint = 102,
                    .Step = 2,
                    .Parts = {{"start", 0, "power", ""}, {"done", 1, "button", ""}}}) {
    // The remaining time has no setter and so is read-only. It is capped, because a week plus a
    // random week would exceed the attribute's maximum.
    offer({
        setting(
            "seconds", Length, {.Type = "uint", .Min = 1, .Max = maxSeconds, .Unit = "s"},
            [this](int n) { return copyOf(&State::Timers, n).Seconds; },
            [this](int n, int64_t value) { return Set(n, {.Seconds = value}); }),
        setting(
            "label", Label, {.Type = "string", .MaxBytes = maxLabel},
            [this](int n) { return copyOf(&State::Timers, n).Label; },
            [this](int n, const std::string& value) { return Set(n, {.Label = value}); }),
        setting("remaining", Remaining, {.Type = "uint", .Max = maxSeconds, .Unit = "s"},
                [this](int n) { return std::min(remaining(n), maxSeconds); }),
        setting(
            "random", Random, {.Type = "uint", .Max = maxSeconds, .Unit = "s"},
            [this](int n) { return copyOf(&State::Timers, n).Random; },
            [this](int n, int64_t value) { return Set(n, {.Random = value}); }),
        setting(
            "repeat", Repeat, {.Type = "uint", .Max = 1},
            [this](int n) { return int64_t{copyOf(&State::Timers, n).Repeat}; },
            [this](int n, int64_t value) { return Set(n, {.Repeat = value == 1}); }),
    });
    for (int n = 1; n <= Count(); n++) {
        const auto switched = [this, n](bool on) {
            if (on) {
                start(n);
            } else {
                stop(n);
            }
        };
        // A saved deadline means that the run goes on after a restart, so its switch has to begin
        // as on.
        const bool runs = copyOf(&State::Timers, n).Deadline.has_value();
        accessories.push_back(
            {ownSwitch(shared, runs, switched), std::make_shared<cluster::Switch>()});
    }
}

Result<void> timers::Add(const AddEndpoint& add, const Moment& start) {
    for (int n = 1; n <= Count(); n++) {
        const auto& own = of(accessories, n);
        TRY(addFirst(add, n, onOffPlug, {own.Start.Cluster}));
        TRY(addPart(add, n, 1, genericSwitch, {own.Done}));
    }
    // Runs from before the restart have no monotonic end. The full length from now is the longest
    // they may still take, whatever the wall clock says.
    const MutexLock lock(shared.mutex);
    for (const auto& [n, timer] : shared.state.Timers) {
        if (timer.Deadline) latest[n] = start.Mono + lengthOf(timer);
    }
    return {};
}

Result<void> timers::Set(int n, const timerSettings& wanted) {
    if (wanted.Label && wanted.Label->size() > maxLabel) {
        return Errorf("label is over {} bytes", maxLabel);
    }
    if (wanted.Random && (*wanted.Random < 0 || *wanted.Random > maxSeconds)) {
        return Errorf("random {} s is out of range 0 to {}", *wanted.Random, maxSeconds);
    }
    if (!has(n)) return Errorf("no timer {}", n);
    if (wanted.Seconds && (*wanted.Seconds < 1 || *wanted.Seconds > maxSeconds)) {
        return Errorf("duration {} s is out of range 1 to {}", *wanted.Seconds, maxSeconds);
    }

    // All checks are done by now, so a refused value leaves the other settings untouched too.
    change edit(shared);
    Timer timer = recordOf(shared.state.Timers, n);
    std::vector<uint32_t> changed;
    // Skips a setting that is missing or already has this value, so that it is neither saved nor
    // announced.
    const auto set = [&](Attribute attribute, auto& value, const auto& next) {
        if (!next || *next == value) return;
        value = *next;
        changed.push_back(attribute);
    };
    if (wanted.Seconds) changed.push_back(Length);  // reported whenever it is set
    timer.Seconds = wanted.Seconds.value_or(timer.Seconds);
    set(Label, timer.Label, wanted.Label);
    set(Random, timer.Random, wanted.Random);
    set(Repeat, timer.Repeat, wanted.Repeat);
    // The edited copy is dropped, and no record is created for a timer that had none.
    if (changed.empty()) return {};
    shared.state.Timers[n] = std::move(timer);
    edit.Save();
    announce(edit, n, std::move(changed));
    return {};
}

Result<void> timers::Cancel(int n) {
    if (!has(n)) return Errorf("no timer {}", n);
    if (!stop(n)) return Errorf("timer {} isn't running", n);
    return {};
}

// The start switch is on while the timer runs.
void timers::showRunning(int n, change& after) {
    // Passes a function instead of a value, so the answer comes from the record at the time of the
    // call and a restart in between isn't overlooked.
    of(accessories, n).Start.Show(after, [this, n]() REQUIRES(shared.mutex) {
        return recordOf(shared.state.Timers, n).Deadline.has_value();
    });
}

void timers::start(int n) {
    change edit(shared);
    // The switch was just turned on, so it has to be shown as off again.
    if (recordOf(shared.state.Timers, n).Seconds < 1) {
        edit.Log(Format("timer {}: timer has no duration", n));
        showRunning(n, edit);
        return;
    }
    Timer& timer = shared.state.Timers[n];
    // Switching on a running timer doesn't begin its time anew.
    if (timer.Deadline) return;
    const auto wait = drawWait(timer);
    run(n, timer, shared.clock.Now(), wait);
    timer.Ended.reset();
    edit.Save();
    edit.Log(Format("timer {}: waiting {} s", n, std::chrono::floor<seconds>(wait).count()));
    showRunning(n, edit);
    announce(edit, n, {Remaining});
}

bool timers::stop(int n) {
    change edit(shared);
    if (!recordOf(shared.state.Timers, n).Deadline) return false;
    // The entry exists, since a default record has no deadline. Indexing before the check could
    // have added an empty one.
    Timer& timer = shared.state.Timers[n];
    timer.Deadline.reset();
    timer.Ended = shared.clock.Now().Wall;
    timer.Stopped = true;
    // Must go together with the deadline: followClock reads the deadline of whatever is still in
    // this map.
    ends.erase(n);
    edit.Save();
    edit.Log(Format("timer {}: stopped", n));
    showRunning(n, edit);
    announce(edit, n, {Remaining});
    return true;
}

// Below excludes its bound, hence the + 1: a length of 60 with a random part of 2 gives 60, 61 or
// 62 s.
Duration timers::drawWait(const Timer& timer) {
    const auto extra =
        timer.Random > 0 ? shared.random.Below(static_cast<uint64_t>(timer.Random) + 1) : 0;
    return seconds(timer.Seconds) + seconds(extra);
}

void timers::run(int n, Timer& timer, const Moment& from, Duration wait) {
    timer.Started = from.Wall;
    timer.Deadline = from.Wall + wait;
    timer.Stopped = false;
    ends[n] = from.Mono + wait;
}

// The deadline must be set. An older run ends at its date or at its latest end, whichever is
// first: if a 60 s run's date is two hours off because the clock was set back, it still ends 60 s
// after the start.
MonoTime timers::endOf(int n, const Timer& timer, const Moment& now) {
    if (const auto known = ends.find(n); known != ends.end()) return known->second;
    return std::min(latest[n], now.Mono + (*timer.Deadline - now.Wall));
}

int64_t timers::remaining(int n) {
    const MutexLock lock(shared.mutex);
    const Timer timer = recordOf(shared.state.Timers, n);
    if (!timer.Deadline) return 0;
    const auto now = shared.clock.Now();
    return secondsLeft(endOf(n, timer, now), now.Mono);
}

void timers::Tick(const Moment& now, change& after) {
    followClock(now, after);
    for (auto& [n, timer] : shared.state.Timers) {
        // Timers beyond the count keep their deadline untouched until there are enough timers
        // again.
        if (!has(n) || !timer.Deadline || endOf(n, timer, now) > now.Mono) continue;
        finish(n, timer, now, after);
    }
}

bool timers::NeedsTicks() const {
    for (const auto& [n, timer] : shared.state.Timers) {
        if (has(n) && timer.Deadline) return true;
    }
    return false;
}

// After a change of the wall clock, adjusts the dates of runs that use the monotonic clock. A
// restart needs these dates.
void timers::followClock(const Moment& now, change& after) {
    for (const auto& [n, end] : ends) {
        Timer& timer = shared.state.Timers[n];
        // How far the saved deadline is off. With 49 s left and the clock set back by an hour, it
        // is an hour too late, so step is -1 h. Start and deadline move together, which keeps the
        // length.
        const Duration step = now.Wall + (end - now.Mono) - *timer.Deadline;
        // Small differences aren't worth a save.
        if (std::chrono::abs(step) < seconds(1)) continue;
        *timer.Deadline += step;
        *timer.Started += step;
        after.Save();
    }
}

void timers::finish(int n, Timer& timer, const Moment& now, change& after) {
    const MonoTime end = endOf(n, timer, now);
    // The moment the run was due, on both clocks. The tick may come later.
    const Moment due{now.Wall + (end - now.Mono), end};
    if (timer.Repeat && timer.Seconds > 0) {
        // Counting from the due time keeps repeats from drifting: a 60 s run handled 0.3 s late is
        // still followed by one that ends at 120 s.
        run(n, timer, due, drawWait(timer));
        // After a long standstill of the program, the next run starts now.
        if (ends[n] <= now.Mono) run(n, timer, now, drawWait(timer));
        after.Log(Format("timer {}: done, again in {} s", n,
                         std::chrono::floor<seconds>(ends[n] - now.Mono).count()));
    } else {
        timer.Deadline.reset();
        timer.Stopped = false;
        ends.erase(n);
        after.Log(Format("timer {}: done", n));
        showRunning(n, after);
    }
    // Comes after run, which needs no end date, and records the due time instead of the time of
    // the tick.
    timer.Ended = due.Wall;
    after.Save();
    announce(after, n, {Remaining});
    // Queued instead of called here, since a press can lead to a rule that switches a timer again.
    after.Then([done = of(accessories, n).Done] { done->Press(); });
}

void timers::Show(Snapshot& to, const Moment& now) {
    for (const auto& [n, timer] : shared.state.Timers) {
        if (!has(n) || !timer.Deadline) continue;
        const auto whole = std::chrono::round<seconds>(lengthOf(timer));
        // Missing for a run from before the restart, which then has no Due.
        const auto due = ends.find(n);
        to.Running.push_back(
            {.Timer = n,
             .Label = timer.Label,
             .Seconds = whole.count(),
             .Left = secondsLeft(endOf(n, timer, now), now.Mono),
             .Deadline = *timer.Deadline,
             .Due = due == ends.end() ? std::nullopt : std::optional(due->second)});
    }
    std::ranges::sort(to.Running, {}, &Running::Deadline);
}

}  // namespace tarnwel::helper
