/*
 * Runs a poller in a worker on a fake clock, and reads from its reports when each poll took place.
 */
#include "internal/driver/kit/poll.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/worker.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(Poller, AWakeUpKeepsTheRhythmAndTheEndIsNoFailure) {
    kit::FakeClock clock;
    kit::Log reports;
    Poller poller(clock, 30s, 2s);
    const auto began = clock.Now().Mono;
    Signal stalled;
    Worker loop(Context::Root(clock), "poll", [&](const Context& life) {
        poller.Run(
            life, [&](const Result<void>& outcome) { reports.Print()(kit::Show(outcome)); },
            [&](const Context& context) -> Result<void> {
                const auto at = (clock.Now().Mono - began) / 1s;
                // Each poll before 60 fails with its own time, which puts that time in the log.
                // The one at 60 hangs until the context ends.
                if (at < 60) return Errorf("at {}", at);
                stalled.Set();
                return Sleep(context, 1h);
            });
    });

    clock.AwaitTimer(30s);
    poller.Wake();
    // The wake-up at 0 leads to a poll at 2, after the settling pause. The next comes 28 seconds
    // later, at 30 and not at 32.
    for (const auto wait : {2s, 28s, 30s}) {
        clock.AwaitTimer(wait);
        clock.Advance(wait);
    }
    ASSERT_TRUE(stalled.Wait(Context::Root(clock)));
    // Interrupts the hanging poll, which must leave no fourth report.
    loop.Stop();
    EXPECT_EQ(reports.Text(), "at 0\nat 2\nat 30\n");
}

}  // namespace
}  // namespace tarnwel::driver
