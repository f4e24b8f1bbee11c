#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::rtp {

inline constexpr ErrorKind ErrMalformed{"rtp: malformed packet"};

inline constexpr size_t HeaderSize = 12;  // without an extension
inline constexpr uint32_t VideoClockRate = 90'000;

// An RTP packet (RFC 3550, section 5.1), without its padding and its contributing sources. It only
// points to its octets: to keep a packet longer than the call that gave it, copy them.
struct Packet {
    bool Marker = false;
    uint8_t PayloadType = 0;
    uint16_t Sequence = 0;
    uint32_t Timestamp = 0;
    uint32_t SSRC = 0;
    uint16_t ExtensionProfile = 0;
    ByteView Extensions;  // in whole words of four octets; empty: none
    ByteView Payload;

    // The value of one element of the extensions (RFC 8285); empty when there is none.
    ByteView Extension(uint8_t id) const;
};

Result<Packet> Parse(ByteView octets);
// Replaces the content of `into`, which must not hold the packet's own octets. A buffer that is
// reused needs no new memory.
void Marshal(const Packet& packet, Bytes& into);

// Whether a datagram is RTCP, on a port that RTP and RTCP share (RFC 5761).
bool IsRTCP(ByteView datagram);

}  // namespace tarnwel::rtp
