/*
 * Converts between RTP datagrams and `Packet`, and finds single elements in a packet's extension
 * block. Parse copies the fixed fields but leaves Extensions and Payload as views into the
 * datagram. It keeps the block raw, whatever its profile; Extension walks it on each call. Marshal
 * writes the fields in the same order, with neither padding nor contributing sources.
 */
#include "media/rtp/packet.h"

#include "base/cursor.h"

//     version(2) padding(1) extension(1) sources(4)   marker(1) type(7)   sequence(16)
//     timestamp(32)   SSRC(32)   sources(32 each)   [profile(16) words(16) extensions]   payload

namespace tarnwel::rtp {
namespace {

constexpr uint8_t extensionBit = 0x10;
constexpr uint8_t sourceCountBits = 0x0f;
constexpr uint8_t markerBit = 0x80;
constexpr uint8_t payloadTypeBits = 0x7f;

constexpr uint16_t oneOctetProfile = 0xbede;  // id(4) length less one(4)
constexpr uint16_t twoOctetProfile = 0x1000;  // id(8) length(8); its last four bits are free
constexpr uint8_t oneOctetEnd = 15;

}  // namespace

ByteView Packet::Extension(uint8_t id) const {
    const bool isShort = ExtensionProfile == oneOctetProfile;
    if (!isShort && (ExtensionProfile & 0xfff0) != twoOctetProfile) return {};
    for (Cursor in(Extensions); !in.AtEnd();) {
        const uint8_t first = in.Octet();
        if (first == 0) continue;  // padding
        const int found = isShort ? first >> 4 : first;
        if (isShort && found == oneOctetEnd) break;
        // The short form packs the length less one into the low four bits: 0x32 is id 3 with three
        // octets. The long form spends a second octet on the length.
        const auto value = in.Take(isShort ? (first & 0x0f) + 1 : in.Octet());
        if (found == id) return value;
    }
    return {};
}

Result<Packet> Parse(ByteView octets) {
    Cursor in(octets);
    const uint8_t first = in.Octet();
    const uint8_t second = in.Octet();
    // Initializers in braces run in the order written, so these reads follow the wire.
    Packet packet{.Marker = (second & markerBit) != 0,
                  .PayloadType = static_cast<uint8_t>(second & payloadTypeBits),
                  .Sequence = in.Big<uint16_t>(),
                  .Timestamp = in.Big<uint32_t>(),
                  .SSRC = in.Big<uint32_t>()};
    in.Skip((first & sourceCountBits) * wordSize);
    if ((first & extensionBit) != 0) {
        packet.ExtensionProfile = in.Big<uint16_t>();
        packet.Extensions = in.Take(in.Big<uint16_t>() * wordSize);
    }
    packet.Payload = in.TakeRest();
    if (in.Failed() || (first & versionBits) != version2) return ErrMalformed;
    // Padding is cut from the payload alone, so its length can't reach back into the extensions. A
    // payload of 10 octets that ends in 4 keeps 6.
    if ((first & paddingBit) != 0 && !removePadding(packet.Payload)) return ErrMalformed;
    return packet;
}

void Marshal(const Packet& packet, Bytes& into) {
    const bool extended = !packet.Extensions.empty();
    into.clear();
    into.push_back(version2 | (extended ? extensionBit : 0));
    into.push_back((packet.Marker ? markerBit : 0) | (packet.PayloadType & payloadTypeBits));
    AppendBig(into, packet.Sequence);
    AppendBig(into, packet.Timestamp);
    AppendBig(into, packet.SSRC);
    if (extended) {
        AppendBig(into, packet.ExtensionProfile);
        // The field counts words, and the division drops a remainder: the block must be a multiple
        // of four octets, or a reader takes its end for payload.
        AppendBig(into, static_cast<uint16_t>(packet.Extensions.size() / wordSize));
        Append(into, packet.Extensions);
    }
    Append(into, packet.Payload);
}

bool IsRTCP(ByteView datagram) {
    // This octet is the whole type in RTCP, but marker and payload type in RTP. The range
    // therefore equals payload types 64 to 95 with the marker set, which RTP must not use on a
    // shared port.
    return datagram.size() > 1 && datagram[1] >= 192 && datagram[1] <= 223;
}

}  // namespace tarnwel::rtp
