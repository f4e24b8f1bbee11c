/*
 * Plays handshakes through on a simulated network and checks what they leave behind: sessions, log
 * lines, counters and alarms. Time passes in `world.run`, and `world.fate` gives one delay for
 * each copy of a packet that shall arrive, so an empty list loses the packet. Whole nodes from
 * `world.add` handshake with each other over that network. A `stranger` instead hands its messages
 * straight to the node, without delay or loss, and reads the answers from `world.last`.
 */
#include <gtest/gtest.h>

#include "matter/transport/simulation_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::transport {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

// A peer that begins handshakes as node `beginner`, sends whatever the test wants, and acknowledges
// the node's messages.
class stranger {
public:
    stranger(simulation& world, simulatedNode& victim, uint64_t beginner, uint32_t counter = 1)
        : world(world), victim(victim), beginner(beginner), counter(counter) {}

    // Sends an invalid message, and never acknowledges the answer.
    void mumble() { send({.Initiator = true, .Opcode = 0x30, .ExchangeID = 1}, {}); }

    void say(uint8_t opcode, uint16_t exchange = 1, uint16_t protocolID = 0) {
        const auto sent = victim.stats.sent.load();
        send(
            {.Initiator = true, .Opcode = opcode, .ExchangeID = exchange, .ProtocolID = protocolID},
            {9, 0, 0});
        // Without an answer there is nothing to acknowledge, and `world.last` would hold some
        // older packet or none.
        if (victim.stats.sent == sent) return;
        acknowledge(0x10, exchange);
    }

    // Acknowledges the node's last message with a message of its own.
    void acknowledge(uint8_t opcode, uint16_t exchange = 1) {
        // Must be decoded before the node sends again and replaces `world.last`. The header below
        // is complete before `send` runs, so the order is right.
        ByteView answer = world.last.octets;
        send({.Initiator = true,
              .Opcode = opcode,
              .ExchangeID = exchange,
              .AckCounter = message::DecodeHeader(answer)->MessageCounter},
             {9, 0, 0});
    }

private:
    void send(const message::ProtocolHeader& header, const Bytes& payload) {
        const auto octets =
            inTheClear({.MessageCounter = counter++, .Source = beginner}, header, payload);
        victim.step([&] { victim.core.receive(octets, {net::Address::Loopback4(), 9}); });
    }

    simulation& world;
    simulatedNode& victim;
    const uint64_t beginner;
    uint32_t counter;
};

TEST(Handshakes, Establish) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    std::shared_ptr<Session> opened;
    server.onSession = [&](const auto& session) { opened = session; };
    const auto promise = client.call(server);
    world.run(seconds(10));
    const auto session = **promise->TryPop();
    // Each side has its own ID for the session, so the client's is the server's `PeerSessionID`
    // and the other way round. 15A5 is hexadecimal for 5541, the server's node ID and also its
    // port; the client is node 5540.
    EXPECT_EQ(session->String(), Format("CASE session {} (peer {}, node 00000000000015A5) with "
                                        "127.0.0.1:5541",
                                        opened->PeerSessionID, opened->LocalSessionID));
    EXPECT_EQ(opened->PeerNodeID, 5540U);
    EXPECT_EQ(opened->FabricIndex(), 1);
    EXPECT_EQ(server.log.Count("transport: CASE session "), 1U);
    EXPECT_EQ(client.stats.dropped + server.stats.dropped, 0);
    EXPECT_FALSE(client.shared.alarms.next() || server.shared.alarms.next());
    // Each side encrypts with the key that the other uses to decrypt.
    server.handler = [](const Message& message) { EXPECT_TRUE(message.Reply(2, {})); };
    const auto exchange = *session->NewExchange();
    ASSERT_TRUE(exchange->Send(1, 1, {}));
    world.run(seconds(1));
    EXPECT_TRUE(exchange->Receive(Context::Root(world.clock)));
}

TEST(Handshakes, SurviveABadNetwork) {
    int established = 0;
    for (uint64_t seed = 1; seed <= 300; seed++) {
        simulation world(seed);
        auto& client = world.add("client");
        auto& server = world.add("server");
        kit::SeededRandom chance(seed);
        world.fate = [&](const simulation::packet&) {
            std::vector<Duration> copies;
            // Zero to three copies, each up to 299 ms late: the packet may be lost, doubled or
            // overtaken by a later one.
            for (auto left = chance.Below(4); left > 0; left--) {
                copies.push_back(milliseconds(chance.Below(300)));
            }
            return copies;
        };
        const auto promise = client.call(server);
        world.run(seconds(100));
        const auto outcome = promise->TryPop();
        const bool opened = outcome && outcome->has_value();
        established += opened ? 1 : 0;
        EXPECT_FALSE(client.shared.alarms.next() || server.shared.alarms.next()) << "seed " << seed;
        EXPECT_EQ(client.core.sessions.list()->size(), opened ? 1U : 0U);
    }
    // At most 9 of the 300 runs may fail, since enough losses in a row defeat even repeated
    // messages.
    EXPECT_GT(established, 290);
}

// The peer repeats its last message. Without an acknowledgement it would give the session up.
TEST(Handshakes, LastAcknowledgementIsLost) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    int sent = 0;
    // The fifth packet gets an empty list and is lost; every other one gets a single copy after 1
    // ms.
    world.fate = [&](const simulation::packet&) {
        return std::vector<Duration>(++sent == 5 ? 0 : 1, milliseconds(1));
    };
    ASSERT_TRUE(world.connect(client, server));
    // Gives the server time to miss the acknowledgement and repeat its message once. The client
    // must still know the finished handshake then, or the repeat would go unacknowledged too.
    world.run(seconds(10));
    EXPECT_EQ(server.stats.retransmissions, 1);
    EXPECT_EQ(server.log.Count("no ack"), 0U);
}

// Each string is a whole datagram with its numbers in little-endian order. The first byte tells
// which node IDs follow the counter: 04 a source, 01 a destination, 05 both. In the last case 0700
// is therefore session 7, and the counter 01000000 is followed directly by the final 00.
TEST(Handshakes, Refuse) {
    const struct {
        const char* name;
        const char* datagram;  // after the flags and the session ID
        const char* want;
    } cases[] = {
        {"no node at all", "00 0000 00 01000000 01 20 0100 0000",
         "unsecured message needs exactly one node ID"},
        {"both nodes", "05 0000 00 01000000 0100000000000000 0200000000000000 01 20 0100 0000",
         "unsecured message needs exactly one node ID"},
        {"an answer to nothing", "01 0000 00 01000000 0200000000000000 00 31 0100 0000",
         "unsecured message for an unknown initiator"},
        {"not the start of a handshake", "04 0000 00 01000000 0100000000000000 01 22 0100 0000",
         "unsecured message outside PASE and CASE"},
        {"of another vendor", "04 0000 00 01000000 0100000000000000 11 20 0100 F1FF 0000",
         "unsecured message outside PASE and CASE"},
        {"not from the side that began", "04 0000 00 01000000 0100000000000000 00 20 0100 0000",
         "unsecured message outside PASE and CASE"},
        {"cut short", "04 0000 00 01000000 0100000000000000 01 20 01", "message: truncated"},
        {"an unknown session", "00 0700 00 01000000 00", "unknown session 7"},
    };
    for (const auto& c : cases) {
        simulation world;
        auto& node = world.add("node");
        node.step([&] { node.core.receive(kit::FromHex(c.datagram), {}); });
        EXPECT_EQ(node.stats.dropped, 1) << c.name;
        ASSERT_FALSE(node.log.Lines().empty()) << c.name;
        EXPECT_EQ(node.log.Last(), std::string("transport: drop: ") + c.want) << c.name;
    }
}

TEST(Handshakes, ClosedWindow) {
    simulation world;
    auto& node = world.add("node");
    node.windowOpen = false;
    // With the window closed, the opcode that begins PASE is refused like one that begins nothing.
    // The refusal sends no packet, so `say` stops there and the drop stays the last log line.
    stranger(world, node, 1).say(0x20);
    EXPECT_EQ(node.log.Last(), "transport: drop: unsecured message outside PASE and CASE");
}

TEST(Handshakes, WrongMessagesOfAKnownPeer) {
    simulation world;
    auto& node = world.add("node");
    stranger peer(world, node, 1);
    peer.say(0x30);
    // From an unknown peer this opcode is dropped as outside PASE and CASE, as `Refuse` shows.
    // This peer is already known by its 0x30, so it gets another reason, even on a new exchange.
    peer.say(0x22, 2);
    EXPECT_EQ(node.log.Last(), "transport: drop: unexpected secure channel opcode 0x22");
    peer.say(0x32, 1, 1);
    EXPECT_EQ(node.log.Last(),
              "transport: drop: unsecured message outside the secure channel protocol");
    // The exchange has ended and can't become a new handshake.
    const auto lines = node.log.Lines().size();
    peer.say(0x30);
    EXPECT_EQ(node.log.Lines().size(), lines);
}

// Otherwise it would need no place, and could try passcodes without a pause.
TEST(Handshakes, ACalledPeerCannotBeginAHandshakeUnderThatNumber) {
    simulation world;
    auto& node = world.add("node");
    world.fate = [](const simulation::packet&) { return std::vector<Duration>(); };
    node.call(world.add("called"));
    ByteView call = world.last.octets;
    // The call was lost but is still open, and its `Source` is the random number that the node
    // chose for it. As the destination, that number ties the request to the call, while
    // `Initiator` asks for a new handshake.
    const message::Header head{.DestNode = message::DecodeHeader(call)->Source};
    const auto request =
        inTheClear(head, {.Initiator = true, .Opcode = 0x20, .ExchangeID = 1}, Bytes{9, 0, 0});
    node.step([&] { node.core.receive(request, {}); });
    EXPECT_EQ(node.log.Count("transport: drop: unexpected secure channel opcode 0x20"), 1U);
    EXPECT_EQ(node.stats.sent, 1);
}

TEST(Handshakes, NoSessionIDIsFree) {
    simulation world;
    auto& friendly = world.add("friendly");
    auto& node = world.add("node");
    std::vector<sessionIDs::taken> all;
    while (auto id = node.shared.ids.take(node.shared.random)) all.push_back(*std::move(id));
    stranger(world, node, 1).say(0x30);
    EXPECT_EQ(node.log.Count("transport: all session IDs are in use"), 1U);
    EXPECT_FALSE(world.connect(node, friendly));

    // One free ID is enough, since every end of a handshake releases it.
    all.pop_back();
    stranger(world, node, 2).mumble();
    stranger(world, node, 3).say(0x30);
    // Longer than a silent peer keeps its place, so whatever the strangers left is gone and the
    // single ID must be free again.
    world.run(seconds(61));
    const auto session = world.connect(friendly, node);
    ASSERT_TRUE(session);
    session->Close();
    world.run(seconds(1));
    EXPECT_TRUE(world.connect(friendly, node));
    EXPECT_EQ(node.log.Count("transport: all session IDs are in use"), 1U);
}

// Strangers begin handshakes, each as a new node, and never continue. Other handshakes succeed,
// even if their peers take a quarter of a second for each step.
TEST(Handshakes, AFloodKeepsNobodyOut) {
    for (const bool manyAddresses : {false, true}) {
        simulation world;
        auto& friendly = world.add("friendly");
        auto& node = world.add("node");
        world.fate = [&](const simulation::packet& sent) {
            const bool known = sent.to == friendly.at || sent.to == node.at;
            return std::vector<Duration>(known ? 1 : 0, milliseconds(250));
        };
        uint64_t begun = 1000;
        const auto flood = [&](int handshakes) {
            for (int i = 0; i < handshakes; i++) {
                const uint8_t opcode = ++begun % 2 == 0 ? 0x20 : 0x30;
                const auto octets = inTheClear(
                    {.MessageCounter = 1, .Source = begun},
                    {.Initiator = true, .Opcode = opcode, .ExchangeID = 1}, Bytes{9, 0, 0});
                Bytes host{10, 0, 0, 1};
                if (manyAddresses) host = {10, 0, uint8_t(begun >> 8), uint8_t(begun)};
                node.step([&] { node.core.receive(octets, {net::Address::FromOctets(host), 9}); });
                world.run(milliseconds(5));
            }
        };
        // One stranger every 5 ms makes 1.5 s of flood before the friendly calls and 2 s after
        // them. At 250 ms for each packet, those 2 s allow eight packets one after another, and
        // both handshakes must be complete when they end.
        flood(300);
        const auto byCASE = friendly.call(node);
        const auto byPASE = friendly.call(node, true);
        flood(400);
        for (const auto& promise : {byCASE, byPASE}) {
            const auto outcome = promise->TryPop();
            EXPECT_TRUE(outcome && *outcome) << manyAddresses;
        }
    }
}

TEST(Handshakes, SilentPeersLoseTheirPlaces) {
    simulation world;
    auto& node = world.add("node");
    stranger(world, node, 1).say(0x20);
    // The stranger's messages all came before the clock moved, so the limit for silence lies
    // between 59 and 61 seconds after the last one.
    world.run(seconds(59));
    EXPECT_EQ(node.log.Count("PASE failed"), 0U);
    world.run(seconds(2));
    EXPECT_EQ(node.log.Count("PASE failed: transport: nothing more came from the peer"), 1U);
    EXPECT_FALSE(node.shared.alarms.next());
}

TEST(Handshakes, NonsenseTakesNoPlace) {
    simulation world;
    auto& node = world.add("node");
    auto& friendly = world.add("friendly");
    for (uint64_t i = 1; i <= 1000; i++) stranger(world, node, i).mumble();
    EXPECT_EQ(node.log.Count("too many"), 0U);
    EXPECT_LE(node.log.Lines().size(), 21U);
    EXPECT_TRUE(world.connect(friendly, node));
    // The answers to the strangers were never acknowledged. Their repeats must have ended by now
    // and left no alarm.
    world.run(seconds(60));
    EXPECT_FALSE(node.shared.alarms.next());
}

TEST(Handshakes, GuessingIsSlow) {
    simulation world;
    auto& guesser = world.add("guesser");
    auto& node = world.add("node");
    // Tells three results apart: the passcode was accepted, it was refused, or nothing has come
    // after a second.
    const auto attempt = [&](bool wrong) {
        const auto promise = guesser.call(node, true, wrong);
        world.run(seconds(1));
        const auto outcome = promise->TryPop();
        return outcome ? kit::Show(outcome->has_value()) : "no answer";
    };
    for (int i = 0; i < 19; i++) ASSERT_EQ(attempt(true), "false");
    EXPECT_EQ(attempt(false), "true");  // counting starts again here
    for (int i = 0; i < 19; i++) ASSERT_EQ(attempt(true), "false");

    // Stopping after the answer that reveals the result also counts as an attempt.
    stranger quiet(world, node, 1);
    // This makes 19 + 1 = 20 attempts. If it did not count, the correct passcode below would be
    // the twentieth attempt and succeed, as it did above.
    quiet.say(0x20);
    quiet.say(0x22);
    EXPECT_EQ(attempt(false), "no answer");
    world.run(seconds(61));
    EXPECT_EQ(node.log.Count("too many attempts with a wrong passcode"), 1U);
    EXPECT_TRUE(world.connect(guesser, node)) << "CASE goes on";
    world.run(std::chrono::minutes(5));
    EXPECT_EQ(attempt(false), "true");
}

// The next attempt begins with the very message that acknowledges the end of the last one.
TEST(Handshakes, GuessingIsSlowOnOneExchangeToo) {
    simulation world;
    auto& node = world.add("node");
    stranger guesser(world, node, 1);
    guesser.say(0x20);
    // Each round is one failed attempt: the first 0x22 is answered, the second fails the
    // handshake, and 0x20 acknowledges that and begins the next. Each of the three gets one
    // packet. The test never calls `world.run`, so no repeats add to the count.
    for (int i = 0; i < 20; i++) {
        const auto sent = node.stats.sent.load();
        guesser.acknowledge(0x22);
        guesser.acknowledge(0x22);  // instead of the proof
        guesser.acknowledge(0x20);
        EXPECT_EQ(node.stats.sent - sent, 3) << i;
    }
    // The last round has already begun attempt 21, and its 0x20 was answered. The limit takes hold
    // at 0x22, whose answer would reveal whether a passcode is right.
    const auto sent = node.stats.sent.load();
    guesser.acknowledge(0x22);
    EXPECT_EQ(node.stats.sent, sent);
}

}  // namespace
}  // namespace tarnwel::transport
