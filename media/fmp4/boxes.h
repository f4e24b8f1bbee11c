/*
 * Builds boxes from the inside out: the number helpers and join make octets, box puts a size and a
 * type before them, and fullBox adds version and flags. Each result is a buffer of its own that
 * can be a field of the next call.
 */
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "base/bytes.h"

// Writes boxes (ISO/IEC 14496-12), one inside the other, in the way the standard draws them.
namespace tarnwel::fmp4 {

inline constexpr uint32_t videoTrack = 1;
inline constexpr uint32_t audioTrack = 2;
inline constexpr size_t boxHeaderSize = 8;

using fields = std::initializer_list<ByteView>;

// The type of the number sets the width, so the casts below choose it.
template <class Number>
Bytes big(Number value) {
    Bytes octets;
    AppendBig(octets, value);
    return octets;
}
inline Bytes u8(uint64_t value) { return big(static_cast<uint8_t>(value)); }
inline Bytes u16(uint64_t value) { return big(static_cast<uint16_t>(value)); }
inline Bytes u32(uint64_t value) { return big(static_cast<uint32_t>(value)); }
inline Bytes u64(uint64_t value) { return big(value); }
inline Bytes zeros(size_t count) { return Bytes(count); }

inline Bytes join(fields content) {
    Bytes octets;
    for (const auto field : content) Append(octets, field);
    return octets;
}

// `type` must have four characters. The size counts the header too, so 4 octets of content give
// 12.
inline Bytes box(std::string_view type, fields content) {
    const Bytes payload = join(content);
    return join({u32(boxHeaderSize + payload.size()), AsBytes(type), payload});
}

// `flags` must stay below 2^24, or it would change the version above it.
inline Bytes fullBox(std::string_view type, uint32_t version, uint32_t flags, fields content) {
    return box(type, {u32(version << 24 | flags), join(content)});
}

}  // namespace tarnwel::fmp4
