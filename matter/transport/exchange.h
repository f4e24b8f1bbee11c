#pragma once

#include <cstdint>
#include <memory>

#include "matter/transport/errors.h"
#include "matter/transport/session.h"

namespace tarnwel::transport {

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
