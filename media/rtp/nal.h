#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "media/rtp/packet.h"

// H.264 and H.265 video comes in NAL units, whose first octet tells their type. RTP has packets for
// them.
namespace tarnwel::rtp {

// The NAL units of a stream with start codes (00 00 01) between them, as in Annex B of both
// standards. None is empty. Octets without any start code are one unit.
std::vector<ByteView> SplitAnnexB(ByteView stream);

namespace h264 {
constexpr uint8_t TypeOf(uint8_t first) { return first & 0x1f; }
inline constexpr uint8_t IDR = 5;
inline constexpr uint8_t SEI = 6;
inline constexpr uint8_t SPS = 7;
inline constexpr uint8_t PPS = 8;
inline constexpr uint8_t Delimiter = 9;
inline constexpr uint8_t Filler = 12;
inline constexpr uint8_t Aggregation = 24;  // STAP-A; this and the next are only in RTP
inline constexpr uint8_t Fragment = 28;     // FU-A
}  // namespace h264

namespace h265 {
constexpr uint8_t TypeOf(uint8_t first) { return first >> 1 & 0x3f; }
inline constexpr uint8_t VPS = 32;
inline constexpr uint8_t SPS = 33;
inline constexpr uint8_t PPS = 34;
inline constexpr uint8_t Delimiter = 35;
inline constexpr uint8_t Filler = 38;
inline constexpr uint8_t Aggregation = 48;  // this and the next are only in RTP
inline constexpr uint8_t Fragment = 49;
}  // namespace h265

// A fragment's own header has these bits and the type of its unit.
inline constexpr uint8_t FirstFragmentBit = 0x80;
inline constexpr uint8_t LastFragmentBit = 0x40;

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
