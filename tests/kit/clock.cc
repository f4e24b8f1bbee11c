/*
 * Moves a fake time on and runs the timers that fall due. Advance goes from one due time to the
 * next, while Leap jumps to the end and then runs the whole backlog there. Both let go of the
 * mutex before runDue.
 */
#include "tests/kit/clock.h"

#include <cstdio>
#include <cstdlib>

#include "tests/kit/eventually.h"

namespace tarnwel::kit {

Moment FakeClock::Now() const {
    const MutexLock lock(mutex);
    return now;
}

void FakeClock::Advance(Duration time) {
    const MonoTime end = Now().Mono + time;
    MonoTime due;
    while (nextDue(due) && due <= end) {
        {
            const MutexLock lock(mutex);
            if (due > now.Mono) {
                now.Wall += due - now.Mono;
                now.Mono = due;
            }
            // An overdue timer doesn't turn the clock back. It runs at the present time.
            due = now.Mono;
        }
        runDue(due);
    }
    // The rest of the way after the last timer: with one due in 2 s, Advance(5s) moves 2 s, runs
    // it, and moves 3 s.
    const MutexLock lock(mutex);
    if (end <= now.Mono) return;  // another thread has moved it further
    now.Wall += end - now.Mono;
    now.Mono = end;
}

void FakeClock::Leap(Duration time) {
    {
        const MutexLock lock(mutex);
        now.Wall += time;
        now.Mono += time;
    }
    runDue(Now().Mono);
}

void FakeClock::AwaitTimer(Duration within, const char* file, int line) {
    const auto isDue = [&] {
        const MutexLock lock(mutex);
        MonoTime due;
        return nextDue(due) && due <= now.Mono + within;
    };
    if (Eventually(isDue)) return;
    std::fprintf(stderr, "%s:%d: Failure: no such timer was set\n", file, line);
    std::abort();
}

void FakeClock::StepWall(Duration by) {
    const MutexLock lock(mutex);
    now.Wall += by;
}

void FakeClock::SetWall(WallTime to) {
    const MutexLock lock(mutex);
    now.Wall = to;
}

}  // namespace tarnwel::kit
