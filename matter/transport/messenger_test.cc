/*
 * Checks the waits between repetitions by their numbers, then whole exchanges between two nodes on
 * a simulated network and clock. Most of these tests connect a client to a server, send on a new
 * exchange and let time pass with `run`. `fate` decides what happens to a packet by returning one
 * delay for each copy to deliver, so an empty list loses it. The results are read from the
 * transcript, the logs and counters, and what `Send` and `Receive` return.
 */
#include "matter/transport/messenger.h"

#include <gtest/gtest.h>

#include <set>

#include "matter/transport/simulation_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::transport {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

std::string join(const std::vector<std::string>& lines) {
    std::string all;
    for (const auto& line : lines) all += (all.empty() ? "" : " | ") + line;
    return all;
}

// The first two waits are equal, and each later one is 1.6 times as long. For 500 ms the margin
// makes 550, and after three resends 550 * 2.56 = 1408.
TEST(Resend, Waits) {
    const auto ms = [](Duration time) {
        return std::chrono::duration_cast<milliseconds>(time).count();
    };
    const struct {
        int resends;
        int64_t awake[2];  // with the smallest and the largest spread, in ms
        int64_t asleep;
    } cases[] = {
        {0, {330, 412}, 550},   {1, {330, 412}, 550},    {2, {528, 659}, 880},
        {3, {844, 1054}, 1408}, {4, {1351, 1687}, 2252},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ms(resendWait(milliseconds(300), c.resends, 0)), c.awake[0]) << c.resends;
        // The largest random byte adds 255/1024 of the wait: 528 becomes 659.
        EXPECT_EQ(ms(resendWait(milliseconds(300), c.resends, 255)), c.awake[1]) << c.resends;
        EXPECT_EQ(ms(resendWait(milliseconds(500), c.resends, 0)), c.asleep) << c.resends;
    }
}

TEST(Resend, Interval) {
    const auto interval = [](std::optional<pase::SessionParams> peer,
                             std::optional<Duration> silence) {
        return resendInterval(pase::DefaultParams, peer, silence) / milliseconds(1);
    };
    EXPECT_EQ(interval({}, {}), 500);  // never heard
    EXPECT_EQ(interval({}, milliseconds(3999)), 300);
    // The threshold itself is no longer awake, one millisecond less is.
    EXPECT_EQ(interval({}, milliseconds(4000)), 500);
    const pase::SessionParams partly{.ActiveInterval = 1000};  // the rest is this node's
    EXPECT_EQ(interval(partly, milliseconds(0)), 1000);
    EXPECT_EQ(interval(partly, seconds(5)), 500);
    // This node's threshold of 4000 would call the peer awake after 100 ms. Its own threshold of
    // 100 doesn't, so this shows whose counts.
    const pase::SessionParams sleepy{.IdleInterval = 9000, .ActiveThreshold = 100};
    EXPECT_EQ(interval(sleepy, milliseconds(100)), 9000);
}

// Each side's messages when a client sends a request and the server handles it as the case says.
TEST(Messenger, Acknowledgements) {
    struct hands {
        simulation& world;
        std::vector<Message> held;
        std::vector<std::shared_ptr<Exchange>> kept;
    };
    // In `want`, R marks a message that asks for an acknowledgement and ack one that carries it. A
    // line with ack alone is a message that does nothing else.
    const struct {
        const char* name;
        void (*server)(const Message&, hands&);
        const char* want;
    } cases[] = {
        {"an answer carries the acknowledgement",
         [](const Message& message, hands&) { EXPECT_TRUE(message.Reply(2, {})); },
         "client: 0x1 R | server: 0x2 R ack | client: ack"},
        {"no answer: acknowledged when the handler returns", [](const Message&, hands&) {},
         "client: 0x1 R | server: ack"},
        {"kept open: acknowledged after 200 ms, alone",
         [](const Message& message, hands& all) { all.kept.push_back(*message.Exchange()); },
         "client: 0x1 R | server: ack"},
        {"kept open and closed: acknowledged at once",
         [](const Message& message, hands&) { (*message.Exchange())->Close(); },
         "client: 0x1 R | server: ack"},
        {"a second message while the first waits for its acknowledgement",
         [](const Message& message, hands&) {
             const auto exchange = *message.Exchange();
             EXPECT_TRUE(exchange->Send(1, 2, {}));
             // The client has neither acknowledged nor answered the first message yet, so a second
             // one is refused.
             EXPECT_EQ(kit::Show(exchange->Send(1, 3, {})), Error(ErrOutstanding).Text());
         },
         "client: 0x1 R | server: 0x2 R ack | client: ack"},
        {"an answer after the answer",
         [](const Message& message, hands&) {
             EXPECT_TRUE(message.Reply(2, {}));
             // `Reply` closes the exchange behind its message, so neither a second reply nor the
             // exchange itself can be had.
             EXPECT_EQ(kit::Show(message.Reply(3, {})), Error(ErrExchangeClosed).Text());
             EXPECT_FALSE(message.Exchange());
         },
         "client: 0x1 R | server: 0x2 R ack | client: ack"},
    };
    for (const auto& c : cases) {
        simulation world;
        auto& client = world.add("client");
        auto& server = world.add("server");
        const auto session = world.connect(client, server);
        ASSERT_TRUE(session);
        // Lives until the case ends, so an exchange that a handler puts into `kept` stays open
        // after the handler has returned.
        hands all{world, {}, {}};
        server.handler = [&](const Message& message) { c.server(message, all); };
        {
            // The block ends the client's hold on the exchange after one second. The time after it
            // shows whether anything more is sent, such as a needless repetition.
            const auto exchange = *session->NewExchange();
            ASSERT_TRUE(exchange->Send(1, 1, {}));
            world.run(seconds(1));
        }
        world.run(seconds(10));
        EXPECT_EQ(join(world.transcript), c.want) << c.name;
    }
}

TEST(Messenger, AnswerAfterTheHandler) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    std::optional<Message> late;
    // Only the message is kept, not its exchange, so the exchange closes when the handler returns.
    server.handler = [&](const Message& message) { late = message; };
    const auto exchange = *session->NewExchange();
    ASSERT_TRUE(exchange->Send(1, 1, {}));
    world.run(seconds(1));
    EXPECT_EQ(kit::Show(late->Reply(2, {})), Error(ErrExchangeClosed).Text());
    EXPECT_EQ(late->Exchange().error().Text(), Error(ErrExchangeClosed).Text());
}

TEST(Messenger, GivesUpAfterFourRepetitions) {
    simulation world;
    auto& client = world.add("client");
    const auto session = world.connect(client, world.add("server"));
    std::set<Bytes> datagrams;
    int sent = 0;
    // Set after the handshake, so only the request and its repetitions are counted. All of them
    // are lost.
    world.fate = [&](const simulation::packet& packet) {
        datagrams.insert(packet.octets);
        sent++;
        return std::vector<Duration>{};
    };
    const auto exchange = *session->NewExchange();
    ASSERT_TRUE(exchange->Send(1, 1, {}));
    // Until the third repetition, the peer was heard less than 4 s ago.
    world.run(milliseconds(330 + 330 + 528 + 844 + 1351 - 1));
    EXPECT_FALSE(client.log.Lines().empty());
    // The time so far is one millisecond less than the five waits without any random spread, 3383
    // ms, so the client can't have given up yet.
    const auto before = client.log.Lines().size();
    // With the largest spread the five waits take 412 + 412 + 659 + 1054 + 1687 = 4224 ms, which
    // is over well within these three seconds.
    world.run(seconds(3));
    // The first sending and `maxResends` repetitions.
    EXPECT_EQ(sent, 5);
    EXPECT_EQ(datagrams.size(), 1U);  // all are repetitions of the first
    EXPECT_EQ(client.log.Lines().size(), before + 1);
    EXPECT_EQ(client.log.Last().find("transport: no ack from 127.0.0.1:5541 for message "), 0U);
    EXPECT_EQ(kit::Show(exchange->Receive(Context::Root(world.clock)).error().Text()),
              Error(ErrNoAck).Text());
    // The reason goes to whoever receives. A later `Send` only learns that the exchange is closed.
    EXPECT_EQ(kit::Show(exchange->Send(1, 1, {})), Error(ErrExchangeClosed).Text());
}

// The peer answers late. Its separate acknowledgement was lost, but the answer replaces it.
TEST(Messenger, AnswerStandsForLostAcknowledgement) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    std::shared_ptr<Exchange> kept;
    // Holding the exchange makes the server acknowledge separately after 200 ms, which is the
    // packet that has to get lost.
    server.handler = [&](const Message& message) { kept = *message.Exchange(); };
    const auto exchange = *session->NewExchange();
    ASSERT_TRUE(exchange->Send(1, 1, {}));
    world.fate = [&](const simulation::packet& packet) {
        if (packet.from == server.at) return std::vector<Duration>{};
        return std::vector<Duration>{milliseconds(1)};
    };
    // Long enough for the acknowledgement at 200 ms to be sent and lost, but too short for the
    // client's first repetition, which comes after 330 ms at the earliest.
    world.run(milliseconds(250));
    world.fate = nullptr;
    // The server has used up its pending acknowledgement, so this message doesn't carry one.
    ASSERT_TRUE(kept->Send(1, 2, {}));
    world.run(milliseconds(10));
    EXPECT_TRUE(exchange->Receive(Context::Root(world.clock)));
    // The first message is still unacknowledged here. Without the `answered` mark this would be
    // `ErrOutstanding`.
    EXPECT_EQ(kit::Show(exchange->Send(1, 3, {})), "ok");
}

TEST(Messenger, InboxHoldsEightMessages) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    std::shared_ptr<Exchange> kept;
    server.handler = [&](const Message& message) { kept = *message.Exchange(); };
    const auto exchange = *session->NewExchange();
    for (uint8_t i = 0; i < 10; i++) {  // the first goes to the handler
        ASSERT_TRUE(exchange->Send(1, i, {}));
        // Gives the server time to acknowledge after its 200 ms. Otherwise the next `Send` would
        // be refused.
        world.run(seconds(1));
    }
    // Message 0 goes to the handler, 1 to 8 fill the inbox, and 9 finds no room.
    EXPECT_EQ(server.stats.dropped, 1);
    EXPECT_NE(server.log.Last().find(": inbox full"), std::string::npos);
    const auto context = Context::Root(world.clock);
    for (uint8_t i = 1; i < 9; i++) EXPECT_EQ(kept->Receive(context)->Opcode, i);
}

// Its messages would go to whoever waits there.
TEST(Messenger, ANewExchangeIsNoneOnWhichThePeerStillWaits) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    std::vector<std::shared_ptr<Exchange>> waiting;
    server.handler = [&](const Message& message) { waiting.push_back(*message.Exchange()); };
    constexpr size_t many = 1000;
    for (size_t i = 0; i < many; i++) {
        // The client drops its exchange at once while the server holds on to its own. If an ID
        // came back, the message would join the old exchange, the handler wouldn't be called, and
        // `waiting` would end up short.
        ASSERT_TRUE((*session->NewExchange())->Send(1, 1, {}));
        world.run(milliseconds(300));
    }
    EXPECT_EQ(waiting.size(), many);
}

// The network loses, duplicates and delays many messages. Each request is still handled once, even
// if the client is told that it failed, and nothing is left over.
TEST(Messenger, BadNetwork) {
    for (uint64_t seed = 1; seed <= 300; seed++) {
        // The seed settles both the world and the losses, so a failure can be repeated from the
        // number in its message.
        simulation world(seed);
        auto& client = world.add("client");
        auto& server = world.add("server");
        const auto session = world.connect(client, server);
        ASSERT_TRUE(session);
        kit::SeededRandom chance(seed);
        world.fate = [&](const simulation::packet&) {
            std::vector<Duration> copies;
            for (auto left = chance.Below(4); left > 0; left--) {  // none in a quarter of the cases
                // Delays differ by up to 300 ms, so packets also overtake each other.
                copies.push_back(milliseconds(chance.Below(300)));
            }
            return copies;
        };

        // A multiset, since a plain set would hide that a request was handled twice.
        std::multiset<Bytes> handled;
        server.handler = [&](const Message& message) {
            handled.insert(message.Payload);
            // Requests 0, 4, 8, 12 and 16 get no answer, so the bare acknowledgement is tested
            // too.
            if (message.Payload[0] % 4 != 0) (void)message.Reply(2, message.Payload);
        };
        std::vector<std::shared_ptr<Exchange>> asked;
        for (uint8_t i = 0; i < 20; i++) {
            asked.push_back(*session->NewExchange());
            ASSERT_TRUE(asked.back()->Send(1, 1, Bytes{i}));
            // The pauses are often shorter than the repetitions take, so several exchanges are
            // under way together.
            world.run(milliseconds(chance.Below(2000)));
        }
        world.run(seconds(30));

        for (uint8_t i = 0; i < 20; i++) {
            // Not exactly one, because all five sendings of a request can be lost.
            EXPECT_LE(handled.count({i}), 1U) << "seed " << seed;
            // This context has no time left, so `Receive` takes what has already come and doesn't
            // wait on a clock that stands still.
            const Scope over(Context::Root(world.clock), Duration(0));
            world.clock.Advance(Duration(0));
            const auto answer = asked[i]->Receive(over);
            if (answer) EXPECT_EQ(answer->Payload, Bytes{i}) << "seed " << seed;
            // A request without an answer that wasn't given up was one that gets no answer.
            if (!answer && !Is(answer.error(), ErrNoAck)) {
                // The client wasn't told of a missing acknowledgement, so the request must have
                // arrived.
                EXPECT_EQ(handled.count({i}), 1U) << "seed " << seed;
            }
        }
        asked.clear();
        world.run(seconds(30));
        for (const auto& node : world.nodes) {
            // A set alarm would mean that some exchange still waits to acknowledge or to repeat.
            EXPECT_FALSE(node->shared.alarms.next()) << "seed " << seed;
        }
    }
}

}  // namespace
}  // namespace tarnwel::transport
