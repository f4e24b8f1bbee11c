/*
 * Tests the helper as a whole: which configurations it takes, how it lays out its endpoints, and
 * how Run keeps time, goes idle and ends. The homes run on a fake clock. Where Run has its own
 * thread, the test calls AwaitTimer before it moves the clock on, since otherwise the time could
 * pass before Run has begun to sleep.
 */
#include "internal/helper/helper.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/thread.h"
#include "base/wait.h"
#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

TEST(Helper, RefusesWhatItCannotOffer) {
    // The limits themselves, 49 accessories and 16 bytes, are accepted, and one more is refused. A
    // negative count gets the same message as one that is too high.
    const struct {
        Counts counts;
        std::string uniqueID;
        const char* want;
    } cases[] = {
        {{.Timers = 49, .Alerts = 49, .Dates = 49}, std::string(16, 'x'), "ok"},
        {{.Timers = 50}, "", "helper: at most 49 of each accessory"},
        {{.Dates = -1}, "", "helper: at most 49 of each accessory"},
        {{.Modes = 10}, "", "helper: -modes is 0 to 9"},
        {{}, std::string(17, 'x'), "helper: UniqueID is up to 16 bytes"},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        Config config;
        config.Counts = c.counts;
        config.UniqueID = c.uniqueID;
        const auto made = Helper::New(std::move(config), {}, clock);
        EXPECT_EQ(made ? "ok" : made.error().Text(), c.want);
    }
}

TEST(Helper, LaysOutItsEndpoints) {
    EXPECT_EQ(Trial({}).Endpoints(), "1 < 0: 0xe\n");
    // A line reads: endpoint, its parent, its device types. Timers take two endpoints each, a plug
    // and below it a button, so the second timer starts at 104. A date range needs just one.
    Trial home({.Timers = 2, .Alerts = 1, .Dates = 1});
    EXPECT_EQ(home.Endpoints(),
              "1 < 0: 0xe\n"
              "102 < 1: 0x10a 0x13\n103 < 102: 0xf\n104 < 1: 0x10a 0x13\n105 < 104: 0xf\n"
              "202 < 1: 0x10a 0x13\n203 < 202: 0x15\n"
              "301 < 1: 0x15 0x13\n");
    ASSERT_EQ(home.Grouped.size(), 3U);
    constexpr uint32_t identify = 0x0003;
    // Asks the second timer's plug to identify itself for 5 seconds. Of the first two functions in
    // Grouped, the second alone then says true.
    EXPECT_EQ(home.Write(104, 0, matter::Uint(5), identify), "ok");
    EXPECT_EQ(kit::Show(home.Grouped[0]()) + kit::Show(home.Grouped[1]()), "falsetrue");
    constexpr uint32_t bridgedInformation = 0x0039;
    EXPECT_EQ(home.Read(104, 0x05, bridgedInformation), "\"Tarnwel Timer 2\"");
    EXPECT_EQ(home.Read(301, 0x12, bridgedInformation), "\"A1B2-Dates-1\"");
}

// A slow tick neither delays the next ones nor makes them pile up.
TEST(Helper, ASlowTickDoesNotMoveTheNextOnes) {
    Trial home({.Timers = 1}, {.Timers = {{1, {.Seconds = 1, .Repeat = true}}}});
    const auto root = Context::Root(home.Clock);
    // The fake clock stands still until the test moves it, so this is also the time of Run's first
    // tick.
    const auto first = home.Clock.Now().Mono;
    Queue<int64_t> pressed(10);  // the time of each press, in milliseconds
    Signal goOn;
    Scope running(root);
    home.OnChange = [&](const dm::Change& change) {
        if (change.Event == nullptr || change.Event->ID != 3) return;
        // Records the time and then blocks, which holds up the tick that caused the event.
        pressed.Offer((home.Clock.Now().Mono - first) / 1ms);
        (void)goOn.Wait(running);
    };
    home.Switch(102, true);
    const Thread ticking("tick", [&] { home.Own->Run(running); });
    home.Clock.AwaitTimer(1s);
    home.Clock.Advance(1s);
    EXPECT_EQ(kit::Show(pressed.Pop(root)), "1000");
    // The clock goes to 3300 ms while the tick of 1000 ms still hangs. The ticks of 2 and 3
    // seconds are skipped, and Run sleeps for the 700 ms that are left until 4000.
    home.Clock.Advance(2300ms);
    goOn.Set();
    home.Clock.AwaitTimer(700ms);
    home.Clock.Advance(700ms);
    EXPECT_EQ(kit::Show(pressed.Pop(root)), "4000");
    running.Cancel();
}

TEST(Helper, TicksOnceASecond) {
    Trial home({.Timers = 1}, {.Timers = {{1, {.Seconds = 2}}}});
    Signal pressed;
    home.OnChange = [&](const dm::Change& change) {
        if (change.Event != nullptr && change.Event->ID == 3) pressed.Set();
    };
    const auto root = Context::Root(home.Clock);
    Scope running(root);
    const Thread ticking("tick", [&] { home.Own->Run(running); });
    // The timer takes 2 seconds, so after the first tick it is still on, and the press comes with
    // the second. Then Run goes idle, and the next switch has to wake it.
    for (int run = 0; run < 20; run++) {  // idle in between
        home.Switch(102, true);
        home.Clock.AwaitTimer(1s);
        home.Clock.Advance(1s);
        home.Clock.AwaitTimer(1s);
        EXPECT_TRUE(home.IsOn(102));
        home.Clock.Advance(1s);
        EXPECT_TRUE(pressed.Wait(root));
        std::this_thread::yield();
    }
    running.Cancel();
}

TEST(Helper, IsIdleWhenAllIsOver) {
    // The date range has no days, so it needs no ticks from the start. Of the others, the last is
    // over after exactly 10 minutes.
    Trial home({.Timers = 1, .Alerts = 1, .Dates = 1, .Counters = 1, .Started = 1},
               {.Timers = {{1, {.Seconds = 5}}}, .Counters = {{1, {.Target = 1}}}});
    for (const uint16_t plug : {102, 202, 604}) home.Switch(plug, true);
    home.Advance(10min - 1s);
    EXPECT_FALSE(home.Own->Idle());
    home.Advance(1s);
    EXPECT_TRUE(home.Own->Idle());
}

// The program ends during countdowns, which run on the clock's thread.
TEST(Helper, IsNotCalledByClustersOnceItGoes) {
    Trial home({.Timers = 1, .Numbers = 1, .Modes = 1}, {.Timers = {{1, {.Seconds = 60}}}});
    constexpr uint32_t onWithTimedOff = 0x42;
    for (const uint16_t endpoint : {102, 401, 510}) {
        // The fields are those of the On/Off cluster's OnWithTimedOff: the control, the time on in
        // tenths of a second, here 1 s, and the wait after it.
        home.Invoke(endpoint, onOffCluster, onWithTimedOff, [](tlv::Writer& to) {
            to.Uint(0, 0);
            to.Uint(1, 10);
            to.Uint(2, 0);
        });
    }
    // Drops what the commands have caused, so that the last check sees just what comes after the
    // end.
    home.Happened();
    home.Own.reset();
    // The countdown ends in this time. The cluster still switches itself off, but nothing is
    // saved, as the helper is gone.
    home.Clock.Advance(2s);
    EXPECT_FALSE(home.IsOn(102));
    EXPECT_EQ(home.Happened(), "");
}

}  // namespace
}  // namespace tarnwel::helper
