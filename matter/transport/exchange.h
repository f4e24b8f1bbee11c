#pragma once

#include <cstdint>
#include <memory>

#include "matter/transport/errors.h"
#include "matter/transport/session.h"

namespace tarnwel::transport {

// One exchange with a peer, held open for several messages. The last pointer to it closes it at the
// latest.
//
// Any thread may call it. Send waits for the node's event loop, so no hook that runs there may call
// it.
class Exchange {
public:
    virtual ~Exchange() = default;

    virtual std::shared_ptr<transport::Session> Session() const = 0;

    // Returns when the message is written; it is sent again until the peer acknowledges it. Before
    // that another one fails with ErrOutstanding: wait for the peer's answer in between.
    virtual Result<void> Send(uint16_t protocolID, uint8_t opcode, ByteView payload) = 0;

    // The peer's next message, or why none will come: ErrNoAck, ErrNodeClosed.
    virtual Result<Message> Receive(const Context& context) = 0;

    virtual void Close() = 0;  // does not wait; a second call does nothing
};

// What lets a message be answered. The node puts one behind every message, and so does a stand-in
// for it in tests.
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
    uint16_t VendorID = 0;  // of the protocol; 0 is the standard's own
    uint8_t Opcode = 0;
    Bytes Payload;
    std::shared_ptr<Answering> Origin;  // none behind a message to a group

    // Sends an answer of the same protocol and ends the exchange. Returns when it is written.
    Result<void> Reply(uint8_t opcode, ByteView payload) const;

    // Keeps the exchange open for more messages. To be called before the handler returns.
    Result<std::shared_ptr<transport::Exchange>> Exchange() const;
};

}  // namespace tarnwel::transport
