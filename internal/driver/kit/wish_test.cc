#include "internal/driver/kit/wish.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/wait.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(LatestWish, SendsOnlyTheLastOfThoseThatWaitedAndDoesSoAtTheStopToo) {
    kit::FakeClock clock;
    kit::Log sent;
    {
        LatestWish<int> wishes(clock, "wish", 30s, [&](const Context& context, int wish) {
            sent.Print()(Format("{}{}", wish, context.Ended() ? " too late" : ""));
            if (wish == 1) (void)Signal().Wait(context);  // a device that never answers
        });
        wishes.Set(1);
        ASSERT_TRUE(sent.Await("1"));
        wishes.Set(2);
        wishes.Set(3);
        clock.Advance(30s);
    }
    EXPECT_EQ(sent.Text(), "1\n3\n");
}

}  // namespace
}  // namespace tarnwel::driver
