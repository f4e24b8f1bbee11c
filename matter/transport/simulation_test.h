/*
 * Drives complete transport cores without threads, sockets or real time. Each simulatedNode acts
 * as event loop, UDP socket and handshake answerer for its own core, and what it sends goes to the
 * simulation, which delivers it to the node with that endpoint once the fake clock reaches the
 * arrival time. simulation::run first drains the posted work and deliveries of the nodes, then
 * moves the clock to the next packet or alarm, and repeats this until the time is up. Tests change
 * the network through `fate` and the nodes through their public callbacks.
 */
#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "matter/sigma/sigma.h"
#include "matter/transport/core.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/random.h"

// For tests: nodes on one thread with one fake clock, joined by a network that the test controls.
// Nothing waits, and the same seed gives the same run.
namespace tarnwel::transport {

// A handshake that only checks the order of the messages. Each message carries the sender's session
// ID. The last but one tells whether the passcode was right.
class scriptedHandshake final : public pase::Handshake {
public:
    struct side {
        bool initiator = false;
        uint16_t sessionID = 0;
        std::shared_ptr<const sigma::Fabric> fabric;  // none with PASE
        uint64_t peerNode = 0;
        bool wrongPasscode = false;
    };
    // Both sides walk the same list, and `at` counts the messages sent and received so far. The
    // list is chosen by `own.fabric`, so `own` must be declared before `opcodes`.
    explicit scriptedHandshake(side given)
        : Handshake(ErrClosed, 0x40),
          own(std::move(given)),
          opcodes(own.fabric ? std::vector<uint8_t>{0x30, 0x31, 0x32, 0x40}
                             : std::vector<uint8_t>{0x20, 0x21, 0x22, 0x23, 0x24, 0x40}) {
        // Both sides get the same fixed keys, as nothing is really negotiated.
        agreed.Keys = {{1}, {2}, {3}};
        agreed.Initiator = own.initiator;
        agreed.Fabric = own.fabric;
        agreed.PeerNodeID = own.peerNode;
    }

    const char* Name() const override { return own.fabric ? "CASE" : "PASE"; }
    Result<pase::Reply> Start() override { return say(); }
    const sigma::Session* Session() const override { return done ? &agreed : nullptr; }
    // Only the answering side of a passcode handshake can say yes, once 0x20, 0x21, 0x22 and 0x23
    // have passed and `at` is 4.
    bool Guessed() const override { return !own.initiator && !own.fabric && at >= 4; }

private:
    Result<pase::Reply> step(uint8_t opcode, ByteView payload) override {
        // A payload has three bytes: the sender's session ID in two, and a flag that is not 0 if
        // the passcode was wrong. Anything out of order is refused without moving `at`.
        if (at >= opcodes.size() || opcode != opcodes[at] || payload.size() != 3) {
            return Error("scripted: refused");
        }
        if (payload[2] != 0) return Error("scripted: wrong passcode");
        agreed.PeerSessionID = ReadLittle<uint16_t>(payload);
        at++;
        // The side that receives the last message finishes without a reply; the side that sends it
        // finishes in say().
        return at == opcodes.size() ? finish() : say();
    }

    pase::Reply say() {
        // `at` is still the index of the message being made. With the six opcodes of PASE the flag
        // is set at index 4, which is 0x24 and comes from the initiator.
        const bool wrong = own.wrongPasscode && at + 2 == opcodes.size();
        Bytes payload;
        AppendLittle(payload, own.sessionID);
        payload.push_back(wrong ? 1 : 0);
        pase::Reply message{opcodes[at++], std::move(payload)};
        return at == opcodes.size() ? finish(std::move(message)) : message;
    }

    const side own;
    const std::vector<uint8_t> opcodes;
    size_t at = 0;
    sigma::Session agreed;
};

// Builds a datagram without encryption. It is empty if either header can't be written.
inline Bytes inTheClear(const message::Header& head, const message::ProtocolHeader& header,
                        ByteView payload) {
    Bytes datagram;
    if (!head.AppendTo(datagram) || !header.AppendTo(datagram)) return {};
    Append(datagram, payload);
    return datagram;
}

class simulation;

class simulatedNode final : public owner, public net::UdpSocket, public answerer {
public:
    simulatedNode(simulation& world, std::string name, uint16_t port, uint64_t seed);

    // Begins a session with a scripted handshake. The caller then runs the simulation.
    sessionPromise call(simulatedNode& peer, bool passcode = false, bool wrongPasscode = false);

    // One step of the event loop.
    void step(const std::function<void()>& work) {
        work();
        core.tidy();
    }
    // Returns whether there was anything to do.
    bool work();

    const std::string name;
    const net::Endpoint at;
    std::function<void(Message)> handler = [](const Message&) {};
    std::function<void(const std::shared_ptr<Session>&)> onSession;
    kit::Log log;
    bool windowOpen = true;
    const std::shared_ptr<const sigma::Fabric> fabric;

private:
    simulation& world;
    kit::SeededRandom random;
    std::deque<std::function<void()>> posted;
    std::deque<std::function<void()>> deliveries;

public:
    // The order matters: `shared` takes references to `random` and `stats` and calls `log` while
    // it is built, and `core` uses `shared`.
    counters stats;
    sharedState shared;
    transport::core core;

private:
    // The functions that the node's parts call.
    bool post(std::function<void()> work) override {
        posted.push_back(std::move(work));
        return true;
    }
    // Runs the work at once, since no other thread could do it while the caller waits. Called from
    // within a step, it would tidy too early, which is why deliveries run outside of one.
    Result<void> call(const std::function<void()>& work) override {
        step(work);
        return {};
    }
    Result<void> Send(ByteView octets, const net::Endpoint& to, const net::Address& from) override;
    Result<net::Datagram> Receive(const Context&, std::span<uint8_t>) override { return ErrClosed; }
    void Close() override {}
    net::Endpoint Local() const override { return at; }
    Result<void> Join(const net::Address&, uint32_t) override { return {}; }
    Result<void> Leave(const net::Address&, uint32_t) override { return {}; }
    Result<void> SetMulticast(uint32_t, int) override { return {}; }

    // A closed window refuses only new passcode handshakes; 0x30 is always answered.
    bool answers(uint8_t opcode) const override {
        return opcode == 0x30 || (opcode == 0x20 && windowOpen);
    }
    std::unique_ptr<pase::Handshake> answer(uint8_t opcode, uint16_t sessionID) override;
};

class simulation {
public:
    struct packet {
        net::Endpoint from;
        net::Endpoint to;
        Bytes octets;
    };

    explicit simulation(uint64_t seed = 1) : seed(seed) {}

    // Ports and seeds count up: with seed 1 the first node gets port 5540 and seed 100, the second
    // 5541 and 101. The nodes are allocated one by one, so the references returned stay valid when
    // more are added.
    simulatedNode& add(const std::string& name) {
        nodes.push_back(std::make_unique<simulatedNode>(
            *this, name, static_cast<uint16_t>(5540 + nodes.size()), seed * 100 + nodes.size()));
        return *nodes.back();
    }

    void send(packet sent) {
        last = sent;
        // The delay of each copy. By default there is one copy that takes a millisecond.
        for (const auto delay : fate ? fate(sent) : usual) {
            inFlight.emplace(clock.Now().Mono + delay, sent);
        }
    }

    // Runs everything that happens in this time.
    void run(Duration time) {
        const auto end = clock.Now().Mono + time;
        while (true) {
            // count_if visits every node in each round, where any_of would stop at the first that
            // had work. The loop ends when a whole round finds nothing to do.
            while (std::ranges::count_if(nodes, [](const auto& node) { return node->work(); }) >
                   0) {
            }
            auto next = end;
            if (!inFlight.empty()) next = std::min(next, inFlight.begin()->first);
            for (const auto& node : nodes) {
                next = std::min(next, node->shared.alarms.next().value_or(end));
            }
            // What is due exactly at the end waits for the next run, though the clock still moves
            // there below.
            if (next >= end) break;
            advance(next);
        }
        clock.Advance(end - clock.Now().Mono);
    }

    // Opens a session from one node to another.
    std::shared_ptr<Session> connect(simulatedNode& from, simulatedNode& to) {
        const auto promise = from.call(to);
        // By default each message takes a millisecond, so a handshake is long done after a second.
        run(std::chrono::seconds(1));
        const auto outcome = promise->TryPop();
        // The first test asks whether there is an outcome yet, the second whether it is a success.
        // In both other cases the result is null.
        return outcome && *outcome ? **outcome : nullptr;
    }

    kit::FakeClock clock;
    std::function<std::vector<Duration>(const packet&)> fate;
    packet last;
    std::vector<std::string> transcript;  // messages sent on sessions
    std::vector<std::unique_ptr<simulatedNode>> nodes;

private:
    void advance(MonoTime to) {
        // A packet or alarm left over from the last run may be due already, and the clock must not
        // go back.
        clock.Advance(std::max(Duration(0), to - clock.Now().Mono));
        while (!inFlight.empty() && inFlight.begin()->first <= to) {
            // Taken out of the map before it is delivered, since the receiver may send packets and
            // so change the map.
            const packet arrived = std::move(inFlight.extract(inFlight.begin()).mapped());
            for (const auto& node : nodes) {
                // A packet to an endpoint that no node has disappears.
                if (node->at != arrived.to) continue;
                node->step([&] { node->core.receive(arrived.octets, arrived.from); });
            }
        }
        // Alarms run after the packets of the same moment, so an acknowledgement that arrives just
        // in time comes before the alarm.
        for (const auto& node : nodes) {
            node->step([&] { node->shared.alarms.run(); });
        }
    }

    const uint64_t seed;
    const std::vector<Duration> usual{std::chrono::milliseconds(1)};
    std::multimap<MonoTime, packet> inFlight;
};

// The node ID equals the port, so each node has its own. `loop` points to the node itself with a
// deleter that does nothing, because the simulation owns the node. Handles must therefore not be
// used once the simulation is gone.
inline simulatedNode::simulatedNode(simulation& world, std::string nodeName, uint16_t port,
                                    uint64_t seed)
    : name(std::move(nodeName)),
      at{net::Address::Loopback4(), port},
      fabric(std::make_shared<sigma::Fabric>(
          sigma::Fabric{.Key = crypto::P256Key::Generate(), .NodeID = port, .Index = 1})),
      world(world),
      random(seed),
      shared{.clock = world.clock,
             .conn = *this,
             .random = random,
             .params = pase::DefaultParams,
             .logf = log.Print(),
             .trace =
                 [this](const TraceEvent& event) {
                     // Only sending is recorded, so each message appears once for each time it is
                     // sent.
                     if (!event.Sent) return;
                     std::string line = name + ":";
                     // A bare acknowledgement gets no opcode and reads "server: ack", while a
                     // message that needs one reads "client: 0x40 R".
                     line += event.ProtocolID == 0 && event.Opcode == 0x10
                                 ? ""
                                 : Format(" {:#x}", event.Opcode);
                     if (event.Retransmitted) line += " again";
                     if (event.NeedsAck) line += " R";
                     if (event.Ack) line += " ack";
                     this->world.transcript.push_back(line);
                 },
             .loop = std::shared_ptr<owner>(this, [](owner*) {}),
             .deliver = [this](auto work) { deliveries.push_back(std::move(work)); },
             .stats = stats},
      core(shared, *this, [this](Message message) { handler(std::move(message)); },
           {.onSession = [this](const auto& session) {
               if (onSession) onSession(session);
           }}) {}

inline sessionPromise simulatedNode::call(simulatedNode& peer, bool passcode, bool wrongPasscode) {
    const auto promise = std::make_shared<Queue<Result<std::shared_ptr<Session>>>>(1);
    // Opens the handshake in a step of its own. The answer comes through the promise during a
    // later run.
    step([&] {
        (void)core.handshakes.open(
            peer.at,
            [&](uint16_t id) {
                // The factory uses this function's arguments by reference, so it must be called
                // before open() returns.
                return std::make_unique<scriptedHandshake>(
                    scriptedHandshake::side{.initiator = true,
                                            .sessionID = id,
                                            .fabric = passcode ? nullptr : fabric,
                                            .peerNode = passcode ? 0 : peer.fabric->NodeID,
                                            .wrongPasscode = wrongPasscode});
            },
            promise);
    });
    return promise;
}

inline bool simulatedNode::work() {
    if (posted.empty() && deliveries.empty()) return false;
    // Each queue is emptied before its work runs, so anything added meanwhile waits for the next
    // round and doesn't disturb the loop.
    for (const auto& work : std::exchange(posted, {})) step(work);
    // Not in a step: this stands for the delivery thread, where handlers call Reply or Keep, which
    // make steps of their own.
    for (const auto& work : std::exchange(deliveries, {})) work();
    return true;
}

inline Result<void> simulatedNode::Send(ByteView octets, const net::Endpoint& to,
                                        const net::Address&) {
    // The octets are copied because they are only borrowed, and the packet arrives after this call
    // has returned.
    world.send({at, to, Copy(octets)});
    return {};
}

// The node ID given here takes part in decryption. In tests with CASE the caller must therefore be
// the node that was added first, with port 5540, or the server could not open its messages.
inline std::unique_ptr<pase::Handshake> simulatedNode::answer(uint8_t opcode, uint16_t sessionID) {
    // The scripts have no certificates: the caller in a CASE handshake counts as the first node.
    return std::make_unique<scriptedHandshake>(
        scriptedHandshake::side{.sessionID = sessionID,
                                .fabric = opcode == 0x30 ? fabric : nullptr,
                                .peerNode = opcode == 0x30 ? uint64_t{5540} : 0});
}

}  // namespace tarnwel::transport
