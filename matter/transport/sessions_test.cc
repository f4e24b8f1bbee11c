/*
 * Tests the life of sessions between simulated nodes: closing from either side, closing while an
 * answer is still unacknowledged, making room when a fabric has too many, and reserving local IDs.
 * Most tests connect a client to a server, act on handles and then call world.run, since posted
 * work, packets and alarms make progress only there. Results are read from the published session
 * lists, the lifetimes and the transcript.
 */
#include <gtest/gtest.h>

#include "matter/transport/simulation_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::transport {
namespace {

using std::chrono::seconds;

TEST(Sessions, Close) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    const auto exchange = *session->NewExchange();
    bool told = false;
    const EndHook hook(session->Lifetime(), [&] { told = true; });

    session->Close();
    // A second close must do no harm: by the time it runs, the first has already removed the
    // session.
    session->Close();
    world.run(seconds(1));
    EXPECT_TRUE(told);
    EXPECT_EQ(client.log.Last(), Format("transport: session {} closed", session->LocalSessionID));
    EXPECT_TRUE(client.core.sessions.list()->empty());
    const std::string closed(ErrNodeClosed.Text);
    // The exchange was open when the session closed, so close() failed it with ErrNodeClosed,
    // which Receive returns without waiting.
    EXPECT_EQ(exchange->Receive(Context::Root(world.clock)).error().Text(), closed);
    EXPECT_EQ(kit::Show(exchange->Send(1, 1, {})), closed);
    EXPECT_EQ(session->NewExchange().error().Text(), closed);
    // No alarm is left, so nothing is still waiting to be repeated.
    EXPECT_FALSE(client.shared.alarms.next());
}

// The last answer arrives, though the network loses it at first. Only then is the peer told of the
// close.
TEST(Sessions, CloseAfterAnAnswer) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    server.handler = [](const Message& message) {
        ASSERT_TRUE(message.Reply(9, {}));
        message.Session->Close();
        EXPECT_FALSE(message.Session->Lifetime().Ended()) << "it does not wait";
    };
    const auto exchange = *session->NewExchange();
    ASSERT_TRUE(exchange->Send(1, 8, {}));
    int lost = 0;
    world.fate = [&](const simulation::packet& packet) {
        // The first two packets from the server are lost, which includes its answer. An empty list
        // of delays means that no copy arrives.
        const bool loses = packet.from == server.at && lost++ < 2;
        return std::vector<Duration>(loses ? 0 : 1, std::chrono::milliseconds(1));
    };
    world.run(std::chrono::milliseconds(100));
    // The list leaves out sessions whose lifetime has ended, though the server's still repeats its
    // answer. The client has heard nothing and believes the session open.
    EXPECT_TRUE(server.core.sessions.list()->empty());
    EXPECT_FALSE(session->Lifetime().Ended());
    EXPECT_TRUE((*session->NewExchange())->Send(1, 8, {})) << "though nobody listens";

    world.run(seconds(20));
    // The answer arrived before the close and is read first, although the session has ended since.
    EXPECT_EQ(exchange->Receive(Context::Root(world.clock))->Opcode, 9);
    EXPECT_TRUE(session->Lifetime().Ended());
    EXPECT_FALSE(client.shared.alarms.next() || server.shared.alarms.next());
}

// A commissioner sends a command right after its handshake, but its window has closed meanwhile.
TEST(Sessions, NothingIsHandledAfterClose) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    int handled = 0;
    server.handler = [&](const Message& message) {
        handled++;
        message.Session->Close();
    };
    // Both messages arrive in the same millisecond and are queued for delivery before the handler
    // runs, so the second is already waiting when the first closes the session. The temporary
    // handles end their exchanges, but the messages still go out.
    for (int i = 0; i < 2; i++) ASSERT_TRUE((*session->NewExchange())->Send(1, 8, {}));
    world.run(seconds(1));
    EXPECT_EQ(handled, 1);
}

TEST(Sessions, PeerCloses) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    const auto session = world.connect(client, server);
    ASSERT_EQ(server.core.sessions.list()->size(), 1U);
    // Sends the close by hand, on an exchange and asking for an acknowledgement.
    ASSERT_TRUE((*session->NewExchange())->Send(0, 0x40, kit::FromHex("0000 00000000 0300")));
    world.run(seconds(1));
    EXPECT_TRUE(server.core.sessions.list()->empty());
    // The server acknowledges before it removes the session, and sends no close of its own.
    EXPECT_EQ(world.transcript, (std::vector<std::string>{"client: 0x40 R", "server: ack"}));
}

// A fabric may have 64 sessions. Of more, the one unused for longest is closed, unless it is
// needed.
TEST(Sessions, RoomForNewOnes) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    std::vector<std::shared_ptr<Session>> at;  // the server's sessions
    server.onSession = [&](const auto& session) { at.push_back(session); };
    std::vector<std::shared_ptr<Session>> opened;
    std::deque<SessionHold> all;  // keep the client from closing any by itself
    // Each connect takes a second of simulated time, so the sessions differ in age and at[0] is
    // the oldest.
    for (int i = 0; i < 64; i++) {
        opened.push_back(world.connect(client, server));
        all.emplace_back(opened.back());
    }
    const auto talk = [&](const std::shared_ptr<Session>& session) {
        const auto exchange = *session->NewExchange();
        ASSERT_TRUE(exchange->Send(1, 1, {}));
        world.run(seconds(1));
    };
    // The three oldest are protected in different ways: at[0] is held, at[1] has an open exchange
    // and at[2] has just been used. That leaves at[3] as the one to close.
    const SessionHold subscription(at[0]);
    const auto open = *at[1]->NewExchange();
    talk(opened[2]);

    const auto another = world.connect(client, server);
    ASSERT_TRUE(another);
    EXPECT_EQ(server.core.sessions.list()->size(), 64U);
    for (size_t i = 0; i < 4; i++) {
        EXPECT_EQ(at[i]->Lifetime().Ended(), i == 3) << i;
    }
    EXPECT_TRUE(opened[3]->Lifetime().Ended());
}

TEST(Sessions, ExcessOnesCloseWhenTheyAreNoLongerNeeded) {
    simulation world;
    auto& client = world.add("client");
    auto& server = world.add("server");
    std::deque<SessionHold> opened;
    std::deque<SessionHold> subscriptions;
    server.onSession = [&](const auto& session) { subscriptions.emplace_back(session); };
    // All 70 are held on both sides, so the limit of 64 can't be enforced yet.
    for (int i = 0; i < 70; i++) opened.emplace_back(world.connect(client, server));
    EXPECT_EQ(server.core.sessions.list()->size(), 70U);
    subscriptions.clear();
    // Releasing the holds closes nothing by itself. The next session makes 71, and the server then
    // closes seven.
    ASSERT_TRUE(world.connect(client, server));
    EXPECT_EQ(server.core.sessions.list()->size(), 64U);
}

TEST(Sessions, IDs) {
    kit::SeededRandom random(1);
    sessionIDs ids;
    std::vector<sessionIDs::taken> taken;
    std::vector<bool> seen(0x10000);
    // Moving an ID into the vector leaves the source empty, so destroying it doesn't free the
    // number.
    while (auto id = ids.take(random)) {
        ASSERT_FALSE(seen[**id]);
        seen[**id] = true;
        taken.push_back(*std::move(id));
    }
    // 0x10000 numbers without 0, which is never handed out, make 0xFFFF. Freeing one lets take()
    // succeed again.
    EXPECT_EQ(taken.size(), 0xFFFFU);
    EXPECT_FALSE(seen[0]);
    taken.pop_back();
    EXPECT_TRUE(ids.take(random));
}

}  // namespace
}  // namespace tarnwel::transport
