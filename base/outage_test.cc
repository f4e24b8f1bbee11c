/*
 * Drives a worker through tries and pauses on a fake clock and compares when they began. The test
 * waits for the worker's timer before it moves the clock, which keeps the two threads in step.
 */
#include "base/outage.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "base/worker.h"
#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

// A try that takes a second, again and again.
TEST(Outage, ItsEndEndsAllPausesAndTheyBeginAnew) {
    kit::FakeClock clock;
    Outage outage;
    const auto note = [&](bool answers) { outage.Note(answers, clock.Now().Mono); };
    Queue<Duration> tries(8);
    const Worker connection(Context::Root(clock), "lamp", [&](const Context& context) {
        Backoff pauses({.First = 5s, .Max = 1h});
        MonoTime began;
        do {
            began = clock.Now().Mono;
            tries.Offer(began - MonoTime(1h));
            if (!Sleep(context, 1s)) return;
        } while (outage.Pause(context, pauses, began));
    });
    const auto next = [&](Duration pause) {
        clock.AwaitTimer(pause);
        clock.Advance(pause);
    };
    for (const auto pause : {5s, 10s, 20s}) {
        next(1s);
        next(pause);
    }
    // No failure was noted before this answer, so it ends nothing and the fourth pause still
    // doubles to 40 s.
    note(true);
    next(1s);
    clock.AwaitTimer(40s);
    note(false);
    EXPECT_TRUE(outage.Lasts());
    clock.Advance(4s);
    note(true);
    EXPECT_FALSE(outage.Lasts());

    // This try begins at 43 s and the outage ends at 43.5 s, while it runs. So the next one starts
    // at 44 s without a pause, and the one after that waits 5 s again, until 50 s.
    clock.AwaitTimer(1s);
    note(false);
    clock.Advance(500ms);
    note(true);  // while the next try runs
    next(500ms);
    next(1s);
    next(5s);
    const auto root = Context::Root(clock);
    for (const auto want : {0s, 6s, 17s, 38s, 43s, 44s, 50s}) {
        EXPECT_EQ(tries.Pop(root).value() / 1s, want / 1s);
    }
}

}  // namespace
}  // namespace tarnwel
