/*
 * Tests how restored counters and ids continue from earlier files, and how timers are stopped. The
 * files are given as JSON text by path; continued() runs continueNumbers on them and parses the
 * one file that a test looks at. The gaps come from the default random source, so counters with a
 * gap are tested against bounds, and the rest is compared exactly.
 */
#include "internal/snapshot/numbers.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::snapshot {
namespace {

using Tree = std::map<std::string, std::string>;  // content by path

std::map<std::string, Bytes> octetsOf(const Tree& tree) {
    std::map<std::string, Bytes> files;
    for (const auto& [path, content] : tree) files[path] = Copy(AsBytes(content));
    return files;
}

// Each call builds its files anew, so repeated calls start from the same counters and differ only
// by the random part.
json::Value continued(const Tree& restored, const Tree& earlier, const std::string& path) {
    Snapshot snapshot{.Files = octetsOf(restored)};
    continueNumbers(snapshot, octetsOf(earlier));
    return json::Parse(AsText(snapshot.Files[path])).value_or(json::Value());
}

// The config is the highest possible one, so continuing it must wrap around.
const Tree taken = {
    {"bridge/bridge.json",
     R"({"code":"1","setupID":"A","aids":{"lamp":2},"nextAID":3,"blocks":{"lamp":{"light":1}}})"},
    {"bridge/hap.json", R"({"id":"A","config":65535})"},
    {"bridge/matter-ids.json", R"({"next":1200,"endpoints":{"lamp":1000}})"},
    {"state.json", R"({"RebootCount":5,"NextEvent":100,"Fabrics":[{"Key":"x"}]})"}};

TEST(RestoredNumbers, AreNotReused) {
    // The code and setupID are those of the snapshot, so ids are merged. The hob's 2 belongs to
    // the lamp there, so the hob must drop out, while the freezer's 3 is free.
    const Tree live = {{"bridge/bridge.json",
                        R"({"code":"1","setupID":"A","aids":{"freezer":3,"hob":2},"nextAID":4,)"
                        R"("blocks":{"lamp":{"fan":2},"freezer":{"switch":1}}})"},
                       {"bridge/matter-ids.json", R"({"next":1300})"},
                       {"state.json", R"({"RebootCount":4,"NextEvent":200,"ResetBy":"-reset"})"}};
    auto bridge = continued(taken, live, "bridge/bridge.json");
    EXPECT_GT(bridge["nextAID"].Whole(), 4);
    bridge.Remove("nextAID");
    EXPECT_EQ(json::Encode(bridge),
              R"({"code":"1","setupID":"A","aids":{"lamp":2,"freezer":3},)"
              R"("blocks":{"lamp":{"light":1,"fan":2},"freezer":{"switch":1}}})");
    EXPECT_GT(continued(taken, live, "bridge/matter-ids.json")["next"].Whole(), 1300);
    // Each counter takes its larger side: 5 from the snapshot, 200 from the live file.
    EXPECT_EQ(json::Encode(continued(taken, live, "state.json")),
              R"({"RebootCount":5,"NextEvent":200,"Fabrics":[{"Key":"x"}],"ResetBy":"-reset"})");

    // The ids of another bridge's devices aren't kept.
    const Tree other = {{"bridge/bridge.json", R"({"code":"2","setupID":"A","aids":{"x":9}})"}};
    // The 9 would be free, but the code differs, so x must not appear.
    EXPECT_EQ(json::Encode(continued(taken, other, "bridge/bridge.json")["aids"]), R"({"lamp":2})");
}

TEST(RestoredTimers, AreStopped) {
    // Timer 2 has no deadline, so it must come through without "stopped".
    Snapshot snapshot{
        .Files = octetsOf({{"state.json", R"({"Fabrics":[],"Helper":{"timers":{"1":{"seconds":300,)"
                                          R"("deadline":"2026-01-01T00:00:00Z","label":"Tea"},)"
                                          R"("2":{"seconds":60}},"alerts":{}}})"}})};
    stopTimers(snapshot);
    EXPECT_EQ(json::Encode(json::Parse(AsText(snapshot.Files["state.json"])).value()),
              R"({"Fabrics":[],"Helper":{"timers":{"1":{"seconds":300,"label":"Tea",)"
              R"("stopped":true},"2":{"seconds":60}},"alerts":{}}})");
}

// After the same snapshot, each computer has added other devices, which the snapshot can't know.
TEST(RestoredNumbers, DifferFromThoseOfAnotherComputer) {
    // `taken` is the last number used and `added` is how many another computer may have given out
    // since; the new counter must be above their sum. For config `taken` is 0, because 65535 wraps
    // around to at least 1000.
    const struct {
        const char* path;
        const char* counter;
        uint64_t taken;
        uint64_t added;
        uint64_t max;
    } cases[] = {
        {"bridge/bridge.json", "nextAID", 3, 100, uint64_t{1} << 53},
        {"bridge/hap.json", "config", 0, 100, 65535},
        {"bridge/matter-ids.json", "next", 1200, 100, 65534},
    };
    for (const auto& c : cases) {
        const auto next = [&] { return *continued(taken, {}, c.path)[c.counter].Unsigned(); };
        const auto first = next();
        EXPECT_GT(first, c.taken + c.added) << c.path;
        EXPECT_LE(first, c.max) << c.path;
        // One repeat can be chance, so this fails only if three more draws all equal the first.
        EXPECT_FALSE(next() == first && next() == first && next() == first) << c.path;
    }
    Tree unmirrored = taken;
    unmirrored.erase("bridge/matter-ids.json");
    // As bridge.json is there, the missing file is created as {}. Its counter starts from 1000 and
    // gains at least 4033 / 16 = 252.
    EXPECT_GT(continued(unmirrored, {}, "bridge/matter-ids.json")["next"].Whole(), 1100);
}

}  // namespace
}  // namespace tarnwel::snapshot
