/*
 * Checks the limiter with a fake clock, so that waits can be compared exactly. No test starts a
 * thread: an attempt that calls Check again from inside itself stands for attempts that run at the
 * same time. This works because the limiter holds no lock during an attempt.
 */
#include "internal/ui/limiter.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/clock.h"

namespace tarnwel::ui {
namespace {

using namespace std::chrono_literals;

constexpr const char* client = "192.168.1.50";

struct Guessing : testing::Test {
    kit::FakeClock Clock;
    ui::Limiter Limiter{Clock};

    // Refused attempts add no miss, so more than 5 at one moment have no further effect.
    void Miss(const std::string& address, int times = 1) {
        while (times-- > 0) Limiter.Check(address, [] { return false; });
    }
};

TEST_F(Guessing, TheSixthWaitsUntilTheFirstIsAQuarterOfAnHourOld) {
    for (int i = 0; i < 5; i++) {
        EXPECT_TRUE(Limiter.Check(client, [] { return true; }).Passed) << "and forgives nothing";
        Miss(client);
        Clock.Advance(1min);
    }
    // The limiter measures monotonic time, so a jump of the wall clock must not end the wait.
    Clock.StepWall(24h);
    const auto verdict = Limiter.Check(client, [] { return true; });
    EXPECT_FALSE(verdict.Passed);
    // The misses came at minutes 0 to 4 and it is now minute 5, so the first expires in 0 + 15 - 5
    // = 10.
    EXPECT_EQ(verdict.Wait, 10min);

    Clock.Advance(10min);
    EXPECT_FALSE(Limiter.Wait(client).Blocked());
    Miss(client);
    // The misses left are from minutes 1 to 4 and 15, so the next one expires at 16.
    EXPECT_EQ(Limiter.Wait(client).Wait, 1min);
}

TEST_F(Guessing, AttemptsThatStillRunCount) {
    int made = 0;
    Duration wait{};
    const std::function<bool()> nested = [&] {
        made++;
        if (const auto inner = Limiter.Check(client, nested); inner.Blocked()) wait = inner.Wait;
        return true;
    };
    Limiter.Check(client, nested);
    EXPECT_EQ(made, 5);
    // Five attempts run and none has failed, so there is no expiry to wait for.
    EXPECT_EQ(wait, 1s);

    Miss(client, 4);
    Limiter.Check(client, nested);
    EXPECT_EQ(made, 6);
    // 4 misses and the running attempt make 5. The misses are new, so the oldest still has its
    // full 15 minutes.
    EXPECT_EQ(wait, 15min);
    EXPECT_FALSE(Limiter.Wait(client).Blocked());
}

TEST_F(Guessing, OnlyAFewCostlyAttemptsRunAtOnceOverAllClients) {
    ui::Limiter limiter(Clock, 2);
    const auto ask = [&](const char* address, const std::function<bool()>& attempt) {
        return limiter.Check(address, attempt);
    };
    const auto pass = [] { return true; };
    Limiter::Verdict third;
    // With a maxRunning of 2 a client gets one place, so it takes two clients to fill both.
    ask("fe80::1", [&] {
        return ask("fe80::2",
                   [&] {
                       third = ask(client, pass);
                       return false;
                   })
            .Passed;
    });
    EXPECT_TRUE(third.Busy && third.Blocked() && !third.Passed);
    EXPECT_TRUE(ask(client, pass).Passed) << "at once, as the refusal was no miss";
}

const auto deviceOf = [](const std::string& address) {
    return address.starts_with("fe80::") ? "the bulb" : address;
};

TEST_F(Guessing, ADeviceWithManyAddressesIsOneClient) {
    ui::Limiter limiter(Clock, 5, deviceOf);
    for (int i = 1; i <= 5; i++) limiter.Check(Format("fe80::{}", i), [] { return false; });
    EXPECT_TRUE(limiter.Wait("fe80::6").Blocked());
    EXPECT_FALSE(limiter.Wait(client).Blocked());
}

TEST_F(Guessing, OneDeviceCannotTakeAllCostlyAttempts) {
    ui::Limiter limiter(Clock, 5, deviceOf);
    int guesses = 0;
    bool ownerPassed = false;
    const std::function<bool()> guess = [&] {
        const auto next = limiter.Check(Format("fe80::{}", ++guesses), guess);
        if (next.Busy) ownerPassed = limiter.Check(client, [] { return true; }).Passed;
        return false;
    };
    guess();
    // Three nested guesses run, as 5 - 5 / 2 = 3, and the fourth is refused as Busy. Two places
    // are left, so the owner's attempt passes.
    EXPECT_EQ(guesses, 4) << "the last wasn't made";
    EXPECT_TRUE(ownerPassed);
}

TEST_F(Guessing, APublicIPv6NetworkIsOneClient) {
    const struct {
        const char *one, *other;
        bool together;
    } cases[] = {
        {"2001:db8:1:2::1", "2001:db8:1:2:ffff::7", true},
        {"2001:db8:3:2::1", "2001:db8:3:3::1", false},
        {"fd00::1", "fd00::2", false},
        {"fe80::1", "fe80::2", false},
        {"::ffff:10.0.0.1", "10.0.0.1", true},
        {"203.0.113.1", "203.0.113.2", false},
    };
    // All cases share one limiter, so no address may belong to a client of an earlier case.
    for (const auto& c : cases) {
        Miss(c.one, 5);
        EXPECT_EQ(Limiter.Wait(c.other).Blocked(), c.together) << c.one;
    }
}

TEST_F(Guessing, ManyOtherClientsDoNotResetAClient) {
    Miss(client, 5);
    // Every miss is fresh, so the pruning that starts with the 1025th client finds nobody idle.
    for (int i = 0; i < 1100; i++) Miss(Format("fd00::{:x}", i));
    EXPECT_TRUE(Limiter.Wait(client).Blocked());
}

}  // namespace
}  // namespace tarnwel::ui
