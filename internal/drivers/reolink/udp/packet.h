#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/bytes.h"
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

}  // namespace tarnwel::reolink::udp
