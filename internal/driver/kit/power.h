#pragma once

#include <functional>
#include <optional>

#include "base/turns.h"
#include "homekit/hap/accessory.h"
#include "internal/driver/kit/poll.h"

namespace tarnwel::driver::tv {

// Whether a TV is on, as Home shows and writes it.
//
// A TV is silent while it is off, but also while it starts, and now and then for a moment. For some
// seconds after "off" it still answers that it is on. A TV that is turning off ignores a wake-up,
// and one that is starting ignores "off". So Home's last wish stands until the TV has taken it or
// 30 s are over, and only until then is it sent again: somebody may have used the TV's own remote.
// Until the state is known, reads fail while writes are accepted.
//
// Any thread may call it.
class Power {
public:
    // Called one at a time, in the order of Home's writes.
    struct Actions {
        std::function<Result<void>()> Wake;
        std::function<Result<bool>()> TurnOff;  // false if the TV is off or doesn't answer
        // For TVs that ignore wake-ups in standby, though they answer: presses the power key, which
        // toggles. Called at most once for each "on". May be none.
        std::function<Result<void>()> PressPower;
    };

    // Writes end with `life`. `poller` is the TV's, and must outlive this. `active` is a new
    // characteristic of the type Active.
    Power(Context life, Poller& poller, hap::CharacteristicPtr active, Actions actions);

    // The result of a poll. A failure counts as silence.
    void Answer(const Result<bool>& on);

    const hap::CharacteristicPtr Char;

private:
    Result<void> write(bool on);
    Result<void> carryOut(bool on);
    std::optional<bool> judge(const Result<bool>& answer) REQUIRES(mutex);
    void repeat(bool on, bool isInStandby);
    MonoTime now() const { return life.Time().Now().Mono; }

    const Context life;
    Poller& poller;
    const Actions actions;

    Turns turns;
    Mutex mutex;
    std::optional<bool> wish GUARDED_BY(mutex);  // Home's wish, until the TV has taken it
    MonoTime wishUntil GUARDED_BY(mutex);
    MonoTime pressFrom GUARDED_BY(mutex);     // before, a wake-up may still work
    MonoTime startsUntil GUARDED_BY(mutex);   // before, a silent TV may not stay off
    MonoTime goesOffUntil GUARDED_BY(mutex);  // before, "on" means nothing
    std::optional<MonoTime> silentSince GUARDED_BY(mutex);
};

}  // namespace tarnwel::driver::tv
