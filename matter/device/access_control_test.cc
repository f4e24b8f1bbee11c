/*
 * Tests the access control cluster on a Trial device, with controllers of two fabrics who read,
 * replace and append to their lists. Small writers build the entries, and answers are compared as
 * text in the form {tag: value}. Told() returns the reports and events since its last call, so
 * some tests call it just to drop earlier ones. What would survive a restart is checked in
 * home.Kept, also in the middle of a request.
 */
#include <gtest/gtest.h>

#include "matter/cluster/toolkit.h"
#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

constexpr uint32_t Access = accessControlID;
constexpr uint32_t ACL = attribute::ACL;

using matter::Value;

// An entry's members as a controller writes them.
Fields entry(int privilege, int mode, const std::vector<uint64_t>& subjects = {},
             const Fields& targets = {}) {
    // The writer runs after this function has returned, so it needs copies of the arguments.
    return [=](tlv::Writer& to) {
        to.StartStruct();
        to.Uint(1, privilege);
        to.Uint(2, mode);
        // Without subjects this writes an empty array, which the device gives back as null.
        to.StartArray(3);
        for (const uint64_t subject : subjects) to.Uint(tlv::Anonymous, subject);
        to.End();
        if (targets) {
            to.StartArray(4);
            targets(to);
            to.End();
        } else {
            to.Null(4);
        }
        to.End();
    };
}

Fields target(std::optional<uint64_t> cluster, std::optional<uint64_t> endpoint,
              std::optional<uint64_t> type) {
    return [=](tlv::Writer& to) {
        to.StartStruct();
        cluster::WriteNullable(to, 0, cluster);
        // A missing endpoint is left out while the other two are written as null, so decoding
        // meets both forms.
        if (endpoint) to.Uint(1, *endpoint);
        cluster::WriteNullable(to, 2, type);
        to.End();
    };
}

tlv::Node list(const std::vector<Fields>& entries) {
    return Value([&](tlv::Writer& to) {
        to.StartArray();
        for (const auto& one : entries) one(to);
        to.End();
    });
}

// Plain numbers instead of the device's enums, so that a test can also pass values that don't
// exist, such as privilege 6.
constexpr int View = 1;
constexpr int Operate = 3;
constexpr int Administer = 5;
constexpr int CASE = 2;
constexpr int Group = 3;

// A device on two fabrics.
class AccessControlTest : public testing::Test {
protected:
    // The first controller has to open the device to another one before the second can join.
    // Told() then drops what joining caused.
    AccessControlTest() {
        home.Ask(first, adminCommissioningID, 0,
                 With(180, spake2p::NewVerifier(34567890, Bytes(32), 1000)->MarshalBinary(), 77,
                      1000, Bytes(32)));
        second = Controller(0xFAC).Join(home, 2);
        home.Cluster(Access).Told();
    }

    // Has to be declared before `first`, whose initializer already joins this device.
    Trial home;
    Person first = Controller(0xFAB).Join(home, 1);
    Person second;
};

TEST_F(AccessControlTest, EachFabricSeesAndWritesItsOwn) {
    // The entry that joining left: privilege 5 and mode 2 for node 171, without targets, on fabric
    // 1.
    const char* const own = "{1: 5, 2: 2, 3: [171], 4: null, 254: 1}";
    // An unfiltered read shows that fabric 2 has an entry; the filtered one below leaves it out.
    EXPECT_EQ(home.Read(first, Access, ACL), Format("[{}, {{254: 2}}]", own));
    EXPECT_EQ(home.Read(first, Access, ACL, true), Format("[{}]", own));
    // The three limits 4, 3 and 4, put together as text.
    EXPECT_EQ(
        home.Read(first, Access, 2) + home.Read(first, Access, 3) + home.Read(first, Access, 4),
        "434");

    // Rewrite the list as controllers do: first empty, then entry by entry.
    EXPECT_EQ(home.Write(first, Access, ACL, list({})), "ok");
    // The attribute is reported as changed, and the event says in field 3 that the entry was
    // removed (2) by node 171.
    EXPECT_EQ(home.Cluster(Access).Told(),
              Format("0x0 event 0x0 {{1: 171, 2: null, 3: 2, 4: {}, 254: 1}}", own));
    EXPECT_EQ(home.Write(first, Access, ACL, Value(entry(Administer, CASE, {171})), true), "ok");
    EXPECT_EQ(home.Cluster(Access).Told(),
              Format("0x0 event 0x0 {{1: 171, 2: null, 3: 1, 4: {}, 254: 1}}", own));
    // No subjects, so it holds for every node of the fabric: for cluster 6 on endpoint 2, and for
    // any cluster on endpoints of device type 0x100.
    const auto lamps = entry(Operate, CASE, {}, [](tlv::Writer& to) {
        target(6, 2, {})(to);
        target({}, {}, 0x100)(to);
    });
    EXPECT_EQ(home.Write(first, Access, ACL, Value(lamps), true), "ok");
    const char* const granted =
        "{1: 3, 2: 2, 3: null, 4: [{0: 6, 1: 2, 2: null}, {0: null, 1: null, 2: 256}], 254: 1}";
    // Fabric 2 now comes first, because each rewrite moves the writer's entries to the end of the
    // shared list.
    EXPECT_EQ(home.Read(first, Access, ACL), Format("[{{254: 2}}, {}, {}]", own, granted));

    // All of it takes effect and is saved.
    const dm::Subject guest{dm::AuthMode::CASE, 1, 9, {}};
    // Node 9 is named nowhere, so only the entry without subjects can admit it. Endpoint 2 fits
    // the first target; endpoint 3 fits neither.
    EXPECT_TRUE(home.Own->Allowed(guest, 2, 6, dm::Privilege::Operate));
    EXPECT_FALSE(home.Own->Allowed(guest, 3, 6, dm::Privilege::Operate));
    // Encoding and decoding the state shows that the entries survive being stored: one of fabric 2
    // and two of fabric 1.
    const auto kept = *json::Decode<State>(json::Encode(home.Kept));
    ASSERT_EQ(kept.ACL.size(), 3u);
    EXPECT_EQ(kept.ACL[2].Targets[1].DeviceType, 0x100u);

    // A shorter list changes the first entry and removes the second.
    home.Cluster(Access).Told();
    // One entry replaces two: place 0 is changed (0) and shown as it is now, place 1 is removed
    // (2) and shown as it was.
    EXPECT_EQ(home.Write(first, Access, ACL, list({entry(Administer, CASE)})), "ok");
    EXPECT_EQ(home.Cluster(Access).Told(),
              Format("0x0 event 0x0 {{1: 171, 2: null, 3: 0, 4: {{1: 5, 2: 2, 3: null, 4: null, "
                     "254: 1}}, 254: 1}} event 0x0 {{1: 171, 2: null, 3: 2, 4: {}, 254: 1}}",
                     granted));
}

// The state may be saved in the middle of a request: after one of its messages, or because of
// another controller.
TEST_F(AccessControlTest, APowerCutNeverLeavesTheListHalfWritten) {
    // Starts a second device from the state saved so far and asks it, while the first device goes
    // on with its request.
    const auto administersAfterAPowerCut = [&](uint64_t node) {
        const dm::Subject who = Person::OfFabric(1, node).Subject;
        return Trial(home.Kept).Own->Allowed(who, 0, Access, dm::Privilege::Administer);
    };
    // The writes in this block belong to one request, so endRewrite doesn't come between them.
    home.Request(first, Access, [&](matter::ClusterProbe& to) {
        EXPECT_EQ(to.Write(ACL, list({})), "ok");
        // The list is empty now, but the saved state still has to let 171 administer.
        EXPECT_TRUE(administersAfterAPowerCut(171));
        EXPECT_EQ(to.Write(ACL, Value(entry(View, CASE, {7})), true), "ok");
        // The other controller's command has the state saved while the list holds just a View
        // entry, which must not displace the earlier administrator.
        home.Ask(second, operationalCredentialsID, UpdateFabricLabel, With("Guests"));
        EXPECT_TRUE(administersAfterAPowerCut(171));
        home.Happened();
        // With 172 the list has an administrator again. The earlier list is dropped, so 171 loses
        // its rights.
        EXPECT_EQ(to.Write(ACL, Value(entry(Administer, CASE, {172})), true), "ok");
    });
    EXPECT_EQ(home.Happened(), "state, |");
    EXPECT_TRUE(administersAfterAPowerCut(172));
    EXPECT_FALSE(administersAfterAPowerCut(171));

    // An administrator who is removed on purpose doesn't come back.
    home.Request(first, Access, [&](auto& to) { EXPECT_EQ(to.Write(ACL, list({})), "ok"); });
    // The request ended normally without a new administrator, so the empty list stands.
    EXPECT_FALSE(administersAfterAPowerCut(172));
    EXPECT_EQ(home.Kept.ACL.size(), 1u) << "the other fabric's";
}

// Each row breaks a rule and must leave the list alone, without a report or an event.
TEST_F(AccessControlTest, RefusesInvalidEntries) {
    const auto one = [](const Fields& fields) { return list({fields}); };
    // The rest of the entry is valid, so a refusal can only come from the targets.
    const auto with = [&](const Fields& targets) { return one(entry(View, CASE, {}, targets)); };
    const auto repeated = [](const Fields& fields, int times) {
        return [=](tlv::Writer& to) {
            for (int i = 0; i < times; i++) fields(to);
        };
    };
    const char* const constraint = "im: CONSTRAINT_ERROR";
    // Many rows lie just beyond a limit: 0x10000 doesn't fit a group or an endpoint, 0x8000
    // follows the last standard cluster and 0xC000 the last device type. Five entries get a status
    // of their own, since each of them is valid and only their number is too high.
    const struct {
        const char* name;
        tlv::Node value;
        const char* want;
    } cases[] = {
        {"no list", matter::Uint(1), "im: INVALID_DATA_TYPE"},
        {"no entry", list({[](tlv::Writer& to) { to.Uint(tlv::Anonymous, 1); }}),
         "im: INVALID_DATA_TYPE"},
        {"no privilege", one(entry(0, CASE)), constraint},
        {"unknown privilege", one(entry(6, CASE)), constraint},
        {"for commissioners", one(entry(View, 1)), constraint},
        {"a group administers", one(entry(Administer, Group)), constraint},
        {"group 0", one(entry(View, Group, {0})), constraint},
        {"no group number", one(entry(View, Group, {0x10000})), constraint},
        {"node 0", one(entry(View, CASE, {0})), constraint},
        {"no node number", one(entry(View, CASE, {0xFFFFFFF000000000})), constraint},
        {"tag without version", one(entry(View, CASE, {0xFFFFFFFD00050000})), constraint},
        {"five subjects", one(entry(View, CASE, {1, 2, 3, 4, 5})), constraint},
        {"empty target", with(target({}, {}, {})), constraint},
        {"endpoint and type", with(target({}, 1, 2)), constraint},
        {"no endpoint number", with(target({}, 0x10000, {})), constraint},
        {"no endpoint", with(target({}, 0xFFFF, {})), constraint},
        {"no standard cluster", with(target(0x8000, {}, {})), constraint},
        {"no maker's cluster", with(target(0xFFF10006, {}, {})), constraint},
        {"no maker", with(target(0xFFFFFC00, {}, {})), constraint},
        {"no device type", with(target({}, {}, 0xC000)), constraint},
        {"no maker's device type", with(target({}, {}, 0xFFFFFFFF)), constraint},
        {"four targets", with(repeated(target(6, {}, {}), 4)), constraint},
        {"five entries", list(std::vector(5, entry(View, CASE))), "im: RESOURCE_EXHAUSTED"},
    };
    const auto before = home.Read(first, Access, ACL);
    for (const auto& c : cases) {
        EXPECT_EQ(home.Write(first, Access, ACL, c.value), c.want) << c.name;
    }
    // This person has joined no fabric, so there is no list to write.
    EXPECT_EQ(home.Write(Person(), Access, ACL, list({})), "im: UNSUPPORTED_ACCESS");
    EXPECT_EQ(home.Write(first, Access, 2, matter::Uint(5)), "im: UNSUPPORTED_WRITE");
    EXPECT_EQ(home.Read(first, Access, ACL), before);
    EXPECT_EQ(home.Cluster(Access).Told(), "");

    // Four entries are just within the limit, and a list without an administrator is accepted. An
    // append counts the entries already there, so the fifth is refused.
    EXPECT_EQ(home.Write(first, Access, ACL, list(std::vector(4, entry(View, CASE)))), "ok");
    EXPECT_EQ(home.Write(first, Access, ACL, Value(entry(View, CASE)), true),
              "im: RESOURCE_EXHAUSTED");
}

// While a fabric joins, its entries take effect and cause events, but are saved only when
// commissioning is complete.
TEST(AccessControl, AJoiningFabricCanWriteItsList) {
    Trial home;
    Person phone;
    home.Own->AdmitCommissioner();
    Controller(0xFAB).Admit(home, phone);
    // The phone has only a passcode, so the event has null for the node and 0 for the passcode.
    EXPECT_EQ(home.Cluster(Access).Told(),
              "0x0 event 0x0 {1: null, 2: 0, 3: 1, 4: {1: 5, 2: 2, 3: [171], 4: null, 254: 1}, "
              "254: 1}");
    EXPECT_EQ(home.Write(phone, Access, ACL, Value(entry(View, CASE, {7})), true), "ok");
    EXPECT_EQ(home.Cluster(Access).Told(),
              "0x0 event 0x0 {1: null, 2: 0, 3: 1, 4: {1: 1, 2: 2, 3: [7], 4: null, 254: 1}, "
              "254: 1}");
    EXPECT_TRUE(home.Kept.ACL.empty());
    // Node 0xAB is 171, the administrator of the entry above, and completes the commissioning in
    // the phone's place.
    auto admin = Person::OfFabric(1, 0xAB);
    home.Ask(admin, generalCommissioningID, CommissioningComplete);
    // Both are saved together: the administrator from joining and the View entry that the phone
    // appended.
    EXPECT_EQ(home.Kept.ACL.size(), 2u);
}

}  // namespace
}  // namespace tarnwel::device
