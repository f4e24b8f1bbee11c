#pragma once

#include "base/clock.h"
#include "base/mutex.h"

namespace tarnwel::kit {

// A clock that only moves when a test moves it. It starts on 2026-10-17 at 19:41:48 UTC.
class FakeClock final : public Clock {
public:
    Moment Now() const override;

    // Moves both clocks. Runs the timers that fall due on this thread, in order, each at its own
    // time. Advance(0s) runs those that are due now.
    void Advance(Duration time);
    // The same in one leap, as after a machine has slept: all timers that fell due run late, so no
    // thread begins to wait in between.
    void Leap(Duration time);
    // Waits, in real time, until some timer is due `within` this time. So a test knows that another
    // thread has begun to wait before it moves the clock. After kit::Patience it ends the program,
    // and names the caller's line.
    void AwaitTimer(Duration within, const char* file = __builtin_FILE(),
                    int line = __builtin_LINE());
    // Only moves the wall clock, as when somebody sets the time.
    void StepWall(Duration by);
    void SetWall(WallTime to);

private:
    void sooner() override {}

    mutable Mutex mutex;
    Moment now GUARDED_BY(mutex) = {WallTime(std::chrono::seconds(1792266108)),
                                    MonoTime(std::chrono::hours(1))};
};

}  // namespace tarnwel::kit
