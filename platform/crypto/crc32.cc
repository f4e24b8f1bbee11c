#include "platform/crypto/crc32.h"

#include <zlib.h>

namespace tarnwel::crypto {

uint32_t Crc32(ByteView octets) { return ~RawCrc32(0xFFFFFFFF, octets); }

uint32_t RawCrc32(uint32_t start, ByteView octets) {
    if (octets.empty()) return start;  // zlib takes a null pointer for another request
    return ~static_cast<uint32_t>(
        crc32_z(~start, octets.data(), octets.size()));  // crc32_z inverts its start and its result
}

uint32_t Crc32c(ByteView octets) {
    constexpr uint32_t polynomial = 0x82F63B78;  // the lowest power in the highest bit
    uint32_t sum = 0xFFFFFFFF;
    for (const auto octet : octets) {
        sum ^= octet;
        for (int bit = 0; bit < 8; bit++) sum = sum >> 1 ^ ((sum & 1) != 0 ? polynomial : 0);
    }
    return ~sum;
}

}  // namespace tarnwel::crypto
