#include "internal/driver/kit/wish.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/text.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(HeldWish, SendsOnlyTheLastWaitingWishEvenAtTheStop) {
    kit::FakeClock clock;
    kit::Log sent;
    Hold lamp(clock, hap::Brightness());
    {
        Scope life(Context::Root(clock));
        HeldWish wishes(
            lamp, life, "wish", 30s,
            [&](const Context& context, const hap::Value& level) -> Result<void> {
                sent.Print()(Format("{}{}", level.WholeOr(), context.Ended() ? " too late" : ""));
                if (level == hap::Value(1)) TRY(Signal().Wait(context));  // it never answers
                return {};
            },
            [](const hap::Value&, const Error&) {});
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
    HeldWish wishes(
        lamp, Context::Root(clock), "wish", 30s,
        [&](const Context& context, const hap::Value& level) -> Result<void> {
            sent.Print()(std::to_string(level.WholeOr()));
            TRY(answer.Wait(context));
            return Error("refused");
        },
        [&](const hap::Value& level, const Error& why) {
            sent.Print()(Format("{} {}", level.WholeOr(), why));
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
    EXPECT_EQ(sent.Text(), "10\n10 refused\n20\n20 refused\n");
}

TEST(HeldWish, WhatWasNotSentIsTriedAgainUntilTheNextWishOrTheTimeout) {
    kit::FakeClock clock;
    kit::Log sent;
    std::atomic<bool> connected = false;
    Hold lamp(clock, hap::Brightness());
    lamp.Report(100);
    HeldWish wishes(
        lamp, Context::Root(clock), "wish", 5s,
        [&](const Context&, const hap::Value& level) -> Result<void> {
            const bool arrives = connected;
            sent.Print()(std::to_string(level.WholeOr()));
            if (arrives) return {};
            return Error("no route", http::ErrNotSent);
        },
        [&](const hap::Value&, const Error& why) { sent.Print()(why.Text()); });
    const auto pass = [&](Duration time) {
        clock.AwaitTimer(time);
        clock.Advance(time);
    };
    wishes.Set(10);
    pass(2s);
    ASSERT_TRUE(sent.Await("10", 2));
    wishes.Set(20);
    ASSERT_TRUE(sent.Await("20"));
    connected = true;
    pass(2s);
    ASSERT_TRUE(sent.Await("20", 2));

    connected = false;
    wishes.Set(30);
    pass(2s);
    ASSERT_TRUE(sent.Await("30", 2));
    pass(2s);
    ASSERT_TRUE(sent.Await("30", 3));
    pass(1s);
    ASSERT_TRUE(sent.Await("no route"));
    EXPECT_EQ(sent.Text(), "10\n10\n20\n20\n30\n30\n30\nno route\n");
}

}  // namespace
}  // namespace tarnwel::driver
