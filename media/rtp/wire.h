#pragma once

#include <cstdint>

#include "base/bytes.h"

// The first octet's common parts in RTP and RTCP packets.
namespace tarnwel::rtp {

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
