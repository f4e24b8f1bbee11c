#include "internal/driver/kit/television.h"

#include <gtest/gtest.h>

#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver::tv {
namespace {

using namespace std::chrono_literals;

TEST(Power, StandsWhileTheTVStartsAndIsCaughtUpWithAfterwards) {
    kit::FakeClock clock;
    Poller poller(clock, 30s);
    std::string told;
    bool isOn = false;
    Power power(Context::Root(clock), poller, Active(),
                {.Wake = [&]() -> Result<void> {
                     told += "wake ";
                     return {};
                 },
                 .TurnOff = [&]() -> Result<bool> {
                     if (isOn) told += "off ";
                     return isOn;
                 }});
    const auto write = [&](int on) { EXPECT_TRUE(power.Char()->OnWrite(on)); };
    const auto poll = [&] {
        clock.Advance(8s);
        power.Ask();
        power.Answer(isOn);
        return power.Char()->Value();
    };
    EXPECT_EQ(poll(), hap::Value(0));

    const auto shown = power.Char();
    write(1);
    shown->SetValue(1);  // as the server does after a write
    EXPECT_EQ(poll(), hap::Value(1)) << "it still starts";
    isOn = true;
    EXPECT_EQ(poll(), hap::Value(1));

    isOn = false;
    EXPECT_EQ(poll(), hap::Value(0)) << "by its own remote";
    write(1);
    write(0);
    shown->SetValue(0);
    EXPECT_EQ(poll(), hap::Value(0));
    isOn = true;
    EXPECT_EQ(poll(), hap::Value(0));
    EXPECT_EQ(told, "wake wake off ");
}

}  // namespace
}  // namespace tarnwel::driver::tv
