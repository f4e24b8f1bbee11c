/*
 * Tests a counter through its three endpoints: the plug that counts, the contact and the plug that
 * resets. Time is moved by hand, because both the expiry of presses and the plugs' switching off
 * depend on ticks. The expected events also show what is not reported, such as a count that stays
 * on the same side of its target.
 */
#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Uint;

constexpr uint16_t count = 608;  // counter 2's
constexpr uint16_t reached = 609;
constexpr uint16_t reset = 610;
enum Attribute : uint32_t { Target = 14, Window, Count = 19 };

TEST(Counters, ThreePressesInTenMinutesOpenTheContact) {
    Trial home({.Counters = 2});
    const auto press = [&] {
        home.Switch(count, true);
        home.Switch(count, true);  // it is still on, so this is no press
        EXPECT_TRUE(home.IsOn(count));
        home.Advance(1s);
        EXPECT_FALSE(home.IsOn(count));
    };
    press();
    press();
    EXPECT_EQ(home.Happened(), "counter 2: 1, counter 2: 2");
    EXPECT_TRUE(home.IsClosed(reached));
    press();
    EXPECT_EQ(home.Happened(), "counter 2: 3, 608:19");
    EXPECT_FALSE(home.IsClosed(reached));
    home.Clock.StepWall(24h);
    // Each press took 1 s, so the first is now 599 s old. One more second makes it 600 s and drops
    // it.
    home.Advance(596s);
    EXPECT_EQ(home.Read(count, Count), "3");
    EXPECT_FALSE(home.IsClosed(reached));
    home.Advance(1s);
    EXPECT_EQ(home.Read(count, Count), "2");
    EXPECT_TRUE(home.IsClosed(reached));
    EXPECT_EQ(home.Happened(), "608:19");
}

TEST(Counters, SettingsCountAtOnce) {
    Trial home({.Counters = 2});
    EXPECT_EQ(home.Write(count, Window, Uint(0)), "ok");
    home.Switch(count, true);
    // As long as the longest window allowed, 604800 s. With a window of 0 the press still counts.
    home.Clock.Advance(24h * 7);
    home.Advance(1s);
    EXPECT_EQ(home.Read(count, Count), "1");
    home.Happened();
    EXPECT_EQ(home.Write(count, Target, Uint(1)), "ok");
    EXPECT_EQ(home.Happened(), "saved, 608:19, 608:14, 608:15");
    EXPECT_FALSE(home.IsClosed(reached));
    EXPECT_EQ(home.Write(count, Target, Uint(2)), "ok");
    EXPECT_TRUE(home.IsClosed(reached));
    EXPECT_EQ(home.Write(count, Target, Uint(0)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(count, Target, Int(3)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(home.Write(count, Window, Uint(604801)), "im: CONSTRAINT_ERROR");
}

TEST(Counters, ALongerWindowBringsNoPressBack) {
    Trial home({.Counters = 2});
    home.Switch(count, true);
    // The press expires after exactly the default ten minutes, before the window grows to an hour.
    home.Advance(10min);
    EXPECT_EQ(home.Write(count, Window, Uint(3600)), "ok");
    EXPECT_EQ(home.Read(count, Count), "0");
}

TEST(Counters, ResetForgetsThePresses) {
    Trial home({.Counters = 2}, {.Counters = {{2, {.Target = 1}}}});
    home.Switch(count, true);
    EXPECT_FALSE(home.IsClosed(reached));
    home.Switch(reset, true);
    EXPECT_TRUE(home.IsClosed(reached));
    EXPECT_EQ(home.Read(count, Count), "0");
    EXPECT_EQ(home.Happened(), "counter 2: 1, 608:19, counter 2: reset, 608:19");
    home.Advance(1s);
    EXPECT_FALSE(home.IsOn(reset));
    home.Switch(reset, true);
    // The contact was already closed, so this reset is logged but reports no new count.
    EXPECT_EQ(home.Happened(), "counter 2: reset");
}

}  // namespace
}  // namespace tarnwel::helper
