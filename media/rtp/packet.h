#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <type_traits>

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

// Sequence numbers and timestamps wrap around (RFC 1982). The later of two is the one that is less
// than half the range ahead.

// How far `a` is ahead of `b`; below zero when it is behind.
template <std::unsigned_integral Serial>
constexpr std::make_signed_t<Serial> Ahead(Serial a, std::type_identity_t<Serial> b) {
    return static_cast<std::make_signed_t<Serial>>(static_cast<Serial>(a - b));
}

// Returns numbers that don't wrap: it adds the signed step from each number to the next. The first
// number stays the same; an older one may come out below zero.
template <std::unsigned_integral Serial>
class Unwrapper {
public:
    int64_t Unwrap(Serial next) {
        last = last ? *last + Ahead(next, static_cast<Serial>(*last)) : next;
        return *last;
    }

private:
    std::optional<int64_t> last;
};

// The first octet's common parts in RTP and RTCP packets.

inline constexpr uint8_t versionBits = 0xc0;
inline constexpr uint8_t version2 = 0x80;
inline constexpr uint8_t paddingBit = 0x20;
inline constexpr size_t wordSize = 4;

// The last octet of padding is its length. False when that is impossible.
inline bool removePadding(ByteView& body) {
    if (body.empty() || body.back() == 0 || body.back() > body.size()) return false;
    body = body.first(body.size() - body.back());
    return true;
}

}  // namespace tarnwel::rtp
