#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/current.h"
#include "base/log.h"
#include "matter/message/cipher.h"
#include "matter/pase/params.h"
#include "matter/sigma/fabric.h"
#include "matter/sigma/resumption.h"
#include "matter/spake2p/spake2p.h"
#include "matter/transport/exchange.h"
#include "platform/crypto/random.h"
#include "platform/net/udp.h"

namespace tarnwel::transport {

// One message on a secure session or to a group, for the trace.
struct TraceEvent {
    bool Sent = false;
    bool Retransmitted = false;
    bool Duplicate = false;
    net::Endpoint Peer;
    uint16_t SessionID = 0;  // this node's
    uint16_t ExchangeID = 0;
    bool Initiator = false;
    uint16_t ProtocolID = 0;
    uint8_t Opcode = 0;
    uint32_t Counter = 0;
    bool NeedsAck = false;
    std::optional<uint32_t> Ack;
    ByteView Payload;  // for the time of the call
    bool Group = false;
};

// A key with which messages to groups are received.
struct GroupKey {
    uint8_t FabricIndex = 0;
    message::Key Key{};
    std::vector<uint16_t> Groups;
};

struct Config {
    // What a commissioner must know while the commissioning window is open; see SetPASE. Without a
    // verifier PASE requests are not answered.
    std::optional<spake2p::Verifier> Verifier;
    Bytes Salt;
    uint32_t Iterations = 0;

    // The fabrics for which CASE requests are answered, as they are at any moment: the event loop
    // reads them while their owner may be waiting for it. Without them none is answered.
    std::shared_ptr<const Current<sigma::FabricList>> Fabrics;

    std::vector<sigma::Resumption> Resumptions;  // as OnResumptions last gave them
    std::function<void(const std::vector<sigma::Resumption>&)> OnResumptions;

    pase::SessionParams Params = pase::DefaultParams;
    crypto::Random* Rand = nullptr;  // none: the system's

    // These run one after another on a thread of their own and may call everything; while one
    // waits, the next messages wait too. The handler gets what peers send on exchanges that they
    // opened, and messages to groups.
    std::function<void(const std::shared_ptr<Session>&)> OnSession;  // a peer opened it
    std::function<void(Message)> Handler;

    // These run on the event loop: they must be quick and not call the node, a session or an
    // exchange.
    tarnwel::Logf Logf;
    std::function<void(const TraceEvent&)> Trace;
};

// Carries all Matter messages of the program over one socket: it opens and answers secure sessions,
// sends until acknowledged, and hands over what peers ask.
//
// One thread, that of Serve, owns all sessions and exchanges; every other asks it and waits for the
// answer. Any thread may call the node.
class Node {
public:
    // `clock` and `conn` must outlive the node.
    Node(Clock& clock, net::UdpSocket& conn, const Config& config);
    ~Node();  // only after Serve has returned

    // Runs the event loop until Close, or until the socket fails: then that is the result. Returns
    // when the hooks have returned too.
    Result<void> Serve();
    void Close();  // closes the socket too; whoever waits gets ErrNodeClosed

    net::Endpoint LocalAddr() const;
    std::vector<std::shared_ptr<Session>> Sessions();  // none once closed

    // Open a session to another node. Before Serve they wait for it.
    Result<std::shared_ptr<Session>> PASE(const Context& context, const net::Endpoint& to,
                                          uint32_t passcode);
    Result<std::shared_ptr<Session>> CASE(const Context& context, const net::Endpoint& to,
                                          std::shared_ptr<const sigma::Fabric> fabric,
                                          uint64_t peerNodeID);

    // Opens the commissioning window, or closes it when there is no verifier. Handshakes that have
    // begun go on as they began.
    Result<void> SetPASE(std::optional<spake2p::Verifier> verifier, Bytes salt,
                         uint32_t iterations);

    // Drops the resumption records of fabrics that are not in Config::Fabrics. Doesn't wait.
    void DropStaleResumptions();

    // Replaces all keys. A fabric without keys is forgotten with the counters of its senders.
    void SetGroupKeys(const std::vector<GroupKey>& keys);

private:
    struct parts;
    std::unique_ptr<parts> inside;
};

// Where messages to a group of a fabric are sent; the node's socket must join it.
net::Address GroupMulticastAddr(uint64_t fabricID, uint16_t groupID);

}  // namespace tarnwel::transport
