#pragma once

#include <cstdint>
#include <initializer_list>

#include "base/bytes.h"

// Inside this package only: the little of ASN.1's distinguished encoding that certificates need.
namespace tarnwel::cert::der {

inline constexpr uint8_t Boolean = 0x01;
inline constexpr uint8_t Integer = 0x02;
inline constexpr uint8_t BitString = 0x03;
inline constexpr uint8_t OctetString = 0x04;
inline constexpr uint8_t ObjectID = 0x06;
inline constexpr uint8_t Utf8String = 0x0C;
inline constexpr uint8_t PrintableString = 0x13;
inline constexpr uint8_t Ia5String = 0x16;
inline constexpr uint8_t UtcTime = 0x17;
inline constexpr uint8_t GeneralizedTime = 0x18;
inline constexpr uint8_t Sequence = 0x30;
inline constexpr uint8_t Set = 0x31;

// An element whose content is the parts, joined; at most 65535 octets.
Bytes Make(uint8_t type, std::initializer_list<ByteView> parts);

// Takes the element at the start of `from` and gives its content, or false when there is none of
// this type.
bool Take(ByteView& from, uint8_t type, ByteView& content);

}  // namespace tarnwel::cert::der
