/*
 * Runs whole nodes against each other over loopback UDP sockets. A served object holds a socket, a
 * node and the thread that runs the node's event loop; a test opens sessions from one to another
 * and compares what both ends see. Without a handler of the test's own it echoes requests, so an
 * answer shows that a session works in both directions. The last test runs the event loop itself,
 * on a socket that fails.
 */
#include "matter/transport/node.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "base/wait.h"
#include "tests/kit/eventually.h"
#include "tests/kit/fabric/administrator.h"
#include "tests/kit/octets.h"

namespace tarnwel::transport {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr uint32_t passcode = 20202021;
const Bytes salt(16, 7);
constexpr uint32_t iterations = 1000;

// Fabrics made from the same administrator share its root, so their nodes can open CASE sessions
// with each other. Index is set by hand, as NewFabric isn't told one.
std::shared_ptr<const sigma::Fabric> join(const kit::Administrator& administrator, uint64_t node) {
    const auto key = crypto::P256Key::Generate();
    auto fabric = sigma::NewFabric(administrator.Root(), {},
                                   administrator.Admit(node, key.Public()), key, Bytes(16, 1));
    EXPECT_TRUE(fabric) << fabric.error();
    fabric->Index = 1;
    return std::make_shared<const sigma::Fabric>(*std::move(fabric));
}

// A node on a port of its own. It answers each request with the same octets.
class served {
public:
    explicit served(Clock& clock, Config config = {})
        : node(clock, *socket, complete(std::move(config))) {}
    // Makes Serve return, so that the thread can end before the node is destroyed.
    ~served() { node.Close(); }

    net::Endpoint at() const { return node.LocalAddr(); }
    // Joins before it gives out the result, which the serving thread writes when Serve returns.
    const Result<void>& stop() {
        node.Close();
        thread.Join();
        return outcome;
    }

private:
    static Config complete(Config config) {
        if (!config.Handler) {
            config.Handler = [](const Message& message) {
                (void)message.Reply(message.Opcode, message.Payload);
            };
        }
        return config;
    }

    // The members depend on this order: the node uses the socket, and the thread uses the node and
    // the outcome. So the thread starts last and is destroyed first.
    const std::unique_ptr<net::UdpSocket> socket =
        *net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 0}});
    Result<void> outcome;

public:
    Node node;

private:
    Thread thread{"serve", [this] { outcome = node.Serve(); }};
};

class Nodes : public testing::Test {
protected:
    SystemClock clock;
    const Scope limit{Context::Root(clock), seconds(120)};  // only for a test that hangs
};

TEST_F(Nodes, PASE) {
    served commissioner(clock);
    served device(clock, {.Verifier = *spake2p::NewVerifier(passcode, salt, iterations),
                          .Salt = salt,
                          .Iterations = iterations});
    const auto session = commissioner.node.PASE(limit, device.at(), passcode);
    ASSERT_TRUE(session) << session.error();
    const auto answer = (*session)->Request(limit, 1, 5, AsBytes("hello"));
    ASSERT_TRUE(answer) << answer.error();
    EXPECT_EQ(AsText(answer->Payload), "hello");

    const auto other = device.node.Sessions();
    ASSERT_EQ(other.size(), 1U);
    EXPECT_EQ(other[0]->AttestationChallenge(), (*session)->AttestationChallenge());
    // A PASE session belongs to no fabric at first; on a CASE session this call would change
    // nothing.
    other[0]->BindFabric(3);
    EXPECT_EQ(other[0]->FabricIndex(), 3);

    EXPECT_FALSE(commissioner.node.PASE(limit, device.at(), passcode + 1));
    // Without a verifier the window closes. The device then leaves requests unanswered, so the
    // next call ends with its own scope, after 100 ms.
    ASSERT_TRUE(device.node.SetPASE({}, {}, 0));
    const Scope soon(limit, milliseconds(100));
    EXPECT_EQ(kit::Show(commissioner.node.PASE(soon, device.at(), passcode).error().Text()),
              ErrTimeout.Text);
    EXPECT_EQ(kit::Show(device.stop()), "ok");
}

TEST_F(Nodes, WrongPasscodesAreCounted) {
    Queue<std::string> log(100);
    served guesser(clock);
    served device(clock, {.Verifier = *spake2p::NewVerifier(passcode, salt, iterations),
                          .Salt = salt,
                          .Iterations = iterations,
                          .Logf = [&](const std::string& line) { log.Offer(line); }});
    // Starts at 1, so that no guess is right. Each failure logs one line, and the line about the
    // limit follows the twentieth.
    for (uint32_t i = 1; i <= 20; i++) {
        ASSERT_FALSE(guesser.node.PASE(limit, device.at(), passcode + i));
        ASSERT_TRUE(kit::Show(log.Pop(limit)).starts_with("transport: PASE failed: ")) << i;
    }
    EXPECT_EQ(
        kit::Show(log.Pop(limit)),
        "transport: too many attempts with a wrong passcode from 127.0.0.1: no more for 5m0s");
}

TEST_F(Nodes, CASE) {
    const kit::Administrator administrator(0xFAB);
    const auto controller = join(administrator, 1);
    const auto fabrics =
        std::make_shared<Current<sigma::FabricList>>(sigma::FabricList{join(administrator, 2)});
    Queue<std::vector<sigma::Resumption>> saved(10);
    Config config{.Fabrics = fabrics, .OnResumptions = [&](const auto& all) { saved.Offer(all); }};
    served caller(clock);
    std::vector<sigma::Resumption> records;
    {
        // The end of this block shuts the first device down; the caller lives on and can still
        // resume the session.
        served device(clock, config);
        const auto full = caller.node.CASE(limit, device.at(), controller, 2);
        ASSERT_TRUE(full) << full.error();
        EXPECT_FALSE((*full)->Resumed);
        ASSERT_TRUE((*full)->Request(limit, 1, 5, {}));
        records = *saved.Pop(limit);
        ASSERT_EQ(records.size(), 1U);
        EXPECT_EQ(records[0].PeerNodeID, 1U);
        EXPECT_FALSE(caller.node.CASE(limit, device.at(), controller, 3)) << "another node";
    }
    // The device starts again with what it saved.
    config.Resumptions = records;
    // The device may get another port now. That doesn't matter, since resumptions::find goes by
    // fabric and peer node, not by address.
    served device(clock, config);
    const auto resumed = caller.node.CASE(limit, device.at(), controller, 2);
    ASSERT_TRUE(resumed) << resumed.error();
    EXPECT_TRUE((*resumed)->Resumed);
    EXPECT_EQ((*resumed)->PeerNodeID, 2U);
    ASSERT_TRUE((*resumed)->Request(limit, 1, 5, {}));
    // Still one: the new record replaces the old one of the same peer.
    EXPECT_EQ(saved.Pop(limit)->size(), 1U);

    // The caller can still ask for a resumption, but the device now has no fabric that its record
    // could belong to.
    fabrics->Set({});
    EXPECT_FALSE(caller.node.CASE(limit, device.at(), controller, 2)) << "the fabric is gone";
}

// Both waiting and later calls are told.
TEST_F(Nodes, Close) {
    const kit::Administrator administrator(0xFAB);
    const auto controller = join(administrator, 1);
    served device(clock, {.Fabrics = std::make_shared<Current<sigma::FabricList>>(
                              sigma::FabricList{join(administrator, 2)}),
                          .Handler = [](const Message& message) {
                              // Keeping the exchange holds it open without an answer, so the
                              // caller's Request stays waiting. The pointer is static because the
                              // exchange closes with its last pointer, and the handler returns at
                              // once.
                              static std::shared_ptr<Exchange> kept;
                              kept = *message.Exchange();
                          }});
    served caller(clock);
    const auto session = *caller.node.CASE(limit, device.at(), controller, 2);
    // Nobody reads from this socket, so the handshake gets no answer.
    const auto silent = *net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 0}});

    std::vector<std::string> told(3);
    {
        const Thread receiver("receive",
                              [&] { told[0] = session->Request(limit, 1, 5, {}).error().Text(); });
        const Thread opener("open", [&] {
            told[1] = caller.node.CASE(limit, silent->Local(), controller, 2).error().Text();
        });
        // Gives both threads time to get into their calls before the node closes under them.
        ASSERT_TRUE(Sleep(limit, milliseconds(50)));
        EXPECT_EQ(kit::Show(caller.stop()), "ok");
    }
    told[2] = session->NewExchange().error().Text();
    for (const auto& error : told) EXPECT_EQ(error, ErrNodeClosed.Text);
    EXPECT_TRUE(session->Lifetime().Ended());
    EXPECT_TRUE(caller.node.Sessions().empty());
    EXPECT_TRUE(kit::Eventually([&] { return device.node.Sessions().empty(); }))
        << "the device knows";
    EXPECT_EQ(kit::Show(caller.node.SetPASE({}, {}, 0)), ErrNodeClosed.Text);
    session->Close();
}

// The log hook runs on the caller's event loop. When the session is established, it cancels the
// context of the CASE call and holds the loop until that call has returned, so the finished
// session finds nobody waiting. Neither end may keep it.
TEST_F(Nodes, ASessionThatComesTooLateIsClosed) {
    const kit::Administrator administrator(0xFAB);
    served device(clock, {.Fabrics = std::make_shared<Current<sigma::FabricList>>(
                              sigma::FabricList{join(administrator, 2)})});
    Scope patience(limit);
    Signal gone;
    served caller(clock, {.Logf = [&](const std::string& line) {
                      // Other lines must pass, or the loop would stop before the handshake is
                      // finished.
                      if (line.find("established") == std::string::npos) return;
                      patience.Cancel();
                      EXPECT_TRUE(gone.Wait(limit));
                  }});
    EXPECT_FALSE(caller.node.CASE(patience, device.at(), join(administrator, 1), 2));
    gone.Set();
    for (auto* const end : {&caller, &device}) {
        EXPECT_TRUE(kit::Eventually([&] { return end->node.Sessions().empty(); }));
    }
}

// Several threads send requests, keep exchanges open and close each other's sessions.
TEST_F(Nodes, ManyThreads) {
    const kit::Administrator administrator(0xFAB);
    const auto controller = join(administrator, 1);
    Queue<std::shared_ptr<Exchange>> talks(100);
    served device(clock, {.Fabrics = std::make_shared<Current<sigma::FabricList>>(
                              sigma::FabricList{join(administrator, 2)}),
                          .Handler = [&](const Message& message) {
                              // Opcode 1 is answered here. For others the exchange must be kept
                              // before the handler returns; the talker then continues it on its
                              // own thread, so that the handler needn't wait.
                              if (message.Opcode == 1) {
                                  (void)message.Reply(1, message.Payload);
                              } else if (auto exchange = message.Exchange()) {
                                  talks.Offer(*exchange);
                              }
                          }});
    served caller(clock);
    std::atomic<int> answered = 0;
    {
        const Thread talker("talk", [&] {
            while (const auto exchange = talks.Pop(limit)) {
                if ((*exchange)->Send(1, 2, {})) (void)(*exchange)->Receive(limit);
            }
        });
        std::vector<Thread> askers;
        for (int i = 0; i < 4; i++) {
            askers.emplace_back("ask", [&] {
                for (int round = 0; round < 5; round++) {
                    const auto session = *caller.node.CASE(limit, device.at(), controller, 2);
                    // The payloads within a round differ, so that a mixed-up answer isn't counted.
                    for (uint8_t j = 0; j < 20; j++) {
                        const auto answer = session->Request(limit, 1, 1, Bytes{j});
                        if (answer && answer->Payload == Bytes{j}) answered++;
                        const auto exchange = *session->NewExchange();
                        // The asker sends opcode 2, the talker answers with 2, and the asker ends
                        // with 3, for which the talker's Receive waits.
                        if (exchange->Send(1, 2, {}) && exchange->Receive(limit)) {
                            (void)exchange->Send(1, 3, {});
                        }
                    }
                    // Finds the device's end of this session and closes it just before the
                    // caller's end, so that the two closes can cross.
                    for (const auto& other : device.node.Sessions()) {
                        if (other->PeerSessionID == session->LocalSessionID) other->Close();
                    }
                    session->Close();
                }
            });
        }
        // The askers go first, as they need the talker and the device. Closing the queue then ends
        // the talker's loop.
        askers.clear();
        talks.Close();
        device.stop();
    }
    // 4 askers, 5 rounds and 20 requests in each round.
    EXPECT_EQ(answered, 400);
}

// A socket that fails when the test says so.
class brokenSocket final : public net::UdpSocket {
public:
    Result<net::Datagram> Receive(const Context&, std::span<uint8_t>) override {
        return Error("receive: no such device");
    }
    Result<void> Send(ByteView, const net::Endpoint&, const net::Address&) override {
        return ErrClosed;
    }
    void Close() override {}
    net::Endpoint Local() const override { return {}; }
    Result<void> Join(const net::Address&, uint32_t) override { return {}; }
    Result<void> Leave(const net::Address&, uint32_t) override { return {}; }
    Result<void> SetMulticast(uint32_t, int) override { return {}; }
};

// Serve runs on the test's own thread here, since the first Receive fails and ends it without a
// Close. The socket's error must come through unchanged.
TEST_F(Nodes, SocketFails) {
    brokenSocket socket;
    Node node(clock, socket, {});
    EXPECT_EQ(kit::Show(node.Serve()), "receive: no such device");
}

}  // namespace
}  // namespace tarnwel::transport
