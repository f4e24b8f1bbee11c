/*
 * Checks which setting wins, that calls never overlap, and what the destructor does to a call in
 * progress. Settle makes the counts exact: it starts a call that is due and waits for its end.
 */
#include "base/late_work.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/wait.h"
#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

struct LateWorkTest : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
    std::atomic<int> Calls = 0;
    Signal Began;
};

TEST_F(LateWorkTest, TheLatestSettingCounts) {
    LateWork work(Root, "late", [&](const Context&) { Calls++; });
    const auto callsAfter = [&](Duration time) {
        Clock.Advance(time);
        work.Settle();
        return Calls.exchange(0);
    };
    work.Set(1s);
    work.Set(5s);
    // Changes nothing, as the 5s that replaced the 1s are earlier.
    work.SetAtLatest(1h);
    EXPECT_EQ(callsAfter(4s), 0);
    EXPECT_EQ(callsAfter(1s), 1);
    work.SetAtLatest(1h);
    // Earlier than the hour set before, so this one counts.
    work.SetAtLatest(1s);
    EXPECT_EQ(callsAfter(1s), 1);
    work.Set(1s);
    work.Cancel();
    EXPECT_EQ(callsAfter(1h), 0);
}

TEST_F(LateWorkTest, ACallThatBlocksHoldsUpOnlyTheNextCall) {
    Signal goOn;
    LateWork work(Root, "late", [&](const Context& context) {
        if (++Calls > 1) return;
        Began.Set();
        EXPECT_TRUE(goOn.Wait(context));
        EXPECT_EQ(Calls, 1);
    });
    work.Set(1s);
    Clock.Advance(1s);
    ASSERT_TRUE(Began.Wait(Root));
    // All three fall due while the first call blocks. There is only one `due`, so they become a
    // single further call, and the total is 2.
    for (int i = 0; i < 3; i++) {
        work.Set(1s);
        Clock.Advance(1s);
    }
    goOn.Set();
    work.Settle();
    EXPECT_EQ(Calls, 2);
}

TEST_F(LateWorkTest, ItsEndStopsTheCallInProgressAndWaitsForIt) {
    {
        LateWork work(Root, "late", [&](const Context& context) {
            Began.Set();
            // Fails because the destructor of `work` ends the context; the clock never moves here.
            EXPECT_FALSE(Sleep(context, 1h));
            // Still allowed, as the destructor is waiting for this call, but it leads to no second
            // one because the context has ended.
            work.Set(0s);
            Calls++;
        });
        work.Set(0s);
        ASSERT_TRUE(Began.Wait(Root));
    }
    EXPECT_EQ(Calls, 1);
}

}  // namespace
}  // namespace tarnwel
