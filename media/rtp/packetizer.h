#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "media/rtp/packet.h"

namespace tarnwel::rtp {

inline constexpr size_t MaxPacketSize = 1200;  // with the header

enum class Codec : uint8_t { H264, H265 };

// Splits video into RTP packets: H.264 by RFC 6184 (non-interleaved), H.265 by RFC 7798 (without
// decoding order numbers). Parameter sets share a packet, and a unit that is too large is sent in
// fragments. Delimiters and filler are left out. Not thread-safe.
class Packetizer {
public:
    using Emit = std::function<void(const Packet&)>;

    Packetizer(Codec codec, uint8_t payloadType, uint32_t ssrc, uint16_t firstSequence);

    // `accessUnit` is one picture in Annex B. Its last packet has the marker.
    void Packetize(ByteView accessUnit, uint32_t timestamp, const Emit& emit);

private:
    size_t countAggregable(std::span<const ByteView> units) const;
    ByteView aggregate(std::span<const ByteView> units);
    void fragment(ByteView unit, bool endsPicture, const Emit& emit);
    void send(ByteView payload, bool marker, const Emit& emit);

    const Codec codec;
    Packet next;
    Bytes buffer;
};

}  // namespace tarnwel::rtp
