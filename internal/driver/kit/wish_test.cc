#include "internal/driver/kit/wish.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(LatestWish, SendsOnlyTheLastWaitingWishEvenAtTheStop) {
    kit::FakeClock clock;
    kit::Log sent;
    {
        Scope life(Context::Root(clock));
        LatestWish<int> wishes(life, "wish", 30s, [&](const Context& context, int wish) {
            sent.Print()(Format("{}{}", wish, context.Ended() ? " too late" : ""));
            if (wish == 1) (void)Signal().Wait(context);  // a device that never answers
        });
        wishes.Set(1);
        ASSERT_TRUE(sent.Await("1"));
        wishes.Set(2);
        wishes.Set(3);
        life.Cancel();
        clock.Advance(2s);
    }
    EXPECT_EQ(sent.Text(), "1\n3\n");
}

TEST(HeldWish, AFailureShowsTheReportedValueUnlessALaterWriteWaits) {
    kit::FakeClock clock;
    kit::Log sent;
    Signal answer;
    Hold lamp(clock, hap::Brightness());
    lamp.Report(100);
    HeldWish wishes(lamp, Context::Root(clock), "wish", 30s,
                    [&](const Context& context, const hap::Value& level) -> Result<void> {
                        sent.Print()(std::to_string(level.WholeOr()));
                        TRY(answer.Wait(context));
                        return Error("refused");
                    });
    lamp.Char->OnWrite = [&](const hap::Value& level) {
        wishes.Set(level);
        return Result<void>();
    };
    const hap::Accessory accessory;
    const auto write = [&](int level) {
        EXPECT_TRUE(hap::WriteAsController(accessory, *lamp.Char, level));
    };
    write(10);
    ASSERT_TRUE(sent.Await("10"));
    write(20);
    answer.Set();
    ASSERT_TRUE(sent.Await("20"));
    EXPECT_EQ(lamp.Char->Value(), hap::Value(20));
    answer.Set();
    EXPECT_TRUE(kit::Eventually([&] { return lamp.Char->Value() == hap::Value(100); }));
}

}  // namespace
}  // namespace tarnwel::driver
