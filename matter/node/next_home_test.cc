#include <gtest/gtest.h>

#include "base/current.h"
#include "matter/node/trial_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::node {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t AccessControl = 0x1F;

// A stranger commissions the node up to the last step. The next home gets the same fabric index,
// and has the same fabric id and node ids under another root.
class NextHome : public testing::Test {
protected:
    NextHome() {
        start();
        EXPECT_EQ(stranger.AlmostCommission(node->Address(), Passcode), "ok");
        EXPECT_TRUE(keepsResumptions(1));
    }

    void start() {
        node.reset();
        disk.Resumptions = *resumptions.Get();
        node.emplace(clock, disk, [this](Config& config) {
            config.OnResumptions = [this](const auto& all) { resumptions.Set(all); };
        });
    }

    bool keepsResumptions(size_t count) {
        return kit::Eventually([&] { return resumptions.Get()->size() == count; });
    }

    // Causes an event that only the hub's fabric may read.
    static std::string rewriteAccessList(matter::Hub& hub) {
        return hub.Write(matter::Attribute(0, AccessControl, 0), matter::Value([](tlv::Writer& to) {
                             to.StartArray();
                             to.StartStruct();
                             matter::With(std::nullopt, 5, 2)(to);  // everybody is an administrator
                             to.Null(3);
                             to.Null(4);
                             to.End();
                             to.End();
                         }));
    }

    kit::FakeClock clock;
    Disk disk;
    Current<std::vector<sigma::Resumption>> resumptions;
    std::optional<Trial> node;
    matter::Hub stranger{0xFAB};
    matter::Hub home{0xFAB};
};

TEST_F(NextHome, ResumptionsAreRemovedWithTheirFabric) {
    clock.Advance(60s);
    EXPECT_TRUE(keepsResumptions(0));
}

TEST_F(NextHome, AfterAPowerCutTheyAreRemovedAtTheStart) {
    start();
    EXPECT_TRUE(keepsResumptions(0));
}

// A record may stay when the disk has failed, or when an older version has written the file.
TEST_F(NextHome, ARemainingOneDoesNotLetTheStrangerIn) {
    const auto his = *resumptions.Get();
    clock.Advance(60s);
    ASSERT_EQ(home.Commission(node->Address(), Passcode), "ok");
    node.reset();
    resumptions.Set(his);
    start();
    EXPECT_NE(stranger.Connect(node->Address()), "ok");

    EXPECT_EQ(home.Connect(node->Address()), "ok");
    EXPECT_EQ(home.Connect(node->Address()), "ok");
    EXPECT_TRUE(home.Session()->Resumed);
}

TEST_F(NextHome, ReadsNoneOfTheStrangersEvents) {
    const matter::Asked changes{.Events = {matter::Event(0, AccessControl)}};
    ASSERT_EQ(rewriteAccessList(stranger), "ok");
    clock.Advance(60s);
    ASSERT_EQ(home.Commission(node->Address(), Passcode), "ok");
    EXPECT_EQ(home.Read(changes), "event 0/0x1f/0x0") << "its own entry";
}

}  // namespace
}  // namespace tarnwel::node
