#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace tarnwel::crypto {

// CRC-32 as in Ethernet and gzip. It finds damage, not forgery.
uint32_t Crc32(ByteView octets);

// The same polynomial from any start value, without the final inversion: for protocols with a
// variant of their own. Crc32(x) is ~RawCrc32(0xFFFFFFFF, x).
uint32_t RawCrc32(uint32_t start, ByteView octets);

// CRC-32C (Castagnoli), with another polynomial. Meant for short messages: it is slow.
uint32_t Crc32c(ByteView octets);

}  // namespace tarnwel::crypto
