/*
 * Checks what a node does at its start with saved subscriptions whose subscriber can't be reached:
 * it tries again after growing waits and then drops them, unless it is closed before that or can't
 * try at all. The fixture first pairs a node with a hub, so that disk holds a fabric, and then
 * adds two subscriptions. Each test starts another node from that disk and reads the outcome from
 * its log or from disk.
 */
#include <gtest/gtest.h>

#include "matter/node/trial_test.h"
#include "tests/kit/clock.h"

namespace tarnwel::node {
namespace {

using namespace std::chrono_literals;

constexpr const char* subscriber = "00000000000000AB on fabric 1";

// A node that belongs to a fabric, with two subscriptions of a controller that doesn't answer.
class ResumeTest : public testing::Test {
protected:
    ResumeTest() {
        // Pairing runs on real time, so nobody has to advance a clock. Trial's hooks leave the
        // fabric in disk when this node is gone.
        SystemClock now;
        Trial home(now, disk);
        EXPECT_EQ(matter::Hub(0xFAB).Commission(home.Address(), Passcode), "ok");
    }

    void SetUp() override {
        for (const uint32_t id : {1, 2}) {
            disk.Subscriptions.push_back(
                {.ID = id, .FabricIndex = 1, .NodeID = matter::Hub::OwnNode, .MaxInterval = 60});
        }
    }

    static void nobody(Config& config) {
        config.Resolve = [](const Context&,
                            const mdns::Name&) -> Result<std::vector<net::Endpoint>> {
            return Error("nobody");
        };
        config.ResumeRetries = 3;
        config.ResumeWait = 1s;
    }

    kit::FakeClock clock;
    Disk disk;
};

TEST_F(ResumeTest, GivesUpAfterSomeTries) {
    Trial home(clock, disk, nobody);
    // The waits double from ResumeWait: try 1, 1s, try 2, 2s, try 3. The clock may only move once
    // the node has set its timer.
    clock.AwaitTimer(1s);
    clock.Advance(1s);
    clock.AwaitTimer(2s);
    clock.Advance(2s);
    for (int time = 1; time <= 3; time++) {
        EXPECT_EQ(home.Log(),
                  Format("node: reaching subscriber {} (try {} of 3): nobody", subscriber, time));
    }
    EXPECT_EQ(home.Log(), Format("node: dropping 2 saved subscriptions of node {}", subscriber));
    // The node reports its list after each removal, so two subscriptions give two lines.
    EXPECT_EQ(home.Log(), "1 subscriptions kept");
    EXPECT_EQ(home.Log(), "0 subscriptions kept");
}

TEST_F(ResumeTest, KeepsThemForTheNextStart) {
    {
        // The inner scope closes the node during its first wait, before disk is read.
        Trial home(clock, disk, nobody);
        clock.AwaitTimer(1s);
    }
    EXPECT_EQ(disk.Subscriptions.size(), 2u);
}

TEST_F(ResumeTest, DropsWhatNobodyCanResume) {
    // This must happen before Trial hands the list to the node. No timer is awaited, because the
    // node doesn't try at all.
    for (auto& one : disk.Subscriptions) one.FabricIndex = 2;
    Trial home(clock, disk, nobody);
    EXPECT_EQ(
        home.Log(),
        "node: dropping 2 saved subscriptions of node 00000000000000AB on fabric 2: no fabric "
        "or no resolver");
    EXPECT_EQ(home.Log(), "1 subscriptions kept");
    EXPECT_EQ(home.Log(), "0 subscriptions kept");
}

}  // namespace
}  // namespace tarnwel::node
