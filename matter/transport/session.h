#pragma once

#include <array>
#include <atomic>
#include <compare>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/context.h"
#include "base/result.h"
#include "platform/net/address.h"

namespace tarnwel::sigma {
struct Fabric;
}

namespace tarnwel::transport {

inline constexpr ErrorKind ErrNodeClosed{"transport: node closed"};  // or only the session
inline constexpr ErrorKind ErrNoAck{"transport: no acknowledgement"};
inline constexpr ErrorKind ErrExchangeClosed{"transport: exchange closed"};
inline constexpr ErrorKind ErrOutstanding{
    "transport: a reliable message is already outstanding on this exchange"};
inline constexpr ErrorKind ErrGroupNoExchange{
    "transport: group messages have no exchange to reply on"};

class Exchange;
struct Message;

// Identifies a session's peer: a node of a fabric, in any of its sessions. With PASE only the
// session itself is known.
struct PeerName {
    uint8_t FabricIndex = 0;
    uint64_t NodeID = 0;
    uint16_t PASESession = 0;

    auto operator<=>(const PeerName&) const = default;
};

// Facts about a session that never change.
struct SessionInfo {
    const uint16_t LocalSessionID = 0;
    const uint16_t PeerSessionID = 0;
    const net::Endpoint PeerAddr;  // when the session began

    // If both are false, it is a PASE session.
    const bool CASE = false;
    const bool Group = false;  // the sender of one message to a group

    const uint8_t FirstFabricIndex = 0;                 // see Session::FabricIndex
    const std::shared_ptr<const sigma::Fabric> Fabric;  // only with CASE
    const uint64_t PeerNodeID = 0;                      // 0 with PASE
    const std::vector<uint32_t> PeerCATs;
    const bool Resumed = false;
    const uint16_t GroupID = 0;
    const std::array<uint8_t, 16> Challenge{};

    PeerName Peer() const {
        return CASE ? PeerName{.FabricIndex = FirstFabricIndex, .NodeID = PeerNodeID}
                    : PeerName{.PASESession = LocalSessionID};
    }
};

// A secure session with a peer.
//
// Any thread may call it, even long after the session was closed: then everything that needs the
// peer fails with ErrNodeClosed. NewExchange waits for the node's event loop, so hooks that run
// there must not call it.
class Session : public SessionInfo, public std::enable_shared_from_this<Session> {
public:
    virtual ~Session();
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    // The fabric that the peer acts for; 0 on a PASE session until BindFabric.
    uint8_t FabricIndex() const { return fabric; }
    void BindFabric(uint8_t index);  // only PASE sessions change

    const std::array<uint8_t, 16>& AttestationChallenge() const { return Challenge; }

    // Ends when either side closes the session. Its EndHooks run on the event loop.
    const Context& Lifetime() const { return life; }

    // Opens an exchange on which this node speaks first.
    virtual Result<std::shared_ptr<Exchange>> NewExchange() = 0;

    // Sends one message on a new exchange and waits for the answer.
    Result<Message> Request(const Context& context, uint16_t protocolID, uint8_t opcode,
                            ByteView payload);

    // Does not wait. Messages that the handler hasn't received yet are dropped. A second call does
    // nothing.
    virtual void Close() = 0;

    // "CASE session 7 (peer 9, node 00000000000000AB) with 10.0.0.7:5540"
    std::string String() const;

    // Whether there is a SessionHold for it.
    bool Held() const { return holds > 0; }

protected:
    Session(SessionInfo info, Clock& clock);

    Scope life;  // cancelled at the close

private:
    friend class SessionHold;
    std::atomic<uint8_t> fabric;
    std::atomic<int> holds = 0;
};

// While it exists, its session isn't closed to make room for others. Each subscription has one.
class SessionHold {
public:
    explicit SessionHold(std::shared_ptr<Session> session);
    ~SessionHold();
    SessionHold(const SessionHold&) = delete;
    SessionHold& operator=(const SessionHold&) = delete;

private:
    const std::shared_ptr<Session> session;
};

// One exchange with a peer, kept open for several messages. Destroying the last pointer closes it.
//
// Any thread may call it. Send waits for the node's event loop, so hooks that run there must not
// call it.
class Exchange {
public:
    virtual ~Exchange() = default;

    virtual std::shared_ptr<transport::Session> Session() const = 0;

    // Returns when the message is written; it is repeated until the peer acknowledges it. Before
    // that, sending another one fails with ErrOutstanding: wait for the peer's answer in between.
    virtual Result<void> Send(uint16_t protocolID, uint8_t opcode, ByteView payload) = 0;

    // The peer's next message, or the reason why none will come: ErrNoAck, ErrNodeClosed.
    virtual Result<Message> Receive(const Context& context) = 0;

    virtual void Close() = 0;  // does not wait; a second call does nothing
};

// Sends the answers to a received message. The node attaches one to every message, and so do tests.
class Answering {
public:
    virtual ~Answering() = default;
    virtual Result<void> Reply(uint8_t opcode, ByteView payload) = 0;
    virtual Result<std::shared_ptr<Exchange>> Keep() = 0;
};

// A message received on a secure session.
struct Message {
    std::shared_ptr<transport::Session> Session;
    uint16_t ProtocolID = 0;
    uint16_t VendorID = 0;  // the protocol's vendor; 0 is the standard
    uint8_t Opcode = 0;
    Bytes Payload;
    std::shared_ptr<Answering> Origin;  // null for a message to a group

    // Sends an answer of the same protocol and ends the exchange. Returns when it is written.
    Result<void> Reply(uint8_t opcode, ByteView payload) const;

    // Keeps the exchange open for more messages. Call it before the handler returns.
    Result<std::shared_ptr<transport::Exchange>> Exchange() const;
};

}  // namespace tarnwel::transport
