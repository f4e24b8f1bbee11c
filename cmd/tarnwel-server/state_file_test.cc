/*
 * Tests which files are accepted, how nextRun counts on, and how keptState copes with writes that
 * fail or take long. A folder in the place of "state.json" makes writes fail until it is removed.
 * The fake clock decides when a retry is due, and the log tells the test when work in the
 * background has got far enough.
 */
#include "cmd/tarnwel-server/state_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "cmd/tarnwel-server/options.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

struct StateFile : testing::Test {
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    // Made from Folder, as Root is from Clock, so the order of these members matters.
    std::string Path = Folder / "state.json";
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
    kit::Log Log;
};

TEST_F(StateFile, OnlyASnapshotWithWhichTheProgramStartsIsRestored) {
    const std::string setup = R"({"passcode":20202021,"discriminator":1,"uniqueID":"A1"})";
    // `want` is only the beginning of the result: it fixes which file is blamed, and a little of
    // the reason. setup.json is checked first, so the cases about it need no more than an empty
    // state.
    const struct {
        std::string setup;
        std::string state;
        const char* want;
    } cases[] = {
        {setup, R"({"NextIndex":2})", "ok"},
        {R"({"passcode":"20202021","discriminator":1,"uniqueID":"A1"})", "{}", "setup.json: "},
        {R"({"passcode":1234,"discriminator":1,"uniqueID":""})", "{}", "setup.json: not a valid"},
        {setup, R"({"Fabrics":{}})", "state.json: "},
        {setup, R"({"ACL":[{"FabricIndex":1}]})", "state.json: device: ACL entry"},
        {setup, "null", "state.json: null"},
    };
    for (const auto& c : cases) {
        const auto octets = [](std::string_view text) { return Copy(AsBytes(text)); };
        const snapshot::Snapshot files{
            .Files = {{"setup.json", octets(c.setup)}, {"state.json", octets(c.state)}}};
        EXPECT_THAT(kit::Show(checkSnapshot(files, Clock)), testing::StartsWith(c.want));
    }
}

TEST_F(StateFile, KeepsItsForm) {
    // A missing file is a first start, not a failure.
    const auto none = loadState(Path);
    ASSERT_TRUE(none) << none.error();
    const std::string text = R"({
  "Fabrics": null,
  "ACL": [
    {
      "FabricIndex": 1,
      "Privilege": 5,
      "AuthMode": 2,
      "Subjects": null,
      "Targets": null
    }
  ],
  "Regulatory": 0,
  "Country": "",
  "NextIndex": 2,
  "Labels": {
    "Name": "Hall"
  },
  "RebootCount": 7,
  "NextEvent": 1792266108000,
  "Subscriptions": [
    {
      "ID": 5,
      "FabricIndex": 1,
      "NodeID": 9,
      "MinInterval": 0,
      "MaxInterval": 60
    }
  ],
  "Helper": {
    "timers": {},
    "alerts": {},
    "dates": {}
  }
})";
    Folder.Write("state.json", text);
    const auto state = loadState(Path);
    ASSERT_TRUE(state) << state.error();
    // Saving what was loaded must give the same text, octet for octet. Empty fields such as
    // Location and ResetBy stay out, while the device's empty ones are written as null, 0 or "".
    ASSERT_TRUE(saveState(Path, *state));
    EXPECT_EQ(Folder.Read("state.json"), text);
}

TEST_F(StateFile, RefusesADamagedFile) {
    // 70000 doesn't fit into the 16 bits of RebootCount. It is refused with the field's name, not
    // cut to 4464.
    Folder.Write("state.json", "{\"RebootCount\":70000}");
    EXPECT_TRUE(kit::Show(loadState(Path).error().Text()).starts_with(Path + ": RebootCount: "));
}

TEST(NextRun, CountsOn) {
    // The clock below stands at 5000 ms, so this is 1053576.
    constexpr uint64_t soon = 5000 + eventsOfRun;
    const WallTime clock(std::chrono::milliseconds(5000));
    // Gives the reboot count, the next event number, and whether the labels and the helper's state
    // are still there.
    const auto run = [&](uint16_t reboots, uint64_t nextEvent, bool reset) {
        options given;
        given.reset = reset;
        given.line = "-reset";
        stateFile last;
        last.Labels = {"Hall", ""};
        last.RebootCount = reboots;
        last.NextEvent = nextEvent;
        last.Helper.emplace();
        const auto next = nextRun(std::move(last), given, clock).State;
        return Format("{} {} {} {}", next.RebootCount, next.NextEvent, next.Labels.has_value(),
                      next.Helper.has_value());
    };
    EXPECT_EQ(run(0, 0, false), Format("1 {} true true", soon));
    // The count stays at its highest value, and the clock wins over the smaller 4000.
    EXPECT_EQ(run(65535, 4000, false), Format("65535 {} true true", soon));
    // The clock fell back.
    EXPECT_EQ(run(7, 9000, false), Format("8 {} true true", soon + 4000));
    // A reset drops the labels, but both counters and the helper's state go on as without it.
    EXPECT_EQ(run(7, 9000, true), Format("8 {} false true", soon + 4000));
}

TEST_F(StateFile, RepeatsAFailedWrite) {
    std::filesystem::create_directory(Path);
    keptState kept(Clock, Path, {}, Log.Print());
    kept.Change("2 fabrics", [](stateFile& state) { state.RebootCount = 3; });
    kept.Flush();
    // "state: " begins the saver's own lines. A change that was written is logged as "state saved:
    // ".
    ASSERT_TRUE(Log.Await("state: "));
    // Each step makes a retry due, which fails again. Waiting for the next timer keeps the clock
    // from moving on before that retry has ended.
    for (int round = 0; round < 3; round++) {
        Clock.Advance(10s);
        Clock.AwaitTimer(10s);
    }
    std::filesystem::remove(Path);
    Clock.Advance(10s);
    ASSERT_TRUE(Log.Await("state: saved"));
    EXPECT_EQ(loadState(Path)->RebootCount, 3);

    // Empties the log, so that the comparison below sees only the line of the next change.
    Log.Take();
    kept.Change("1 fabrics", [](stateFile& state) { state.Device.Country = "XX"; });
    kept.Flush();
    EXPECT_EQ(Log.Text(), "state saved: 1 fabrics\n");
    EXPECT_EQ(kept.Now().Device.Country, "XX");
}

TEST_F(StateFile, RepeatsAFailedWriteAtTheStop) {
    std::filesystem::create_directory(Path);
    {
        keptState kept(Clock, Path, {}, Log.Print());
        kept.Change("", [](stateFile& state) { state.RebootCount = 3; });
        // The clock never moves here, so no retry becomes due. Whether or not the change was tried
        // before the removal, it must be in the file once the destructor has run.
        std::filesystem::remove(Path);
    }
    EXPECT_EQ(loadState(Path)->RebootCount, 3);
}

TEST_F(StateFile, TimersDoNotWaitForAWrite) {
    // Both signals are declared before `kept`, because its log function uses them and they must
    // outlive it.
    Signal stuck;
    Signal goOn;
    // A test can only hold a write up in the log line about its success.
    keptState kept(Clock, Path, {}, [&](const std::string& line) {
        Log.Print()(line);
        // Only this line blocks. The first write and the later change have to pass.
        if (line != "state saved: slowly") return;
        stuck.Set();
        EXPECT_TRUE(goOn.Wait(Root));
    });
    kept.Change("slowly", [](stateFile&) {});
    ASSERT_TRUE(stuck.Wait(Root));

    // Fires while the first write is still held up. Change needs just the mutex, which write has
    // released before it logs, so the timer's function can return at once.
    Timer fade(Clock, [&] { kept.Change("faded", [](auto& state) { state.RebootCount = 3; }); });
    fade.Set(1s);
    Clock.Advance(1s);
    goOn.Set();
    // The change made meanwhile must get a write of its own after the first has ended.
    ASSERT_TRUE(Log.Await("state saved: faded"));
    EXPECT_EQ(loadState(Path)->RebootCount, 3);
}

}  // namespace
}  // namespace tarnwel
