#include "platform/crypto/md5.h"

#include "platform/crypto/openssl.h"

namespace tarnwel::crypto {

Md5Sum Md5(ByteView octets) {
    static EVP_MD* const algorithm = must(EVP_MD_fetch(nullptr, "MD5", nullptr));
    Md5Sum sum;
    must(EVP_Digest(octets.data(), octets.size(), sum.data(), nullptr, algorithm, nullptr) == 1);
    return sum;
}

}  // namespace tarnwel::crypto
