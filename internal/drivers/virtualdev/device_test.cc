/*
 * Drives a Device with a fake clock and a save function that can fail or block. bench makes the
 * device, logs the saves it accepts to Saves, and reads the results through the accessory. Timers
 * work on another thread, so after moving the clock the tests wait for a line in a log before they
 * check what the timer did.
 */
#include "internal/drivers/virtualdev/device.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/text.h"
#include "base/time_text.h"
#include "base/wait.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::virtualdev {
namespace {

using namespace std::chrono_literals;

// Characteristics are numbered in the order in which they were built: 17 the name, 18 the power,
// 19 the in-use value of an outlet.
constexpr uint64_t on = 18;

// An outlet at 19:41:48, on a disk that can fail or be slow.
struct bench {
    explicit bench(int64_t seconds, bool wasOn = false, std::optional<Duration> offIn = {}) {
        State saved{.On = wasOn};
        if (offIn) saved.OffAt = Clock.Now().Wall + *offIn;
        Outlet = Device::New(Life, {"a", "Fan", "outlet", seconds},
                             {[this](const State& state) { return save(state); }, saved}, IDs,
                             Log.Print())
                     .value();
    }

    Result<void> save(const State& state) {
        if (DiskFull) return Error("disk full");
        // Logged before the wait below, so a test can tell that a slow save has begun.
        Saves.Print()(state.On ? "on until " + TimeText(state.OffAt.value_or(WallTime{})) : "off");
        if (DiskSlow.exchange(false)) TRY(DiskDone.Wait(Life));
        return {};
    }

    std::string Write(bool value) const {
        return kit::WriteCharacteristic(*Outlet->Accessory(), on, value);
    }
    bool IsOn() const { return kit::ValuesText(*Outlet->Accessory()) == "18=true 19=true"; }
    bool IsOff() const { return kit::ValuesText(*Outlet->Accessory()) == "18=false 19=false"; }

    // Checks that the timer fires after exactly this time, and that the change is saved.
    void ExpectOffAfter(Duration time) {
        Clock.Advance(time - 1ms);
        Clock.AwaitTimer(1ms);
        EXPECT_TRUE(IsOn());
        Clock.Advance(1ms);
        EXPECT_TRUE(Saves.Await("off"));
        EXPECT_TRUE(IsOff());
    }

    kit::FakeClock Clock;
    Scope Life{Context::Root(Clock)};
    kit::MemoryIDs IDs;
    kit::Log Log;
    kit::Log Saves;
    std::atomic<bool> DiskFull = false;
    std::atomic<bool> DiskSlow = false;
    Signal DiskDone;
    std::unique_ptr<Device> Outlet;
};

TEST(Device, OnAgainRestartsTheDelay) {
    bench at(90);
    at.Clock.Advance(700ms);
    EXPECT_EQ(at.Write(true), "ok");
    at.Clock.Advance(30s);
    EXPECT_EQ(at.Write(true), "ok");
    // The timer runs on monotonic time, so a jump of the wall clock must not end the delay.
    at.Clock.StepWall(24h);
    at.ExpectOffAfter(90s);
    // 19:41:48.7 plus 90 s is 19:43:18.7, saved rounded down to whole seconds; the second write,
    // 30 s later, moves the end by 30 s.
    EXPECT_EQ(at.Saves.Text(),
              "on until 2026-10-17T19:43:18Z\non until 2026-10-17T19:43:48Z\noff\n");
}

TEST(Device, RestoresWhatIsLeftOfADelay) {
    // The wait is what is left, at least one minute but no more than the delay: 5 min left with a
    // delay of 120 s gives 2 min; an end 1 h ago gives 1 min, or 10 s if that is the delay.
    const struct {
        int64_t seconds;
        Duration offIn;
        Duration want;
    } cases[] = {{600, 5min, 5min}, {120, 5min, 2min}, {600, -1h, 1min}, {10, -1h, 10s}};
    for (const auto& c : cases) {
        bench at(c.seconds, true, c.offIn);
        at.ExpectOffAfter(c.want);
        EXPECT_EQ(at.Saves.Text(), "off\n");
    }
    EXPECT_TRUE(bench(600, true).IsOff()) << "it had no delay when it was turned on";
    EXPECT_TRUE(bench(0, true, -1h).IsOn()) << "it has no delay any more";
}

TEST(Device, ItsOwnStateCountsAndNotTheBridgesLastValue) {
    const bench at(600, true);
    at.Outlet->Accessory()
        ->Service(hap::service::Outlet)
        ->Char(hap::characteristic::On)
        ->Restore(true);
    EXPECT_TRUE(at.IsOff());
}

TEST(Device, WithAFullDiskOnlyADelayTurnsItOff) {
    bench at(10);
    EXPECT_EQ(at.Write(true), "ok");
    at.DiskFull = true;
    EXPECT_EQ(at.Write(false), "-70402");
    EXPECT_TRUE(at.IsOn());

    at.Clock.Advance(10s);
    ASSERT_TRUE(at.Log.Await("virtual: Fan: disk full; saved as soon as the disk works"));
    EXPECT_TRUE(at.IsOff());
    // The failed save sets a timer to try again; moving the clock before that would miss it.
    at.Clock.AwaitTimer(10s);
    at.DiskFull = false;
    at.Clock.Advance(10s);
    ASSERT_TRUE(at.Saves.Await("off"));
}

TEST(Device, ADelayThatEndsDuringAWriteDoesNotUndoIt) {
    bench at(10);
    EXPECT_EQ(at.Write(true), "ok");
    at.DiskSlow = true;
    Thread writer("writer", [&] { EXPECT_EQ(at.Write(true), "ok"); });
    ASSERT_TRUE(at.Saves.Await("on", 2));
    // The first delay ends while the second write holds the device's mutex. Once expire() gets it,
    // `offAt` is 10 s ahead, so it must leave the device on.
    at.Clock.Advance(10s);
    EXPECT_TRUE(at.IsOn()) << "and reads don't wait for the disk";
    std::this_thread::sleep_for(20ms);  // most likely the expiry waits for the lock by now
    at.DiskDone.Set();
    writer.Join();
    at.ExpectOffAfter(10s);
    EXPECT_EQ(at.Saves.Count("off"), 1);
}

TEST(Device, AfterTheStopItKeepsWhatWasSaved) {
    bench at(10);
    EXPECT_EQ(at.Write(true), "ok");
    at.Life.Cancel();
    EXPECT_EQ(at.Write(false), "-70402");
    at.Clock.Advance(1h);
    at.Outlet.reset();
    EXPECT_EQ(at.Saves.Count("off"), 0);
}

}  // namespace
}  // namespace tarnwel::virtualdev
