#include <gtest/gtest.h>

#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

constexpr uint32_t Keys = groupKeysID;
constexpr uint32_t KeyMap = attribute::GroupKeyMap;
constexpr uint32_t Table = attribute::GroupTable;

enum GroupCommand : uint32_t { Add, View, Membership, Remove, RemoveAll, AddIfIdentifying };
enum KeyCommand : uint32_t { Write = 0, Read = 1, Drop = 3, ReadAll = 4 };

const Bytes epoch = kit::FromHex("235BF7E62823D358DCA4BA50B1535F4B");

Fields keySet(int id, const std::vector<KeySlot>& slots = {{epoch, 1}, {}, {}}, int policy = 0) {
    return KeySetOf(id, slots, policy);
}

using pairs = std::vector<std::pair<int, int>>;  // a group and its key set

tlv::Node keyMap(const pairs& entries) {
    return matter::Value([&](tlv::Writer& to) {
        to.StartArray();
        for (const auto& [group, set] : entries) {
            to.StartStruct();
            to.Uint(1, group);
            to.Uint(2, set);
            to.End();
        }
        to.End();
    });
}

Fields someOf(const std::vector<int>& groups) {
    return [=](tlv::Writer& to) {
        to.StartArray(0);
        for (const int group : groups) to.Uint(tlv::Anonymous, group);
        to.End();
    };
}

// A device on fabric 1, with two endpoints that can be in groups.
class GroupsTest : public testing::Test {
protected:
    std::unique_ptr<matter::ClusterProbe> endpoint(uint16_t id) {
        auto probe = std::make_unique<matter::ClusterProbe>(
            home.Own->Groups([this] { return identifying; }), home.Clock);
        probe->Ctx.Subject = owner.Subject;
        probe->Ctx.Endpoint = id;
        return probe;
    }

    Trial home;
    Person owner = Controller(0xFAB).Join(home, 1);
    bool identifying = false;
    std::unique_ptr<matter::ClusterProbe> lamp = endpoint(2);
    std::unique_ptr<matter::ClusterProbe> plug = endpoint(3);
};

TEST_F(GroupsTest, ALampJoinsAGroup) {
    // Without keys nobody could talk to the group.
    EXPECT_EQ(lamp->Invoke(Add, With(7, "hall")), "0x0 {0: 126, 1: 7}");
    EXPECT_EQ(home.Write(owner, Keys, KeyMap, keyMap({{7, 42}})), "ok");
    EXPECT_EQ(lamp->Invoke(Add, With(7, "hall")), "0x0 {0: 126, 1: 7}");
    EXPECT_EQ(home.Ask(owner, Keys, Write, keySet(42)), "ok");
    EXPECT_TRUE(home.Own->GroupReceptions().empty());

    home.Cluster(Keys).Told();
    EXPECT_EQ(lamp->Invoke(Add, With(7, "hall")), "0x0 {0: 0, 1: 7}");
    EXPECT_EQ(plug->Invoke(Add, With(7, "floor")), "0x0 {0: 0, 1: 7}");
    EXPECT_EQ(home.Cluster(Keys).Told(), "0x1 0x1");
    EXPECT_EQ(home.Read(owner, Keys, Table), R"([{1: 7, 2: [2, 3], 3: "floor", 254: 1}])");
    EXPECT_EQ(lamp->Invoke(View, With(7)), R"(0x1 {0: 0, 1: 7, 2: "floor"})");
    EXPECT_EQ(lamp->Invoke(Membership, someOf({})), "0x2 {0: null, 1: [7]}");
    EXPECT_EQ(lamp->Invoke(Membership, someOf({8})), "0x2 {0: null, 1: []}");

    const auto heard = home.Own->GroupReceptions();
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(heard[0].FabricIndex, 1);
    EXPECT_EQ(heard[0].FabricID, 0xFABu);
    EXPECT_EQ(heard[0].Groups, std::vector<uint16_t>{7});
    const auto fabric = home.Own->Fabrics()->Get()->at(0);
    EXPECT_EQ(heard[0].Keys,
              std::vector{*message::GroupOperationalKey(epoch, fabric->CompressedID)});
    EXPECT_EQ(home.Own->GroupEndpoints(1, 7), (std::vector<uint16_t>{2, 3}));
    EXPECT_TRUE(home.Own->GroupEndpoints(2, 7).empty());

    // All of it is still there after a restart.
    const Trial again(*json::Decode<State>(json::Encode(home.Kept)));
    EXPECT_EQ(again.Own->GroupReceptions().size(), 1u);
    EXPECT_EQ(again.Own->GroupEndpoints(1, 7), (std::vector<uint16_t>{2, 3}));

    EXPECT_EQ(lamp->Invoke(Remove, With(7)), "0x3 {0: 0, 1: 7}");
    EXPECT_EQ(lamp->Invoke(Remove, With(7)), "0x3 {0: 139, 1: 7}");
    EXPECT_EQ(lamp->Invoke(View, With(7)), R"(0x1 {0: 139, 1: 7, 2: ""})");
    EXPECT_EQ(plug->Invoke(RemoveAll), "ok");
    EXPECT_EQ(home.Read(owner, Keys, Table), "[]");
    EXPECT_TRUE(home.Own->GroupReceptions().empty());
}

// A hub may make a group for each room, each with a key of its own.
TEST_F(GroupsTest, FourForEachEndpoint) {
    constexpr uint32_t maxGroups = 2, maxKeySets = 3;
    EXPECT_EQ(home.Read(owner, Keys, maxGroups) + home.Read(owner, Keys, maxKeySets), "89");
    for (int room = 1; room <= 9; room++) {
        const bool fits = room <= 8;
        const auto* const want = fits ? "ok" : "im: RESOURCE_EXHAUSTED";
        EXPECT_EQ(home.Ask(owner, Keys, Write, keySet(room)), want) << room;
        const auto entry = *keyMap({{room, room}}).Kids().begin();
        EXPECT_EQ(home.Write(owner, Keys, KeyMap, entry, true), want) << room;
        if (!fits) continue;
        EXPECT_EQ(lamp->Invoke(Add, With(room, "sixteen octets!!")),
                  Format("0x0 {{0: 0, 1: {}}}", room));
    }
    home.Write(owner, Keys, KeyMap, keyMap({{8, 8}, {9, 8}}));
    EXPECT_EQ(lamp->Invoke(Add, With(9, "")), "0x0 {0: 137, 1: 9}");
    EXPECT_EQ(plug->Invoke(Add, With(8, "")), "0x0 {0: 0, 1: 8}");
    const Trial again(home.Kept);
    EXPECT_EQ(again.Own->GroupReceptions().size(), 1U);
}

TEST_F(GroupsTest, WrongArguments) {
    EXPECT_EQ(lamp->Invoke(Add, With(0, "")), "0x0 {0: 135, 1: 0}");
    EXPECT_EQ(lamp->Invoke(View, With(0)), R"(0x1 {0: 135, 1: 0, 2: ""})");
    EXPECT_EQ(lamp->Invoke(Add, With(1, "seventeen octets!")), "0x0 {0: 135, 1: 1}");
    EXPECT_EQ(lamp->Invoke(Add, With(0x10000, "")), "im: INVALID_COMMAND");
    EXPECT_EQ(lamp->Invoke(Membership, someOf({0x10000})), "im: INVALID_COMMAND");
    EXPECT_EQ(lamp->Invoke(Membership), "im: INVALID_COMMAND");
}

TEST_F(GroupsTest, JoinOnlyWhileIdentifying) {
    home.Ask(owner, Keys, Write, keySet(42));
    home.Write(owner, Keys, KeyMap, keyMap({{7, 42}}));
    EXPECT_EQ(lamp->Invoke(AddIfIdentifying, With(7, "")), "ok");
    EXPECT_EQ(home.Read(owner, Keys, Table), "[]");
    identifying = true;
    EXPECT_EQ(lamp->Invoke(AddIfIdentifying, With(7, "")), "ok");
    EXPECT_EQ(lamp->Invoke(AddIfIdentifying, With(8, "")), "im: UNSUPPORTED_ACCESS");
    EXPECT_EQ(home.Read(owner, Keys, Table), R"([{1: 7, 2: [2], 3: "", 254: 1}])");
}

TEST_F(GroupsTest, KeySets) {
    const char* const invalid = "im: INVALID_COMMAND";
    const char* const constraint = "im: CONSTRAINT_ERROR";
    const struct {
        const char* name;
        Fields fields;
        const char* want;
    } cases[] = {
        {"no set", {}, invalid},
        {"two slots", keySet(1, {{epoch, 1}, {}}), invalid},
        {"no key", keySet(1, {{}, {}, {}}), invalid},
        {"a key without a time", keySet(1, {{epoch, 1}, {epoch, {}}, {}}), invalid},
        {"a time without a key", keySet(1, {{epoch, 1}, {{}, 2}, {}}), invalid},
        {"short key", keySet(1, {{Bytes(15), 1}, {}, {}}), constraint},
        {"short key, before time 0", keySet(1, {{epoch, 0}, {Bytes(15), 1}, {}}), constraint},
        {"time 0", keySet(1, {{epoch, 0}, {}, {}}), invalid},
        {"equal times", keySet(1, {{epoch, 1}, {epoch, 1}, {}}), invalid},
        {"a gap", keySet(1, {{epoch, 1}, {}, {epoch, 2}}), invalid},
        {"cache and sync", keySet(1, {{epoch, 1}, {}, {}}, 1), invalid},
        {"unknown policy", keySet(1, {{epoch, 1}, {}, {}}, 2), constraint},
        {"one key", keySet(1), "ok"},
        {"two keys", keySet(2, {{epoch, 1}, {epoch, 5}, {}}), "ok"},
        {"three keys", keySet(3, {{epoch, 1}, {epoch, 5}, {epoch, 6}}), "ok"},
        {"one of them again", keySet(3, {{epoch, 8}, {}, {}}), "ok"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(home.Ask(owner, Keys, Write, c.fields), c.want) << c.name;
    }
    Person phone;
    EXPECT_EQ(home.Ask(phone, Keys, Write, keySet(1)), "im: UNSUPPORTED_ACCESS");

    // The keys themselves stay secret.
    EXPECT_EQ(home.Ask(owner, Keys, Read, With(2)),
              "0x2 {0: {0: 2, 1: 0, 2: null, 3: 1, 4: null, 5: 5, 6: null, 7: null}}");
    EXPECT_EQ(home.Ask(owner, Keys, Read, With(3)),
              "0x2 {0: {0: 3, 1: 0, 2: null, 3: 8, 4: null, 5: null, 6: null, 7: null}}");
    EXPECT_EQ(home.Ask(owner, Keys, Read, With(4)), "im: NOT_FOUND");
    EXPECT_EQ(home.Ask(owner, Keys, ReadAll), "0x5 {0: [0, 1, 2, 3]}");
    EXPECT_EQ(home.Ask(phone, Keys, ReadAll), "0x5 {0: [0]}");

    home.Write(owner, Keys, KeyMap, keyMap({{7, 1}, {8, 2}}));
    home.Cluster(Keys).Told();
    EXPECT_EQ(home.Ask(owner, Keys, Drop, With(0)), invalid);
    EXPECT_EQ(home.Ask(owner, Keys, Drop, With(1)), "ok");
    EXPECT_EQ(home.Cluster(Keys).Told(), "0x0");
    EXPECT_EQ(home.Ask(owner, Keys, Drop, With(3)), "ok");
    EXPECT_EQ(home.Cluster(Keys).Told(), "");
    EXPECT_EQ(home.Ask(owner, Keys, Drop, With(1)), "im: NOT_FOUND");
    EXPECT_EQ(home.Read(owner, Keys, KeyMap), "[{1: 8, 2: 2, 254: 1}]");
    EXPECT_EQ(home.Kept.Fabrics.at(0).GroupKeySets.size(), 1u);
}

TEST_F(GroupsTest, KeyMap) {
    const struct {
        const char* name;
        pairs entries;
        const char* want;
    } cases[] = {
        {"one group with two sets", {{1, 1}, {1, 2}}, "ok"},
        {"no group", {{0, 1}}, "im: CONSTRAINT_ERROR"},
        {"the fabric's own key", {{1, 0}}, "im: CONSTRAINT_ERROR"},
        {"twice the same", {{2, 1}, {2, 1}}, "im: FAILURE"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(home.Write(owner, Keys, KeyMap, keyMap(c.entries)), c.want) << c.name;
    }
    const auto next = *keyMap({{2, 1}}).Kids().begin();
    EXPECT_EQ(home.Write(owner, Keys, KeyMap, next, true), "ok");
    EXPECT_EQ(home.Write(owner, Keys, KeyMap, next, true), "im: FAILURE");
    EXPECT_EQ(home.Write(Person(), Keys, KeyMap, next, true), "im: UNSUPPORTED_ACCESS");
    EXPECT_EQ(home.Read(owner, Keys, KeyMap, true),
              "[{1: 1, 2: 1, 254: 1}, {1: 1, 2: 2, 254: 1}, {1: 2, 2: 1, 254: 1}]");
    EXPECT_EQ(home.Read(Person::OfFabric(2), Keys, KeyMap, true), "[]");
}

// New CASE sessions use the new key.
TEST_F(GroupsTest, TheFabricsOwnKey) {
    home.Happened();
    const auto before = home.Own->Fabrics()->Get()->at(0);
    EXPECT_EQ(home.Ask(owner, Keys, Write, keySet(0)), "ok");
    EXPECT_EQ(home.Happened(), "fabrics, state, |");
    const auto after = home.Own->Fabrics()->Get()->at(0);
    EXPECT_EQ(after->IPK, *message::GroupOperationalKey(epoch, before->CompressedID));
    EXPECT_EQ(after->NOC, before->NOC);
    EXPECT_EQ(home.Ask(owner, Keys, Read, With(0)),
              "0x2 {0: {0: 0, 1: 0, 2: null, 3: 1, 4: null, 5: null, 6: null, 7: null}}");
    const Trial again(home.Kept);
    EXPECT_EQ(again.Own->Fabrics()->Get()->at(0)->IPK, after->IPK);
}

}  // namespace
}  // namespace tarnwel::device
