#include "platform/crypto/hash.h"

#include <openssl/core_names.h>
#include <zlib.h>

#include <stdexcept>

#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"

namespace tarnwel::crypto {
namespace {

using macContext = owned<EVP_MAC_CTX, EVP_MAC_CTX_free>;
using Parts = std::initializer_list<ByteView>;

// The library's name for the algorithm of a sum.
template <class Sum>
constexpr const char* nameOf = nullptr;
template <>
constexpr const char* nameOf<Md5Sum> = "MD5";
template <>
constexpr const char* nameOf<Sha1Sum> = "SHA1";
template <>
constexpr const char* nameOf<Sha256Sum> = "SHA256";
template <>
constexpr const char* nameOf<Sha512Sum> = "SHA512";

// Looking up an algorithm costs more than hashing a short text, so each is fetched once.
template <class Sum>
const EVP_MD* algorithm() {
    static EVP_MD* const fetched = must(EVP_MD_fetch(nullptr, nameOf<Sum>, nullptr));
    return fetched;
}

template <class Sum>
Sum digest(Parts parts) {
    const digestContext context(must(EVP_MD_CTX_new()));
    must(EVP_DigestInit_ex2(context.get(), algorithm<Sum>(), nullptr) == 1);
    for (const ByteView part : parts) {
        must(EVP_DigestUpdate(context.get(), part.data(), part.size()) == 1);
    }
    Sum sum;
    must(EVP_DigestFinal_ex(context.get(), sum.data(), nullptr) == 1);
    return sum;
}

// HMAC with its hash chosen and no key yet.
EVP_MAC_CTX* keyless(const char* hash) {
    EVP_MAC* const algorithm = must(EVP_MAC_fetch(nullptr, "HMAC", nullptr));
    EVP_MAC_CTX* const context = must(EVP_MAC_CTX_new(algorithm));
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(hash), 0),
        OSSL_PARAM_construct_end(),
    };
    must(EVP_MAC_CTX_set_params(context, parameters) == 1);
    return context;
}

template <class Sum>
Sum hmac(ByteView key, Parts parts) {
    static const EVP_MAC_CTX* const prepared = keyless(nameOf<Sum>);
    const macContext context(must(EVP_MAC_CTX_dup(prepared)));
    // The library takes a null pointer as "no key given", so an empty key needs another one.
    const uint8_t none = 0;
    const uint8_t* const start = key.empty() ? &none : key.data();
    must(EVP_MAC_init(context.get(), start, key.size(), nullptr) == 1);
    for (const ByteView part : parts) {
        must(EVP_MAC_update(context.get(), part.data(), part.size()) == 1);
    }
    Sum sum;
    size_t length = 0;
    must(EVP_MAC_final(context.get(), sum.data(), &length, sum.size()) == 1);
    return sum;
}

template <class Sum>
Bytes hkdf(ByteView secret, ByteView salt, ByteView info, size_t length) {
    Sum key = hmac<Sum>(salt, {secret});
    Sum block;
    const Wiper keyWiper(key), blockWiper(block);
    if (length > 255 * block.size()) throw std::length_error("crypto: too long for HKDF");
    Bytes output;
    output.reserve(length);
    for (uint8_t number = 1; output.size() < length; number++) {
        const ByteView before = number == 1 ? ByteView() : ByteView(block);
        block = hmac<Sum>(key, {before, info, {&number, 1}});
        Append(output, ByteView(block).first(std::min(block.size(), length - output.size())));
    }
    return output;
}

}  // namespace

const EVP_MD* sha256() { return algorithm<Sha256Sum>(); }

Sha1Sum Sha1(Parts parts) { return digest<Sha1Sum>(parts); }
Sha256Sum Sha256(Parts parts) { return digest<Sha256Sum>(parts); }
Sha512Sum Sha512(Parts parts) { return digest<Sha512Sum>(parts); }
Md5Sum Md5(ByteView octets) { return digest<Md5Sum>({octets}); }

struct Sha256Stream::state {
    digestContext Context{must(EVP_MD_CTX_new())};
};

Sha256Stream::Sha256Stream() : hash(std::make_unique<state>()) {
    must(EVP_DigestInit_ex2(hash->Context.get(), sha256(), nullptr) == 1);
}

Sha256Stream::Sha256Stream(Sha256Stream&&) noexcept = default;
Sha256Stream& Sha256Stream::operator=(Sha256Stream&&) noexcept = default;
Sha256Stream::~Sha256Stream() = default;

void Sha256Stream::Add(ByteView octets) {
    must(EVP_DigestUpdate(hash->Context.get(), octets.data(), octets.size()) == 1);
}

Sha256Sum Sha256Stream::Sum() const {
    const digestContext copy(must(EVP_MD_CTX_new()));
    must(EVP_MD_CTX_copy_ex(copy.get(), hash->Context.get()) == 1);
    Sha256Sum sum;
    must(EVP_DigestFinal_ex(copy.get(), sum.data(), nullptr) == 1);
    return sum;
}

Sha1Sum HmacSha1(ByteView key, Parts parts) { return hmac<Sha1Sum>(key, parts); }
Sha256Sum HmacSha256(ByteView key, Parts parts) { return hmac<Sha256Sum>(key, parts); }
Sha512Sum HmacSha512(ByteView key, Parts parts) { return hmac<Sha512Sum>(key, parts); }

Bytes HkdfSha256(ByteView secret, ByteView salt, ByteView info, size_t length) {
    return hkdf<Sha256Sum>(secret, salt, info, length);
}

Bytes HkdfSha512(ByteView secret, ByteView salt, ByteView info, size_t length) {
    return hkdf<Sha512Sum>(secret, salt, info, length);
}

Bytes Pbkdf2Sha256(ByteView password, ByteView salt, uint32_t rounds, size_t length) {
    Bytes output(length);
    must(PKCS5_PBKDF2_HMAC(AsText(password).data(), static_cast<int>(password.size()), salt.data(),
                           static_cast<int>(salt.size()), static_cast<int>(rounds), sha256(),
                           static_cast<int>(length), output.data()) == 1);
    return output;
}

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
