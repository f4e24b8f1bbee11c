#include "internal/driver/kit/sign_in_pause.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(SignInPause, GrowsToHoursAndEndsWithANewSignIn) {
    constexpr ErrorKind refused{"refused"};
    SignInPause pause({.First = 1min, .Max = 4h});
    const auto triesOfADay = [&] {
        int tries = 0;
        for (MonoTime now; now < MonoTime(24h); now += 20s) {
            const auto may = pause.MayTry(now);
            if (!may) {
                EXPECT_TRUE(Is(may.error(), refused));
                continue;
            }
            tries++;
            pause.Refused(refused, now);
        }
        return tries;
    };
    EXPECT_EQ(triesOfADay(), 13);  // after 1, 2, 4 ... 128 minutes, then every 4 hours
    EXPECT_FALSE(pause.MayTry(MonoTime(24h)));
    pause.End();
    EXPECT_TRUE(pause.MayTry(MonoTime(24h)));
    EXPECT_EQ(triesOfADay(), 13);
}

}  // namespace
}  // namespace tarnwel::driver
