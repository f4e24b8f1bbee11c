#pragma once

#include <deque>
#include <map>
#include <span>
#include <vector>

#include "base/clock.h"
#include "internal/drivers/reolink/udp/packet.h"

namespace tarnwel::reolink::udp {

// Gives the datagram a new transaction id.
Bytes EncodeNegotiation(std::string body);

// The protocol of an open connection, without a socket, a thread or a timer: it takes datagrams and
// ticks, and returns the datagrams to send. It has no send window. Every tick acknowledges the
// received packets. Twice a second it sends all unacknowledged packets again.
//
// After an error the connection is over, but received data can still be read.
class Link {
public:
    static constexpr Duration TickPeriod = std::chrono::milliseconds(10);

    // The connection's ids: ours, and the camera's.
    Link(int32_t self, int32_t other, MonoTime now);

    Result<void> Receive(ByteView datagram, MonoTime now);  // drops invalid datagrams
    Result<std::vector<Bytes>> Tick(MonoTime now);
    Result<std::vector<Bytes>> Write(ByteView octets);
    Bytes Goodbye() const { return notice("C2D_DISC"); }

    bool Readable() const { return !unread.empty(); }
    size_t Read(std::span<uint8_t> into);

private:
    Result<void> take(const Negotiation& negotiation);
    Result<void> take(const Data& data);
    Result<void> take(const Ack& ack);
    Ack acknowledgement() const;
    Bytes notice(std::string_view name) const;

    const int32_t self;
    const int32_t other;
    MonoTime lastHeard;
    MonoTime nextResend;
    MonoTime nextHeartbeat;

    uint32_t next = 0;
    std::map<uint32_t, Bytes> unacknowledged;  // whole datagrams

    uint64_t want = 0;  // wider than on the wire, where it wraps during a long video
    std::map<uint64_t, Bytes> early;
    std::deque<uint8_t> unread;
};

}  // namespace tarnwel::reolink::udp
