#pragma once

#include "base/clock.h"
#include "base/mutex.h"

namespace tarnwel::kit {

// A clock that stands until a test moves it. It starts on 2026-10-17 at 19:41:48 UTC.
class FakeClock final : public Clock {
public:
    Moment Now() const override;

    // Moves both clocks and runs what falls due on the way, on this thread, in order, each timer at
    // its own time. Advance(0s) runs what is due now.
    void Advance(Duration time);
    // The same in one leap, as for a machine that has slept: all that was due meanwhile runs late, so
    // nobody begins to wait in between.
    void Leap(Duration time);
    // Waits, in real time, until some timer is due `within` this time: so a test knows that another
    // thread has begun to wait before it moves the clock.
    void AwaitTimer(Duration within);
    // Steps the wall clock alone, as when the time is set.
    void StepWall(Duration by);
    void SetWall(WallTime to);

private:
    void sooner() override;

    mutable Mutex mutex;
    Condition timerSet;
    Moment now GUARDED_BY(mutex) = {WallTime(std::chrono::seconds(1792266108)),
                                    MonoTime(std::chrono::hours(1))};
};

}  // namespace tarnwel::kit
