#include <gtest/gtest.h>

#include "base/thread.h"
#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

TEST(State, Json) {
    const char* const texts[] = {
        R"({"Fabrics":null,"ACL":null,"Regulatory":0,"Country":""})",
        R"({"Fabrics":[{"Index":3,"Root":"AQI=","ICAC":null,"NOC":"AwQ=","Key":"BQY=",)"
        R"("VendorID":65521,"Label":"Home","IPK":{"Policy":0,"EpochKeys":["CQk="],)"
        R"("StartTimes":[0]},"GroupKeySets":[{"ID":42,"Policy":0,"EpochKeys":["Bw=="],)"
        R"("StartTimes":[18446744073709551615]}],"GroupKeyMap":[{"Group":5,"KeySet":42}],)"
        R"("Groups":[{"ID":5,"Name":"Hall","Endpoints":[2,101]}]}],"ACL":[{"FabricIndex":3,)"
        R"("Privilege":5,"AuthMode":2,"Subjects":[18446744060824715265],"Targets":null},)"
        R"({"FabricIndex":3,"Privilege":3,"AuthMode":3,"Subjects":null,"Targets":[{"Cluster":6,)"
        R"("Endpoint":null,"DeviceType":256}]}],"Regulatory":2,"Country":"XX","NextIndex":4})",
    };
    for (const char* text : texts) {
        const auto state = json::Decode<State>(text);
        ASSERT_TRUE(state) << state.error();
        EXPECT_EQ(json::Encode(*state), text);
    }
}

class RestoreTest : public testing::Test {
protected:
    RestoreTest() {
        Trial home;
        hub.Join(home, 1);
        kept = home.Kept;
    }

    // Copies the fabric to these indexes.
    State with(std::initializer_list<uint8_t> indexes) const {
        State state = kept;
        state.NextIndex = 0;
        state.Fabrics.clear();
        for (const uint8_t index : indexes) {
            state.Fabrics.push_back(kept.Fabrics[0]);
            state.Fabrics.back().Index = index;
        }
        return state;
    }

    const Controller hub{0xFAB};
    State kept;
};

TEST_F(RestoreTest, RefusesDamage) {
    const struct {
        std::function<void(State& state)> damage;
        const char* want;
    } cases[] = {
        {[](State&) {}, "ok"},
        {[&](State& state) { state = with({0}); }, "device: bad fabric index 0"},
        {[&](State& state) { state = with({255}); }, "device: bad fabric index 255"},
        {[&](State& state) {
             state = with({1, 2, 1});
         },
         "device: bad fabric index 1"},
        {[](State& state) {
             state.Fabrics[0].Key.clear();
             state.Fabrics[0].IPK.EpochKeys.clear();
         },
         "device: fabric 1: crypto: not a P-256 key"},
        {[](State& state) {
             state.Fabrics[0].IPK.EpochKeys.clear();
             state.Fabrics[0].NOC.clear();
         },
         "device: fabric 1 has no IPK"},
        {[](State& state) { state.Fabrics[0].Key.back() ^= 1; },
         "device: fabric 1: sigma: key does not match the NOC"},
        {[](State& state) { state.ACL[0].FabricIndex = 9; },
         "device: ACL entry for unknown fabric 9"},
        {[](State& state) { state.NextIndex = 255; }, "device: bad next fabric index 255"},
    };
    for (const auto& c : cases) {
        State state = kept;
        c.damage(state);
        kit::FakeClock clock;
        const auto made = Device::Create({.Attestation = *attest::BuiltIn()}, clock, state);
        EXPECT_EQ(made ? "ok" : made.error().Text(), c.want);
    }
}

TEST_F(RestoreTest, TheNextFabricsNumber) {
    const struct {
        std::initializer_list<uint8_t> fabrics;
        uint8_t next;
        const char* want;
    } cases[] = {
        {{1, 3}, 0, "0x8 {0: 0, 1: 4}"},
        {{3, 1}, 2, "0x8 {0: 0, 1: 2}"},
        {{1, 3}, 3, "0x8 {0: 0, 1: 4}"},
        {{1, 254}, 0, "0x8 {0: 0, 1: 2}"},
    };
    for (const auto& c : cases) {
        State state = with(c.fabrics);
        state.NextIndex = c.next;
        Trial home(state);
        Person phone;
        EXPECT_EQ(Controller(0xFAC).Admit(home, phone), c.want);
    }
}

// This holds even when the old certificate is restored after a failed renewal.
TEST_F(RestoreTest, ANewIPKStays) {
    Trial home;
    core device({.Attestation = *attest::BuiltIn()}, home.Clock);
    ASSERT_TRUE(device.restore(kept));
    const change edit(device);
    auto& own = device.fabrics[0];
    const auto first = own.identity;
    EXPECT_FALSE(device.setIPK(own, {.EpochKeys = {Bytes(15, 3)}}));
    EXPECT_EQ(own.identity, first);
    own.before = own.identity;
    ASSERT_TRUE(device.setIPK(own, {.EpochKeys = {Bytes(16, 3)}, .StartTimes = {1}}));
    const auto key = *message::GroupOperationalKey(Bytes(16, 3), first->CompressedID);
    EXPECT_EQ(own.identity->IPK, key);
    EXPECT_EQ(own.before->IPK, key);
    EXPECT_EQ(own.kept.IPK.EpochKeys[0], Bytes(16, 3));
}

TEST_F(RestoreTest, PlacesNeedACountry) {
    State state = kept;
    state.Regulatory = 0;
    state.Country = "";
    Trial home(state);
    EXPECT_EQ(home.Read(Person(), generalCommissioningID, attribute::RegulatoryConfig), "2");
}

// Once a change is answered, the last saved state includes it, however slow the disk is and
// whatever else changes.
TEST_F(RestoreTest, StatesComeInOrder) {
    constexpr uint8_t people = 3;
    Mutex mutex;
    State last;
    kit::FakeClock clock;
    Config config{.Attestation = *attest::BuiltIn()};
    config.OnState = [&](const State& state) {
        std::this_thread::sleep_for(std::chrono::microseconds(50));
        const MutexLock lock(mutex);
        last = state;
    };
    const auto home = *Device::Create(std::move(config), clock, with({1, 2, 3}));
    const auto clusters = home->Clusters();
    const auto change = [&](uint8_t fabric) {
        bool unsaved = false;
        dm::Ctx ctx;
        ctx.Subject = Person::OfFabric(fabric).Subject;
        ctx.Unsaved = &unsaved;
        for (int i = 0; i < 200; i++) {
            const auto label = Format("{} of {}", i, fabric);
            const auto fields = matter::Value([&](tlv::Writer& to) {
                to.StartStruct();
                to.String(0, label);
                to.End();
            });
            ASSERT_TRUE(clusters[3]->Invoke(ctx, UpdateFabricLabel, fields));
            ASSERT_TRUE(std::exchange(unsaved, false)) << "its own answer waits for the disk";
            const MutexLock lock(mutex);
            ASSERT_EQ(last.Fabrics[fabric - 1U].Label, label);
        }
    };
    std::vector<Thread> threads;
    for (uint8_t fabric = 1; fabric <= people; fabric++) {
        threads.emplace_back("person", [&, fabric] { change(fabric); });
    }
}

}  // namespace
}  // namespace tarnwel::device
