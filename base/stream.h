#pragma once

#include <memory>
#include <span>
#include <string>

#include "base/bytes.h"
#include "base/context.h"
#include "base/result.h"

namespace tarnwel {

// Octets both ways: a TCP connection, TLS over one, an encrypted session, a child's pipes, or
// kit::MemoryStream.
//
// One thread may read while another writes, and any may close. A wait ends with its context; a time
// limit that moves is a Scope whose SetLimit another thread calls.
class Stream {
public:
    virtual ~Stream() = default;

    // Waits for at least one octet and gives their number. ErrEnd when the peer has ended in order.
    virtual Result<size_t> Read(const Context& context, std::span<uint8_t> into) = 0;
    // Writes everything. After a failure it is unknown how much was sent, so close the stream.
    virtual Result<void> Write(const Context& context, ByteView octets) = 0;
    // Ends reads and writes in progress with ErrClosed. Can be called again.
    virtual void Close() = 0;

    // Where the octets travel, for logs and access checks: "192.168.1.7:51234", or "" when it has
    // no address.
    virtual std::string Peer() const { return ""; }
    // The same without the port. It tells which connections come from one client.
    std::string PeerHost() const {
        const auto peer = Peer();
        return peer.substr(0, peer.rfind(':'));
    }
    virtual std::string Local() const { return ""; }
};

// Fills `into`; ErrEnd when nothing came at all, ErrCutShort when it ended in between.
Result<void> ReadFull(const Context& context, Stream& stream, std::span<uint8_t> into);

}  // namespace tarnwel
