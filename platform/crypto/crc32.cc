#include "platform/crypto/crc32.h"

#include <zlib.h>

namespace tarnwel::crypto {

uint32_t Crc32(ByteView octets) { return ~RawCrc32(0xFFFFFFFF, octets); }

uint32_t RawCrc32(uint32_t start, ByteView octets) {
    if (octets.empty()) return start;  // zlib takes a null pointer for another request
    return ~static_cast<uint32_t>(
        crc32_z(~start, octets.data(), octets.size()));  // crc32_z inverts its start and its result
}

}  // namespace tarnwel::crypto
