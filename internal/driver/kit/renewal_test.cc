/*
 * Checks how callers share a token renewal, and how long a Grace lasts. The first test needs real
 * threads, held in step by signals, since one caller must be stuck in the renewal while others
 * arrive. The Grace is timed by a fake clock in steps of one second.
 */
#include "internal/driver/kit/renewal.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "base/wait.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver {
namespace {

TEST(Renewal, WaitersShareOneRenewalOrLeaveWithTheirOwnContext) {
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    Renewal renewal;
    std::atomic<int> renewals = 0;
    Signal looked, began, answer;
    const auto get = [&](const Context& context) {
        return renewal.Get<int>(
            context,
            [&]() -> std::optional<int> {
                const int token = renewals;
                looked.Set();
                return token > 0 ? std::optional(token) : std::nullopt;
            },
            [&]() -> Result<int> {
                began.Set();
                EXPECT_TRUE(answer.Wait(context));
                // A second renewal would return 2, and one of the threads would fail.
                return ++renewals;
            });
    };

    Thread first("first", [&] { EXPECT_EQ(get(root).value_or(0), 1); });
    ASSERT_TRUE(began.Wait(root));
    ASSERT_TRUE(looked.Wait(root));
    // The first renewal now hangs until `answer` is set, so this caller finds no token yet.
    Thread second("second", [&] { EXPECT_EQ(get(root).value_or(0), 1); });
    ASSERT_TRUE(looked.Wait(root));

    Scope impatient(root);
    impatient.Cancel(ErrTimeout);
    // Must return before `answer` is set: who has given up doesn't wait for the renewal.
    const auto left = get(impatient);
    answer.Set();
    EXPECT_TRUE(!left && Is(left.error(), ErrTimeout));
}

TEST(Renewal, AFailureLetsTheNextCallerTry) {
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    Renewal renewal;
    // Never finds a token, so the 7 below can come only from a second renewal.
    const auto none = [] { return std::optional<int>(); };
    EXPECT_FALSE(renewal.Get<int>(root, none, [] { return Error("refused"); }));
    EXPECT_EQ(renewal.Get<int>(root, none, [] { return 7; }).value_or(0), 7);
}

TEST(Grace, OutlastsItsCallerLongerThanTheStop) {
    constexpr int never = 99;
    // The earlier limit wins: for {1, 2} the caller's would be 1 + 3 = 4 and the stop's 2 + 1 = 3,
    // so 3. With -1 a context has ended before the Grace is made.
    constexpr struct {
        int callerLeaves, stop, want;  // in seconds; the Grace is made at 0
    } cases[] = {{1, never, 4}, {never, 1, 2},  {1, 1, 2},     {1, 2, 3},
                 {1, 4, 4},     {-1, never, 0}, {never, -1, 0}};
    for (const auto& c : cases) {
        kit::FakeClock clock;
        Scope caller(Context::Root(clock), std::chrono::seconds(c.callerLeaves));
        Scope life(Context::Root(clock), std::chrono::seconds(c.stop));
        const Grace grace(caller, life);
        int lasted = 0;
        for (; !grace.Ctx().Ended() && lasted < never; lasted++) {
            clock.Advance(std::chrono::seconds(1));
        }
        EXPECT_EQ(lasted, c.want) << c.callerLeaves << " " << c.stop;
    }
}

}  // namespace
}  // namespace tarnwel::driver
