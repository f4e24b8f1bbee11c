#include "platform/crypto/openssl.h"

#include <openssl/err.h>

#include <stdexcept>

namespace tarnwel::crypto {

void must(bool worked) {
    if (worked) return;
    char reason[256];
    ERR_error_string_n(ERR_get_error(), reason, sizeof reason);
    ERR_clear_error();
    throw std::runtime_error(std::string("crypto: ") + reason);
}

void forgetFailures() { ERR_clear_error(); }

octetStream toStream(std::string_view text) {
    const char* const start = text.empty() ? "" : text.data();  // the library needs a pointer
    return octetStream(must(BIO_new_mem_buf(start, static_cast<int>(text.size()))));
}

bigNumber toNumber(ByteView bigEndian) {
    bigNumber number(must(BN_secure_new()));
    must(BN_bin2bn(bigEndian.data(), static_cast<int>(bigEndian.size()), number.get()));
    BN_set_flags(number.get(), BN_FLG_CONSTTIME);
    return number;
}

void fromNumber(const BIGNUM* number, std::span<uint8_t> into) {
    must(BN_bn2binpad(number, into.data(), static_cast<int>(into.size())) >= 0);
}

}  // namespace tarnwel::crypto
