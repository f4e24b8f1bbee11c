/*
 * Checks a table of access control entries against one request, to operate cluster 6 on endpoint
 * 2. One node with three endpoints serves the whole table, while each case gets its own device,
 * restored from the state kept after a controller joined and with the case's entry as the whole
 * ACL. The outcome then depends on nothing but the case's entry and subject.
 */
#include <gtest/gtest.h>

#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

TEST(Access, Decisions) {
    using dm::AuthMode;
    using dm::Privilege;
    Trial home;
    // Restoring a state fails if an ACL entry names a fabric that isn't in it, so fabric 1 has to
    // exist before the entries below can be used.
    Controller(0xFAB).Join(home, 1);
    const auto node = std::make_shared<dm::Node>(home.Clock, crypto::SystemRandom());
    for (const uint16_t id : {0, 1, 2}) {
        dm::Endpoint endpoint;
        endpoint.ID = id;
        // Endpoint 2 alone has type 0x0100, so a target by device type can match it and miss the
        // other two.
        endpoint.DeviceTypes = {{id == 2 ? 0x0100U : 0x0016U}};
        ASSERT_TRUE(node->AddEndpoint(std::move(endpoint)));
    }

    const auto operate = [](std::vector<uint64_t> subjects, std::vector<Target> targets = {},
                            AuthMode mode = AuthMode::CASE) {
        return ACLEntry{1, Privilege::Operate, mode, std::move(subjects), std::move(targets)};
    };
    const ACLEntry proxy{1, Privilege::ProxyView, AuthMode::CASE, {}, {}};
    const ACLEntry manage{1, Privilege::Manage, AuthMode::CASE, {}, {}};
    const dm::Subject seven{AuthMode::CASE, 1, 7, {}};
    // The upper 16 bits are the tag, 5, and the lower 16 its version, 3. An entry for version 2 or
    // 3 of tag 5 therefore matches, and one for version 4 doesn't.
    const dm::Subject tagged{AuthMode::CASE, 1, 7, {0x00050003}};
    const dm::Subject group{AuthMode::Group, 1, 7, {}};
    const struct {
        const char* name;
        ACLEntry entry;
        dm::Subject subject;
        bool allowed;  // to operate cluster 6 on endpoint 2
    } cases[] = {
        {"anybody", operate({}), seven, true},
        {"of another fabric", operate({}), {AuthMode::CASE, 2, 7, {}}, false},
        {"in another way", operate({}), group, false},
        {"a group", operate({7}, {}, AuthMode::Group), group, true},
        {"one of several", operate({6, 7}), seven, true},
        {"somebody else", operate({6}), seven, false},
        {"a tag", operate({0xFFFFFFFD00050003}), tagged, true},
        {"a later version", operate({0xFFFFFFFD00050002}), tagged, true},
        {"an earlier version", operate({0xFFFFFFFD00050004}), tagged, false},
        {"another tag", operate({0xFFFFFFFD00040001}), tagged, false},
        {"this cluster", operate({}, {{.Cluster = 6}}), seven, true},
        {"this cluster elsewhere", operate({}, {{.Cluster = 6, .Endpoint = 1}}), seven, false},
        {"one of two targets", operate({}, {{.Cluster = 8}, {.Endpoint = 2}}), seven, true},
        {"all lamps", operate({}, {{.DeviceType = 0x0100}}), seven, true},
        {"all others", operate({}, {{.DeviceType = 0x0016}}), seven, false},
        {"too small a right", proxy, seven, false},
        {"a greater right", manage, seven, true},
    };
    for (const auto& c : cases) {
        State state = home.Kept;
        state.ACL = {c.entry};
        const auto device =
            *Device::Create({.Attestation = *attest::BuiltIn(), .Node = node}, home.Clock, state);
        EXPECT_EQ(device->Allowed(c.subject, 2, 6, Privilege::Operate), c.allowed) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::device
