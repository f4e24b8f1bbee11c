/*
 * Hands comparing and wiping to the library; sizes are compared first because CRYPTO_memcmp reads
 * equally many octets from both.
 */
#include "platform/crypto/secret.h"

#include <openssl/crypto.h>

namespace tarnwel::crypto {

bool SameSecret(ByteView a, ByteView b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

void Wipe(std::span<uint8_t> secret) { OPENSSL_cleanse(secret.data(), secret.size()); }

}  // namespace tarnwel::crypto
