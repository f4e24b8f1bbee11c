#include "cmd/tarnwel-server/state_file.h"

#include <gtest/gtest.h>

#include <filesystem>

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
  "RebootCount": 7,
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
