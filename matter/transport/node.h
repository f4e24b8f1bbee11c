#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/current.h"
#include "base/log.h"
#include "matter/message/cipher.h"
#include "matter/pase/handshake.h"
#include "matter/sigma/fabric.h"
#include "matter/spake2p/spake2p.h"
#include "matter/transport/session.h"
#include "platform/crypto/random.h"
#include "platform/net/udp.h"

namespace tarnwel::transport {

// One message on a secure session or to a group, for the trace.
struct TraceEvent {
    bool Sent = false;
    bool Retransmitted = false;
    bool Duplicate = false;
    net::Endpoint Peer;
    uint16_t SessionID = 0;  // local
    uint16_t ExchangeID = 0;
    bool Initiator = false;
    uint16_t ProtocolID = 0;
    uint8_t Opcode = 0;
    uint32_t Counter = 0;
    bool NeedsAck = false;
    std::optional<uint32_t> Ack;
    ByteView Payload;  // only valid during the call
    bool Group = false;
};

// A key for receiving messages to groups.
struct GroupKey {
    uint8_t FabricIndex = 0;
    message::Key Key{};
    std::vector<uint16_t> Groups;
};

struct Config {
    // For the open commissioning window; see SetPASE. Without a verifier PASE requests are not
    // answered.
    std::optional<spake2p::Verifier> Verifier;
    Bytes Salt;
    uint32_t Iterations = 0;

    // The current fabrics, for which CASE requests are answered. The event loop reads them even
    // while their owner waits for it. If null, CASE requests are not answered.
    std::shared_ptr<const Current<sigma::FabricList>> Fabrics;

    std::vector<sigma::Resumption> Resumptions;  // as last passed to OnResumptions
    std::function<void(const std::vector<sigma::Resumption>&)> OnResumptions;

    pase::SessionParams Params = pase::DefaultParams;
    crypto::Random* Rand = nullptr;  // null: the system's

    // These run one after another on a thread of their own and may call everything. While one
    // waits, the next messages wait too. The handler gets messages to groups, and peers' messages
    // on exchanges that they opened.
    std::function<void(const std::shared_ptr<Session>&)> OnSession;  // a peer opened it
    std::function<void(Message)> Handler;

    // These run on the event loop. They must be quick, and must not call the node, a session or an
    // exchange.
    tarnwel::Logf Logf;
    std::function<void(const TraceEvent&)> Trace;
};

// Carries all Matter messages of the program over one socket. It opens and answers secure sessions,
// repeats messages until they are acknowledged, and hands over peers' requests.
//
// Serve's thread owns all sessions and exchanges; other threads ask it and wait for the answer. Any
// thread may call the node.
class Node {
public:
    // `clock` and `conn` must outlive the node.
    Node(Clock& clock, net::UdpSocket& conn, const Config& config);
    ~Node();  // only after Serve has returned

    // Runs the event loop until Close, or until the socket fails: then that is the result. Returns
    // after the last hook.
    Result<void> Serve();
    void Close();  // also closes the socket; waiting calls fail with ErrNodeClosed

    net::Endpoint LocalAddr() const;
    std::vector<std::shared_ptr<Session>> Sessions();  // empty after Close

    // Open a session to another node. Before Serve they wait for it.
    Result<std::shared_ptr<Session>> PASE(const Context& context, const net::Endpoint& to,
                                          uint32_t passcode);
    Result<std::shared_ptr<Session>> CASE(const Context& context, const net::Endpoint& to,
                                          std::shared_ptr<const sigma::Fabric> fabric,
                                          uint64_t peerNodeID);

    // Opens the commissioning window, or closes it if there is no verifier. A handshake in progress
    // keeps the old passcode, and fails if a window with another one opens.
    Result<void> SetPASE(std::optional<spake2p::Verifier> verifier, Bytes salt,
                         uint32_t iterations);

    // Drops the resumption records of fabrics that are not in Config::Fabrics. Doesn't wait.
    void DropStaleResumptions();

    // Replaces all keys. For a fabric without keys, the senders' counters are forgotten too.
    void SetGroupKeys(const std::vector<GroupKey>& keys);

private:
    struct parts;
    std::unique_ptr<parts> inside;
};

// The address for messages to a fabric's group. The node's socket must join it.
net::Address GroupMulticastAddr(uint64_t fabricID, uint16_t groupID);

}  // namespace tarnwel::transport
