#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "internal/helper/kind.h"
#include "matter/cluster/switch.h"

namespace tarnwel::helper {

// New settings of a timer. Missing ones stay unchanged.
struct timerSettings {
    std::optional<int64_t> Seconds;
    std::optional<std::string> Label;
    std::optional<int64_t> Random;
    std::optional<bool> Repeat;
};
void Describe(json::Fields& fields, timerSettings& wanted);

// A rule switches a timer on. When the time is over, the switch turns off and a button is pressed.
// Switching it off earlier stops the timer.
//
// A run that began after the program's start ignores changes of the wall clock. An older run has
// only the date of its end; if the clock was set back, it ends after its full length at the latest.
class timers final : public kind {
public:
    explicit timers(core& shared);

    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    // Sets everything or nothing. A current run keeps its length.
    Result<void> Set(int timer, const timerSettings& wanted);
    Result<void> Cancel(int timer);

private:
    struct accessory {
        ownSwitch Start;  // on while the timer runs
        std::shared_ptr<cluster::Switch> Done;
    };

    int64_t remaining(int timer);

    void start(int timer);
    bool stop(int timer);  // false if it isn't running
    void showRunning(int timer, change& after);

    Duration drawWait(const Timer& timer);
    void run(int n, Timer& timer, const Moment& from, Duration wait) REQUIRES(shared.mutex);
    MonoTime endOf(int n, const Timer& timer, const Moment& now) REQUIRES(shared.mutex);
    void followClock(const Moment& now, change& after) REQUIRES(shared.mutex);
    void finish(int n, Timer& timer, const Moment& now, change& after) REQUIRES(shared.mutex);

    std::vector<accessory> accessories;
    std::map<int, MonoTime> ends GUARDED_BY(shared.mutex);    // of runs since the program's start
    std::map<int, MonoTime> latest GUARDED_BY(shared.mutex);  // latest ends of older runs
};

}  // namespace tarnwel::helper
