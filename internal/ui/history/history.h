#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "internal/helper/state.h"
#include "internal/ui/logs.h"
#include "platform/json/record.h"

// The data behind the dashboard's graphs. It and the home's history survive a restart.
namespace tarnwel::ui::history {

inline constexpr size_t MaxRuns = 1000;
inline constexpr size_t MaxFires = 1000;

// The figures of a minute, or of several together.
struct Figures {
    int64_t Timers = 0;    // the most that ran at once
    int64_t Alerts = 0;    // the most that showed at once
    int64_t Lines = 0;     // of the log
    int64_t Problems = 0;  // those of them that mention an error
    uint64_t Memory = 0;   // in octets, at the last sample; 0: not known
    double CPU = 0;        // seconds of processor time used
    double Wall = 0;       // in this many seconds
};

enum class RunState : uint8_t { Running, Finished, Stopped, Restarted };
std::string_view NameOf(RunState state);  // "finished"

struct TimerRun {
    int Timer = 0;
    std::string Label;  // empty after a restart of the program
    WallTime Start;
    WallTime End;  // WallTime{} while it runs
    WallTime Deadline;
    RunState State = RunState::Running;
    std::optional<MonoTime> Due;  // as in helper::Running

    bool IsOpen() const { return State == RunState::Running; }
};

struct AlertFire {
    int Alert = 0;
    std::string Message;  // empty after a restart of the program
    WallTime At;
};

// One sample of the running program.
struct Sample {
    WallTime At;
    const helper::Snapshot* Helper = nullptr;
    std::span<const Line> Lines;        // lines that were counted before are skipped
    uint64_t Memory = 0;                // in octets; 0: not known
    std::optional<Duration> Processor;  // used since the program's start
};

struct Events {
    WallTime Since;                // when the history began; WallTime{} while it is empty
    std::vector<TimerRun> Runs;    // in the order in which they were first seen
    std::vector<AlertFire> Fires;  // oldest first
};

// The history in the graphs file, without labels and messages.
struct Saved {
    struct Run {
        int Timer = 0;
        WallTime Start;
        std::optional<WallTime> End;
        WallTime Deadline;
        std::string Ended;  // how it ended; like End, missing while it runs
    };

    WallTime Since;
    // For each minute: its number since 1970, then its Figures in their order.
    std::vector<std::vector<double>> Minutes;
    std::vector<Run> Runs;
    std::vector<AlertFire> Fires;
};
void Describe(json::Fields& fields, Saved& saved);
void Describe(json::Fields& fields, Saved::Run& run);
void Describe(json::Fields& fields, AlertFire& fire);

// The figures of each minute, the timers' runs and the alerts' firings, within a window that ends
// now. Any thread may call it.
class History {
public:
    explicit History(Duration window);  // cut to whole minutes; at least an hour

    const Duration Window;

    void Record(const Sample& sample);
    uint64_t LastSeq() const;  // of the last log line that was counted

    // The figures of `count` steps of whole minutes; none for a step without any sample.
    std::vector<std::optional<Figures>> Buckets(WallTime from, Duration step, size_t count) const;
    history::Events Events() const;

    Saved Save(WallTime now) const;
    // The history must still be empty. Entries that are invalid or outside the window are skipped.
    void Restore(const Saved& saved, WallTime now);

private:
    struct minute {
        std::optional<int64_t> Number;  // since 1970; none if the slot is unused
        history::Figures Figures;
    };
    struct processorReading {
        WallTime At;
        Duration Used;
    };

    static int64_t numberOf(WallTime time);
    size_t slotOf(int64_t number) const REQUIRES(mutex);
    Figures& figuresAt(WallTime time) REQUIRES(mutex);
    void countProcessor(WallTime now, Duration used) REQUIRES(mutex);
    void countLines(WallTime now, std::span<const Line> lines) REQUIRES(mutex);
    void trackRuns(WallTime now, const helper::Snapshot& helper) REQUIRES(mutex);
    void pruneRuns(WallTime now) REQUIRES(mutex);
    void trackFires(WallTime now, const helper::Snapshot& helper) REQUIRES(mutex);
    void restoreRuns(const Saved& saved, WallTime now) REQUIRES(mutex);
    void restoreFires(const Saved& saved, WallTime now) REQUIRES(mutex);

    mutable Mutex mutex;
    std::vector<minute> minutes GUARDED_BY(mutex);  // a ring, by the minutes' numbers
    history::Events events GUARDED_BY(mutex);
    std::map<int, WallTime> fired GUARDED_BY(mutex);  // each alert's last firing that was seen
    uint64_t seq GUARDED_BY(mutex) = 0;
    std::optional<processorReading> lastReading GUARDED_BY(mutex);
};

}  // namespace tarnwel::ui::history
