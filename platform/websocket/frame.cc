/*
 * Encodes and decodes single WebSocket frames in memory, without keeping state between calls.
 * AppendFrame writes the shortest length form that fits and masks the payload; ReadFrame checks
 * the header as its parts arrive and asks for more octets by returning an empty optional. Joining
 * fragments is left to the caller.
 */
#include "platform/websocket/frame.h"

#include <algorithm>

namespace tarnwel::ws {
namespace {

constexpr uint8_t finalBit = 0x80;
constexpr uint8_t reservedBits = 0x70;
constexpr uint8_t opcodeBits = 0x0f;

constexpr uint8_t maskedBit = 0x80;
constexpr uint8_t lengthBits = 0x7f;
constexpr uint8_t maxShortLength = 125;
constexpr uint8_t length16Follows = 126;
constexpr uint8_t length64Follows = 127;

// XOR is its own inverse, so the same call masks and unmasks. The key's first octet falls on the
// octet at `from`.
template <class Octets>
void applyMask(Octets& octets, size_t from, ByteView key) {
    for (size_t i = from; i < octets.size(); i++) octets[i] ^= key[(i - from) % sizeof(MaskingKey)];
}

}  // namespace

void AppendFrame(Bytes& to, Opcode opcode, ByteView payload, const MaskingKey& key) {
    to.push_back(finalBit | static_cast<uint8_t>(opcode));
    if (payload.size() <= maxShortLength) {
        to.push_back(maskedBit | static_cast<uint8_t>(payload.size()));
    } else if (payload.size() <= UINT16_MAX) {
        to.push_back(maskedBit | length16Follows);
        AppendBig(to, static_cast<uint16_t>(payload.size()));
    } else {
        to.push_back(maskedBit | length64Follows);
        AppendBig<uint64_t>(to, payload.size());
    }
    Append(to, key);
    Append(to, payload);
    applyMask(to, to.size() - payload.size(), key);
}

Result<std::optional<Frame>> ReadFrame(ByteView octets, size_t maxPayload) {
    const std::optional<Frame> incomplete;
    if (octets.size() < 2) return incomplete;
    if ((octets[0] & reservedBits) != 0) return Error("ws: reserved bits set");
    Frame frame{.Final = (octets[0] & finalBit) != 0,
                .Opcode = static_cast<Opcode>(octets[0] & opcodeBits)};

    uint64_t length = octets[1] & lengthBits;
    // 126 and 127 aren't lengths but announce one of 2 or 8 octets: 82 fe 007e means 126.
    const size_t lengthSize = length == length16Follows ? 2 : length == length64Follows ? 8 : 0;
    const size_t keySize = (octets[1] & maskedBit) != 0 ? sizeof(MaskingKey) : 0;
    auto rest = octets.subspan(2);
    if (rest.size() < lengthSize) return incomplete;
    if (lengthSize == 2) length = ReadBig<uint16_t>(rest);
    if (lengthSize == 8) length = ReadBig<uint64_t>(rest);
    rest = rest.subspan(lengthSize);

    // Control frames ignore maxPayload, so a ping still gets through between fragments when no
    // room is left.
    if (frame.Opcode >= Opcode::Close) {
        if (!frame.Final || length > maxShortLength) return Error("ws: bad control frame");
    } else if (length > maxPayload) {
        return Error("ws: frame too large");
    }
    if (rest.size() < keySize + length) return incomplete;

    frame.Payload = AsText(rest.subspan(keySize, static_cast<size_t>(length)));
    // Here rest starts with the key, of which applyMask uses the first 4 octets.
    if (keySize != 0) applyMask(frame.Payload, 0, rest);
    frame.Size = 2 + lengthSize + keySize + frame.Payload.size();
    return std::optional(std::move(frame));
}

}  // namespace tarnwel::ws
