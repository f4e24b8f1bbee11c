/*
 * Sends sealed group messages through a simulated node and checks which session the handler sees
 * or which reason is logged for dropping them. A letter describes one message, and its defaults
 * suit the first key of the fixture. The messages of a test go to the same node, so the counters
 * left by earlier ones decide what happens to later ones.
 */
#include <gtest/gtest.h>

#include "matter/transport/simulation_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::transport {
namespace {

const message::Key one{1};
const message::Key two{2};

struct letter {
    message::Key key = one;
    uint64_t source = 7;
    uint16_t group = 0x0102;
    uint32_t counter = 100;
    bool needsAck = false;
    bool control = false;

    Bytes seal() const {
        return *message::Cipher(key).Seal(
            {.SessionID = message::GroupSessionID(key),
             .SessionType = message::SessionType::Group,
             .Privacy = !control,
             .Control = control,
             .MessageCounter = counter,
             .Source = source,
             .DestGroup = group},
            source, {.Initiator = true, .NeedsAck = needsAck, .Opcode = 8, .ProtocolID = 1},
            Bytes{0x15, 0x18});
    }
};

class Groups : public testing::Test {
protected:
    Groups() {
        node.handler = [this](const Message& message) { received.push_back(message); };
        // Fabrics 1 and 2 both have group 0x0102 but under different keys, so the fabric in the
        // result shows which key opened a message. Fabric 3 has a key without groups.
        keys({{.FabricIndex = 1, .Key = one, .Groups = {0x0102}},
              {.FabricIndex = 2, .Key = two, .Groups = {0x0102, 0x0103}},
              {.FabricIndex = 3, .Key = {3}}});
    }

    // Replaces the whole set: a fabric that isn't in `next` loses its keys and the counters of its
    // senders.
    void keys(const std::vector<GroupKey>& next) {
        node.step([&] { node.core.groups.set(groupKeys(next)); });
    }

    // Sends a message to the node. Gives the session that the handler gets, or the reason for
    // dropping it.
    std::string send(const letter& sent) {
        // Cleared so that the result is about this message alone. A duplicate leaves neither a
        // message nor a log line, which gives an empty string.
        received.clear();
        node.log.Take();
        node.step([&] { node.core.receive(sent.seal(), {net::Address::Loopback4(), 9}); });
        // Gives the handler time to run before `received` is read.
        world.run(std::chrono::seconds(1));
        if (!received.empty()) return received.back().Session->String();
        return node.log.Lines().empty()
                   ? ""
                   : node.log.Last().substr(std::string("transport: drop: ").size());
    }

    simulation world;
    simulatedNode& node = world.add("node");
    std::vector<Message> received;
};

TEST_F(Groups, Receive) {
    const struct {
        const char* name;
        letter sent;
        std::string want;
    } cases[] = {
        {"first fabric",
         {},
         "group 258 message from node 0000000000000007 (fabric 1) via 127.0.0.1:9"},
        {"twice", {}, ""},
        {"older than the first",
         {.counter = 99},
         "group 258 message from node 0000000000000007 (fabric 1) via 127.0.0.1:9"},
        {"second fabric",
         {.key = two, .group = 0x0103},
         "group 259 message from node 0000000000000007 (fabric 2) via 127.0.0.1:9"},
        {"a group without the key",
         {.group = 0x0103, .counter = 101},
         Format("group session {:#06x}: no key opens it for its group",
                message::GroupSessionID(one))},
        {"a key without groups",
         {.key = {3}},
         Format("group session {:#06x}: no key", message::GroupSessionID({3}))},
        {"wants an acknowledgement",
         {.counter = 102, .needsAck = true},
         "group message asks for an acknowledgement"},
        {"control message",
         {.counter = 103, .control = true},
         "group message in the control counter space (MCSP is not supported)"},
    };
    // The order matters. The first case uses counter 100 and "twice" repeats it. Then 99 is
    // accepted, being older but not seen before. Node 7 on fabric 2 may use 100 again, since each
    // fabric has its own senders.
    for (const auto& c : cases) EXPECT_EQ(send(c.sent), c.want) << c.name;
    EXPECT_EQ(node.stats.duplicates, 1);
    EXPECT_EQ(node.stats.sent, 0);

    // The messages dropped before don't keep a later one from the same sender out.
    ASSERT_NE(send({.counter = 104}), "");
    EXPECT_EQ(received[0].Payload, (Bytes{0x15, 0x18}));
    EXPECT_EQ(kit::Show(received[0].Reply(1, {})), std::string(ErrGroupNoExchange.Text));
    EXPECT_EQ(received[0].Session->NewExchange().error().Text(), ErrGroupNoExchange.Text);
}

TEST_F(Groups, SendersAreFewAndForgottenWithTheirFabric) {
    for (uint64_t node = 1; node <= 16; node++) ASSERT_NE(send({.source = node}), "");
    EXPECT_EQ(send({.source = 17}), "group message: too many senders on fabric 1");
    // The limit is for each fabric, so node 17 still finds a place on fabric 2.
    EXPECT_NE(send({.key = two, .source = 17}).find("(fabric 2)"), std::string::npos);
    EXPECT_EQ(send({.source = 16}), "");  // known, and a duplicate

    // Fabric 1 is missing here, so its senders are forgotten. When it comes back, counter 100 from
    // node 16 is a first message again and no duplicate.
    keys({{.FabricIndex = 2, .Key = two, .Groups = {0x0102}}});
    keys({{.FabricIndex = 1, .Key = one, .Groups = {0x0102}}});
    EXPECT_NE(send({.source = 16}), "");
}

TEST(GroupAddress, Text) {
    EXPECT_EQ(GroupMulticastAddr(0x0102030405060708, 0x1234).Text(),
              "ff35:40:fd01:203:405:607:800:1234");
}

}  // namespace
}  // namespace tarnwel::transport
