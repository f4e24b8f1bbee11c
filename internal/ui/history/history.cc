/*
 * Keeps figures for each minute of a sliding window, along with the runs of timers and the times
 * alerts fired. Record feeds in samples: it compares the helper's snapshot with the runs and fires
 * already known, then adds the counts to the current minute. The minutes form a ring in which each
 * slot carries the number of its minute, so a stale slot is recognised by its number. Buckets,
 * Events and Save read under the same mutex. Restore appends saved runs and fires to those held,
 * so it belongs before the first Record.
 */
#include "internal/ui/history/history.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace tarnwel::ui::history {
namespace {

constexpr std::chrono::minutes oneMinute(1);

double inSeconds(Duration time) { return std::chrono::duration<double>(time).count(); }

// Counts of things that exist at one moment take the maximum: samples with 2 and 3 timers give 3,
// not 5. What happened in between is summed. Memory of 0 means not measured, so adding a line or
// processor time keeps the earlier value.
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
    // A run found gone 5 seconds after its deadline ended at the deadline, not when it was
    // noticed.
    run.End = std::max(std::min(now, run.Deadline), run.Start);  // the clock may have gone back
    run.State = now < run.Deadline ? early : RunState::Finished;
}

// Prefers the start that the timer itself has recorded, unless the run would be longer than its
// settings allow.
WallTime startOf(const helper::Running& running, const helper::State& state) {
    if (const auto found = state.Timers.find(running.Timer); found != state.Timers.end()) {
        const auto& timer = found->second;
        // The longest run that the settings allow: with Seconds 600 and Random 60, it may start up
        // to 660 seconds before its deadline.
        const auto earliest = running.Deadline - std::chrono::seconds(timer.Seconds + timer.Random);
        // Equal deadlines show that the record belongs to this run and not to an earlier one. An
        // unset Started compares less than any time, so it fails here before it is dereferenced.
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
    // The check that Due is set keeps two runs without one from counting as the same.
    return run.Deadline == running.Deadline || (run.Due && run.Due == running.Due);
}

bool isWhole(double value, double limit) {
    // NaN fails every comparison, so it is refused too. The limit must be checked before a cast,
    // since converting a double that doesn't fit is undefined.
    return value >= 0 && value < limit && value == std::floor(value);
}

// Takes the eight numbers in the order in which Save writes them. One bad number refuses the whole
// minute.
std::optional<Figures> figuresOf(const std::vector<double>& saved) {
    std::array<double, 8> all{};
    if (saved.size() != all.size()) return {};
    std::ranges::copy(saved, all.begin());
    const auto [number, timers, alerts, lines, problems, memory, cpu, wall] = all;
    for (const double count : {timers, alerts, lines, problems}) {
        if (!isWhole(count, 0x1p31)) return {};
    }
    // Below 2^53 a double holds every whole number exactly.
    if (!isWhole(number, 0x1p53) || !isWhole(memory, 0x1p53)) return {};
    // Written as a negation so that NaN is refused.
    if (!(cpu >= 0 && wall >= 0 && std::isfinite(cpu) && std::isfinite(wall))) return {};
    return Figures{.Timers = static_cast<int64_t>(timers),
                   .Alerts = static_cast<int64_t>(alerts),
                   .Lines = static_cast<int64_t>(lines),
                   .Problems = static_cast<int64_t>(problems),
                   .Memory = static_cast<uint64_t>(memory),
                   .CPU = cpu,
                   .Wall = wall};
}

std::optional<RunState> stateOf(const Saved::Run& run) {
    // A missing end and a zero one both mean that the run is open. An open run that also names how
    // it ended contradicts itself and is refused.
    if (run.End.value_or(WallTime{}) == WallTime{}) {
        return run.Ended.empty() ? std::optional(RunState::Running) : std::nullopt;
    }
    // "running" isn't among these, so a run with an end can't claim to be open.
    for (const auto state : {RunState::Finished, RunState::Stopped, RunState::Restarted}) {
        if (run.Ended == NameOf(state)) return state;
    }
    return {};
}

// Whether a time is set, and near enough that the time between two of them can't overflow.
bool isDate(WallTime time) { return time > WallTime{} && time < FromUnix(int64_t{1} << 33); }

}  // namespace

std::string_view NameOf(RunState state) {
    // In the order of the enum's values, which index it. Save writes these names and stateOf looks
    // them up, so after a renaming Restore would skip runs saved under the old name.
    constexpr std::string_view names[] = {"running", "finished", "stopped", "restarted"};
    return names[static_cast<size_t>(state)];
}

History::History(Duration window)
    : Window(std::max<Duration>(std::chrono::floor<std::chrono::minutes>(window),
                                std::chrono::hours(1))),
      minutes(static_cast<size_t>(Window / oneMinute)) {}

int64_t History::numberOf(WallTime time) {
    // Rounds down before 1970 as well: 30 seconds before it is minute -1, not 0.
    return std::chrono::floor<std::chrono::minutes>(time.time_since_epoch()).count();
}

size_t History::slotOf(int64_t number) const {
    const auto slots = static_cast<int64_t>(minutes.size());
    // With 60 slots, minute 125 goes to slot 5, and minute -1 to 59.
    return static_cast<size_t>((number % slots + slots) % slots);  // negative before 1970
}

Figures& History::figuresAt(WallTime time) {
    const int64_t number = numberOf(time);
    auto& slot = minutes[slotOf(number)];
    // Whatever other minute the slot held is dropped here: with 60 slots, minute 125 replaces
    // minute 65.
    if (slot.Number != number) slot = {number, {}};
    if (events.Since == WallTime{} || time < events.Since) events.Since = FromUnix(number * 60);
    return slot.Figures;
}

void History::Record(const Sample& sample) {
    const MutexLock lock(mutex);
    Figures seen{.Memory = sample.Memory};
    // Without a snapshot, the runs and fires stay as they are. An empty one would end every open
    // run.
    if (sample.Helper != nullptr) {
        seen.Timers = std::ssize(sample.Helper->Running);
        seen.Alerts = std::ssize(sample.Helper->Showing);
        trackRuns(sample.At, *sample.Helper);
        // Comes after trackRuns, so that runs which ended with this sample count as ended.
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
        // Time that stood still or went back gives no share, and a total below the last one can't
        // be a continuation of it. From 10 s used to 10.5 s, read 5 s apart, CPU grows by 0.5 and
        // Wall by 5.
        if (passed > Duration{} && passed < oneMinute && used >= lastReading->Used) {
            add(figuresAt(now),
                {.CPU = inSeconds(used - lastReading->Used), .Wall = inSeconds(passed)});
        }
    }
    // Kept even if nothing was counted, so the next reading has a fresh start.
    lastReading = {now, used};
}

void History::countLines(WallTime now, std::span<const Line> lines) {
    for (const auto& line : lines) {
        // Samples may repeat lines. Numbers must rise within a sample too: a line that follows a
        // higher number is skipped.
        if (line.Seq <= seq) continue;
        seq = line.Seq;
        // Compares whole minutes: the window's oldest, partial minute has the same slot as the
        // newest.
        const bool inWindow = line.At <= now && numberOf(line.At) > numberOf(now - Window);
        // A line from the future or from before the window still counts, but in the current
        // minute.
        add(figuresAt(inWindow ? line.At : now), {.Lines = 1, .Problems = line.Problem() ? 1 : 0});
    }
}

void History::trackRuns(WallTime now, const helper::Snapshot& helper) {
    // The helper's runs that no open run has claimed yet, by timer.
    std::map<int, const helper::Running*> unseen;
    for (const auto& running : helper.Running) unseen[running.Timer] = &running;
    for (auto& run : events.Runs) {
        if (!run.IsOpen()) continue;
        const auto found = unseen.find(run.Timer);
        if (found == unseen.end()) {
            end(run, now, RunState::Stopped);
        } else if (!isSame(run, *found->second)) {
            // Stays in `unseen`, so the loop below adds the new run beside the ended one.
            end(run, now, RunState::Restarted);
        } else {
            // Rebuilt each time, since the deadline moves with the clock. This also gives a
            // restored run its label and Due, which aren't saved.
            run = runOf(*found->second, helper.State, now);
            unseen.erase(found);
        }
    }
    // Goes through the snapshot and not the map, which keeps the helper's order.
    for (const auto& running : helper.Running) {
        if (!unseen.contains(running.Timer)) continue;
        events.Runs.push_back(runOf(running, helper.State, now));
    }
}

void History::pruneRuns(WallTime now) {
    size_t left = events.Runs.size();
    // Goes from the front, so beyond MaxRuns the runs added first go first. Open runs stay even if
    // that leaves more than MaxRuns.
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
        // Remembered before the check below, so a fire outside the window isn't looked at again
        // with each sample.
        const auto at = fired[number] = *alert.Fired;
        if (at <= cutoff || at > now) continue;
        // Keeps the fires sorted by time, on which both binary searches here rely. Of equal times,
        // the later found comes last.
        fires.insert(std::ranges::upper_bound(fires, at, {}, &AlertFire::At),
                     {number, alert.Message, at});
    }
    fires.erase(fires.begin(), std::ranges::lower_bound(fires, cutoff, {}, &AlertFire::At));
    // Drops from the front, so the newest MaxFires stay.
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
        // Whole minutes only: a step of 5 minutes from 12:03:40 covers 12:03 to 12:07, and a step
        // below a minute covers none.
        for (const int64_t next = number + step / oneMinute; number < next; number++) {
            const auto& slot = minutes[slotOf(number)];
            if (slot.Number != number) continue;
            // A bucket is created by its first recorded minute, so an unset one means no data,
            // unlike one with zeros.
            add(bucket ? *bucket : bucket.emplace(), slot.Figures);
        }
    }
    return buckets;
}

Events History::Events() const {
    // The copy is made under the lock, so the caller can read it while samples come in.
    const MutexLock lock(mutex);
    return events;
}

void Describe(json::Fields& fields, Saved& saved) {
    fields("since", saved.Since);
    fields("minutes", saved.Minutes, json::OmitEmpty);
    fields("runs", saved.Runs, json::OmitEmpty);
    fields("fires", saved.Fires, json::OmitEmpty);
}

void Describe(json::Fields& fields, Saved::Run& run) {
    fields("timer", run.Timer);
    fields("start", run.Start);
    // An open run has neither this nor `ended`, which is how stateOf knows it again.
    fields("end", run.End, json::OmitEmpty);
    fields("deadline", run.Deadline);
    fields("ended", run.Ended, json::OmitEmpty);
}

// The message isn't written, so a fire read back from the file has none.
void Describe(json::Fields& fields, AlertFire& fire) {
    fields("alert", fire.Alert);
    fields("at", fire.At);
}

Saved History::Save(WallTime now) const {
    const auto real = [](auto whole) { return static_cast<double>(whole); };
    const MutexLock lock(mutex);
    Saved saved{.Since = events.Since, .Fires = events.Fires};
    // Leaves out the partial minute at the window's start, whose slot the current one uses: at
    // minute 1000, a window of 60 minutes gives 941 to 1000.
    for (int64_t number = numberOf(now - Window) + 1; number <= numberOf(now); number++) {
        const auto& [held, figures] = minutes[slotOf(number)];
        if (held != number) continue;
        // figuresOf reads the numbers by position, so the order must be the same there.
        saved.Minutes.push_back({real(number), real(figures.Timers), real(figures.Alerts),
                                 real(figures.Lines), real(figures.Problems), real(figures.Memory),
                                 figures.CPU, figures.Wall});
    }
    for (const auto& run : events.Runs) {
        saved.Runs.push_back({.Timer = run.Timer, .Start = run.Start, .Deadline = run.Deadline});
        if (run.IsOpen()) continue;
        saved.Runs.back().End = run.End;
        saved.Runs.back().Ended = NameOf(run.State);
    }
    return saved;
}

void History::Restore(const Saved& saved, WallTime now) {
    const MutexLock lock(mutex);
    for (const auto& entry : saved.Minutes) {
        const auto figures = figuresOf(entry);
        if (!figures) continue;
        const auto number = static_cast<int64_t>(entry[0]);
        // The same range as in Save, measured from the present: what has aged out since then is
        // skipped.
        if (number <= numberOf(now - Window) || number > numberOf(now)) continue;
        // Replaces only older minutes, so one that has been recorded already wins over the saved
        // one.
        if (auto& slot = minutes[slotOf(number)]; slot.Number < number) slot = {number, *figures};
    }
    if (isDate(saved.Since) && saved.Since <= now) events.Since = saved.Since;
    restoreRuns(saved, now);
    restoreFires(saved, now);
}

void History::restoreRuns(const Saved& saved, WallTime now) {
    auto& runs = events.Runs;
    // Holds indexes, since adding a run may move the others in memory.
    std::map<int, size_t> open;  // by timer
    for (const auto& run : saved.Runs) {
        if (runs.size() >= MaxRuns) break;
        const auto state = stateOf(run);
        if (!state || !isDate(run.Start) || run.Start > now || !isDate(run.Deadline)) continue;
        if (state != RunState::Running) {
            if (run.End > now || run.End < now - Window) continue;
        } else if (const auto [earlier, first] = open.emplace(run.Timer, runs.size()); !first) {
            // A timer has one open run at most. If the file has two, starting at 10:00 and 10:20,
            // the first becomes restarted with its end at 10:20.
            runs[earlier->second].End = run.Start;
            runs[earlier->second].State = RunState::Restarted;
            // The index that the new run gets when it is added below.
            earlier->second = runs.size();
        }
        runs.push_back(
            {run.Timer, "", run.Start, run.End.value_or(WallTime{}), run.Deadline, *state});
    }
}

void History::restoreFires(const Saved& saved, WallTime now) {
    for (const auto& fire : saved.Fires) {
        if (events.Fires.size() >= MaxFires) break;
        if (!isDate(fire.At) || fire.At > now || fire.At < now - Window) continue;
        events.Fires.push_back(fire);
        // Keeps the next sample from listing it again.
        fired[fire.Alert] = std::max(fired[fire.Alert], fire.At);
    }
    // trackFires searches by time, so the order must hold whatever the file's was.
    std::ranges::stable_sort(events.Fires, {}, &AlertFire::At);
}

}  // namespace tarnwel::ui::history
