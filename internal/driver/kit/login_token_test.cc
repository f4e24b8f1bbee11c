/*
 * Checks how long a Grace lasts, by stepping a fake clock until its context ends.
 */
#include "internal/driver/kit/login_token.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"

namespace tarnwel::driver {
namespace {

TEST(Grace, OutlastsItsCallerLongerThanTheStop) {
    constexpr int never = 99;
    constexpr struct {
        int callerLeaves, stop, want;  // in seconds; the Grace is made at 0
    } cases[] = {{1, never, 4}, {never, 1, 2},  {1, 1, 2},     {1, 2, 3},
                 {1, 4, 4},     {-1, never, 0}, {never, -1, 0}};
    // With {1, 2, 3} the caller's leaving allows until 4 and the stop until 3; the earlier limit
    // wins. A time of -1 means ended before the start, which leaves no grace at all.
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
