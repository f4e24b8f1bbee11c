/*
 * Turns the held minutes, runs and fires into a Saved value and merges such a value back in. The
 * Describe overloads tie the saved fields to their JSON keys. Save and Restore take the lock;
 * restoreRuns and restoreFires change events and fired without locking, so they must be called
 * with it held, as Restore does. An entry that fails a check on the way back is dropped, and the
 * others still count.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "internal/ui/history/history.h"

// Saves and restores the history.
namespace tarnwel::ui::history {
namespace {

// NaN fails the first comparison and infinity the second, so neither reaches the casts in
// figuresOf. The limit itself is excluded.
bool isWhole(double value, double limit) {
    return value >= 0 && value < limit && value == std::floor(value);
}

// An entry is eight numbers in the order in which Save writes them. The minute's number is checked
// here but not returned: Restore reads it from entry[0].
std::optional<Figures> figuresOf(const std::vector<double>& saved) {
    std::array<double, 8> all{};
    if (saved.size() != all.size()) return {};
    std::ranges::copy(saved, all.begin());
    const auto [number, timers, alerts, lines, problems, memory, cpu, wall] = all;
    for (const double count : {timers, alerts, lines, problems}) {
        if (!isWhole(count, 0x1p31)) return {};
    }
    // Below 2^53 a double holds whole numbers exactly, so the casts lose nothing.
    if (!isWhole(number, 0x1p53) || !isWhole(memory, 0x1p53)) return {};
    // Negated as a whole so that NaN, which fails any comparison, is refused too.
    if (!(cpu >= 0 && wall >= 0 && std::isfinite(cpu) && std::isfinite(wall))) return {};
    return Figures{.Timers = static_cast<int64_t>(timers),
                   .Alerts = static_cast<int64_t>(alerts),
                   .Lines = static_cast<int64_t>(lines),
                   .Problems = static_cast<int64_t>(problems),
                   .Memory = static_cast<uint64_t>(memory),
                   .CPU = cpu,
                   .Wall = wall};
}

// End and Ended must agree: without an end the run is Running and may not have a name in Ended,
// and with one it needs the name of a state from the list below.
std::optional<RunState> stateOf(const Saved::Run& run) {
    if (run.End.value_or(WallTime{}) == WallTime{}) {
        return run.Ended.empty() ? std::optional(RunState::Running) : std::nullopt;
    }
    for (const auto state : {RunState::Finished, RunState::Stopped, RunState::Restarted}) {
        if (run.Ended == NameOf(state)) return state;
    }
    return {};
}

// Whether a time is set, and near enough that the time between two of them can't overflow.
bool isDate(WallTime time) { return time > WallTime{} && time < FromUnix(int64_t{1} << 33); }

}  // namespace

void Describe(json::Fields& fields, Saved& saved) {
    fields("since", saved.Since);
    fields("minutes", saved.Minutes, json::OmitEmpty);
    fields("runs", saved.Runs, json::OmitEmpty);
    fields("fires", saved.Fires, json::OmitEmpty);
}

void Describe(json::Fields& fields, Saved::Run& run) {
    fields("timer", run.Timer);
    fields("start", run.Start);
    fields("end", run.End, json::OmitEmpty);
    fields("deadline", run.Deadline);
    fields("ended", run.Ended, json::OmitEmpty);
}

void Describe(json::Fields& fields, AlertFire& fire) {
    fields("alert", fire.Alert);
    fields("at", fire.At);
}

Saved History::Save(WallTime now) const {
    const auto real = [](auto whole) { return static_cast<double>(whole); };
    const MutexLock lock(mutex);
    Saved saved{.Since = events.Since, .Fires = events.Fires};
    for (int64_t number = numberOf(now - Window) + 1; number <= numberOf(now); number++) {
        const auto& [held, figures] = minutes[slotOf(number)];
        // Slots are reused, so one may still hold another minute than the one asked for.
        if (held != number) continue;
        saved.Minutes.push_back({real(number), real(figures.Timers), real(figures.Alerts),
                                 real(figures.Lines), real(figures.Problems), real(figures.Memory),
                                 figures.CPU, figures.Wall});
    }
    for (const auto& run : events.Runs) {
        saved.Runs.push_back({.Timer = run.Timer, .Start = run.Start, .Deadline = run.Deadline});
        // An open run is saved without End and Ended, which stateOf reads back as Running.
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
        // The same range as in Save: the minute at the window's far edge is out, the current one
        // is in.
        if (number <= numberOf(now - Window) || number > numberOf(now)) continue;
        // A slot that already has this minute or a later one is kept, so of two entries for a
        // minute the first wins.
        if (auto& slot = minutes[slotOf(number)]; slot.Number < number) slot = {number, *figures};
    }
    if (isDate(saved.Since) && saved.Since <= now) events.Since = saved.Since;
    restoreRuns(saved, now);
    restoreFires(saved, now);
}

void History::restoreRuns(const Saved& saved, WallTime now) {
    auto& runs = events.Runs;
    std::map<int, size_t> open;  // by timer
    for (const auto& run : saved.Runs) {
        if (runs.size() >= MaxRuns) break;
        const auto state = stateOf(run);
        if (!state || !isDate(run.Start) || run.Start > now || !isDate(run.Deadline)) continue;
        // Here stateOf has made sure that End is set. Open runs have no such age limit.
        if (state != RunState::Running) {
            if (run.End > now || run.End < now - Window) continue;
        } else if (const auto [earlier, first] = open.emplace(run.Timer, runs.size()); !first) {
            // A timer keeps one open run from the saved list. If timer 7 has open runs from 10:00
            // and 10:05, the first gets the end 10:05 and the state Restarted, and the map moves
            // on to the index that the second is about to get.
            runs[earlier->second].End = run.Start;
            runs[earlier->second].State = RunState::Restarted;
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
    // Restored fires are appended after those already listed, so the order by time has to be made
    // anew.
    std::ranges::stable_sort(events.Fires, {}, &AlertFire::At);
}

}  // namespace tarnwel::ui::history
