#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "internal/helper/kind.h"
#include "internal/helper/own_switch.h"
#include "matter/cluster/switch.h"

namespace tarnwel::helper {

// New settings of a timer. What is left out stays as it is.
struct timerSettings {
    std::optional<int64_t> Seconds;
    std::optional<std::string> Label;
    std::optional<int64_t> Random;
    std::optional<bool> Repeat;
};
void Describe(json::Fields& fields, timerSettings& wanted);

// A rule switches a timer on; when its time is up the switch goes off and its button is pressed.
// Switching it off before stops it.
//
// A run that began since the program's start ends after its time, whatever happens to the wall
// clock. One from before has only the date of its end; where the clock has fallen behind, it ends
// after its whole length at the latest.
class timers final : public kind {
public:
    explicit timers(core& shared);

    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    // All or nothing. A run under way goes on as it began.
    Result<void> Set(int timer, const timerSettings& wanted);
    Result<void> Cancel(int timer);

private:
    struct accessory {
        ownSwitch Start;  // on while the timer runs
        std::shared_ptr<cluster::Switch> Done;
    };

    Timer read(int timer);
    int64_t remaining(int timer);

    void start(int timer);
    bool stop(int timer);  // false when it doesn't run
    void showRunning(int timer, change& after);

    Duration drawWait(const Timer& timer);
    void run(int n, Timer& timer, const Moment& from, Duration wait) REQUIRES(shared.mutex);
    MonoTime endOf(int n, const Timer& timer, const Moment& now) REQUIRES(shared.mutex);
    void followClock(const Moment& now, change& after) REQUIRES(shared.mutex);
    void finish(int n, Timer& timer, const Moment& now, change& after) REQUIRES(shared.mutex);

    std::vector<accessory> accessories;
    std::map<int, MonoTime> ends GUARDED_BY(shared.mutex);    // of the runs that began here
    std::map<int, MonoTime> latest GUARDED_BY(shared.mutex);  // ends of those from before
};

}  // namespace tarnwel::helper
