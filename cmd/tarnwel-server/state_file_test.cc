#include "cmd/tarnwel-server/state_file.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

struct StateFile : testing::Test {
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    std::string Path = Folder / "state.json";
};

TEST_F(StateFile, KeepsItsForm) {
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
    ASSERT_TRUE(saveState(Path, *state));
    EXPECT_EQ(Folder.Read("state.json"), text);
}

TEST_F(StateFile, ADamagedOneIsAnError) {
    Folder.Write("state.json", "{\"RebootCount\":70000}");
    EXPECT_TRUE(kit::Show(loadState(Path).error().Text()).starts_with(Path + ": RebootCount: "));
}

TEST(NextRun, CountsOn) {
    constexpr uint64_t soon = 5000 + eventsOfRun;
    const WallTime clock(std::chrono::milliseconds(5000));
    const auto run = [&](uint16_t reboots, uint64_t nextEvent, bool reset) {
        stateFile last;
        last.Labels = {"Hall", ""};
        last.RebootCount = reboots;
        last.NextEvent = nextEvent;
        last.Helper.emplace();
        const auto next = nextRun(std::move(last), reset, clock);
        return Format("{} {} {} {}", next.RebootCount, next.NextEvent, next.Labels.has_value(),
                      next.Helper.has_value());
    };
    EXPECT_EQ(run(0, 0, false), Format("1 {} true true", soon));
    EXPECT_EQ(run(65535, 4000, false), Format("65535 {} true true", soon));
    // The clock fell back.
    EXPECT_EQ(run(7, 9000, false), Format("8 {} true true", soon + 4000));
    EXPECT_EQ(run(7, 9000, true), Format("8 {} false true", soon + 4000));
}

TEST_F(StateFile, WhatCouldNotBeWrittenIsWrittenLater) {
    std::string log;
    std::filesystem::create_directory(Path);
    keptState kept(Path, {}, [&](const std::string& line) { log += line + "\n"; });
    kept.Change("2 fabrics", [](stateFile& state) { state.RebootCount = 3; });
    EXPECT_TRUE(log.starts_with("state: ")) << log;
    log.clear();
    std::filesystem::remove(Path);
    kept.Change("", [](stateFile& state) { state.Device.Country = "XX"; });
    EXPECT_EQ(log, "");
    kept.Change("1 fabrics", [](stateFile&) {});
    EXPECT_EQ(log, "state saved: 1 fabrics\n");
    EXPECT_EQ(loadState(Path)->RebootCount, 3);
    EXPECT_EQ(kept.Now().Device.Country, "XX");
}

}  // namespace
}  // namespace tarnwel
