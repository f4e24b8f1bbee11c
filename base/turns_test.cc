#include "base/turns.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Turns, OneAtATimeWhileWaitsTimeOut) {
    SystemClock clock;
    const auto context = Context::Root(clock);
    Turns turns;
    int taken = 0;  // guarded by the turn
    constexpr int each = 2000;
    std::vector<std::thread> callers;
    for (int i = 0; i < 3; i++) {
        callers.emplace_back([&] {
            for (int n = 0; n < each; n++) {
                (void)turns.Take(Scope(context, 10us));
                const auto mine = turns.Take(context);
                ASSERT_TRUE(mine);
                taken++;
            }
        });
    }
    for (auto& caller : callers) caller.join();
    EXPECT_EQ(taken, 3 * each);
}

TEST(Turns, AreNotWaitedForLongerThanTheContextLasts) {
    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    Turns turns;
    auto first = turns.Take(context);
    ASSERT_TRUE(first);
    EXPECT_FALSE(turns.TryTake());
    std::thread waiting([&] {
        const auto turn = turns.Take(Scope(context, 5s));
        EXPECT_TRUE(!turn && Is(turn.error(), ErrTimeout));
    });
    clock.AwaitTimer(5s);
    clock.Advance(5s);
    waiting.join();

    first->reset();
    EXPECT_FALSE(turns.Take(Scope(context, 0s))) << "although the turn is free";
    EXPECT_TRUE(turns.TryTake());
}

}  // namespace
}  // namespace tarnwel
