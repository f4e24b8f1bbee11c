/*
 * Makes a UUID by filling 16 octets and then overwriting the version and variant bits, and formats
 * it as text.
 */
#include "platform/crypto/uuid.h"

#include "base/text.h"

namespace tarnwel::crypto {

Uuid RandomUuid(Random& random) {
    constexpr uint8_t version4 = 0x40;
    constexpr uint8_t variant = 0x80;
    Uuid id;
    random.Fill(id);
    id[6] = static_cast<uint8_t>((id[6] & 0x0F) | version4);
    id[8] = static_cast<uint8_t>((id[8] & 0x3F) | variant);
    return id;
}

std::string UuidText(const Uuid& id) {
    std::string text = Hex(id);
    // Positions count the hyphens already inserted, so they must ascend.
    for (const size_t at : {8U, 13U, 18U, 23U}) text.insert(at, 1, '-');
    return text;
}

}  // namespace tarnwel::crypto
