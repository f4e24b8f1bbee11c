#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

// The datagrams of the transport. Each field before the last is a little-endian word:
//
//     3A CF 87 2A | length   | 1 | transaction | checksum | scrambled XML
//     10 CF 87 2A | receiver | 0 | number      | length   | payload
//     20 CF 87 2A | receiver | 0 | none yet    | up to    | 0 | length | bitmap
namespace tarnwel::reolink::udp {

inline constexpr size_t Mtu = 1350;
inline constexpr size_t MaxPayloadSize = Mtu - 20;

// Calls, heartbeats and goodbyes.
struct Negotiation {
    uint32_t Transaction = 0;
    std::string Body;
};

struct Data {
    int32_t Receiver = 0;  // the receiver's id for the connection
    uint32_t Number = 0;   // from 0 in each direction
    ByteView Payload;
};

struct Ack {
    static constexpr uint32_t Nothing = 0xFFFFFFFF;

    int32_t Receiver = 0;
    uint32_t UpTo = Nothing;  // the last packet that came in order
    Bytes Bitmap;             // an octet for each packet after that: 1 if received
};

using Packet = std::variant<Negotiation, Data, Ack>;

// A Data's payload points into `datagram`.
Result<Packet> Decode(ByteView datagram);

Bytes Encode(const Negotiation& packet);
Bytes Encode(const Data& packet);
Bytes Encode(const Ack& packet);
Bytes EncodeNegotiation(std::string body);  // with a new transaction id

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
