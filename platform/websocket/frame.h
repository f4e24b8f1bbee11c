#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

// The frames of RFC 6455, section 5.2:
//
//     FIN(1) reserved(3) opcode(4)   MASK(1) length(7)   [length(16 or 64)]   [key(32)]   payload
namespace tarnwel::ws {

enum class Opcode : uint8_t { Continuation, Text, Binary, Close = 8, Ping, Pong };

using MaskingKey = std::array<uint8_t, 4>;

// Appends a whole message as one masked frame.
void AppendFrame(Bytes& to, Opcode opcode, ByteView payload, const MaskingKey& key);

struct Frame {
    bool Final = false;
    ws::Opcode Opcode{};  // may have no name
    std::string Payload;  // unmasked
    size_t Size = 0;      // on the wire
};

// The frame at the start of the octets, or nothing if it isn't complete yet. A text or binary frame
// that is too large fails as soon as its length has arrived.
Result<std::optional<Frame>> ReadFrame(ByteView octets, size_t maxPayload);

}  // namespace tarnwel::ws
