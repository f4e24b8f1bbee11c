#include <gtest/gtest.h>

#include "base/wait.h"
#include "base/worker.h"
#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Ticker, KeepsItsRhythmThroughWakeUpsAndMissedTicks) {
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    const auto began = clock.Now().Mono;
    Ticker ticker(clock, 10s);
    ticker.Wake();
    ticker.Wake();
    EXPECT_EQ(ticker.Wait(root).value(), Ticker::Reason::Woken);
    clock.Advance(37s);
    EXPECT_EQ(ticker.Wait(root).value(), Ticker::Reason::Tick);

    Queue<Duration> ticks(10);
    const Worker loop(root, "loop", [&](const Context& life) {
        while (ticker.Wait(life)) ticks.Offer(clock.Now().Mono - began);
    });
    clock.AwaitTimer(3s);
    clock.Advance(3s);
    EXPECT_EQ(ticks.Pop(root).value(), 40s);
    clock.AwaitTimer(10s);
    EXPECT_EQ(ticks.Size(), 0U);
}

}  // namespace
}  // namespace tarnwel
