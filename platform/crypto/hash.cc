#include "platform/crypto/hash.h"

#include <openssl/core_names.h>

#include <stdexcept>

#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"

namespace tarnwel::crypto {

// Looking up an algorithm costs more than hashing a short text, so each is fetched once.
const EVP_MD* sha1() {
    static EVP_MD* const algorithm = must(EVP_MD_fetch(nullptr, "SHA1", nullptr));
    return algorithm;
}

const EVP_MD* sha256() {
    static EVP_MD* const algorithm = must(EVP_MD_fetch(nullptr, "SHA256", nullptr));
    return algorithm;
}

const EVP_MD* sha512() {
    static EVP_MD* const algorithm = must(EVP_MD_fetch(nullptr, "SHA512", nullptr));
    return algorithm;
}

namespace {

using macContext = owned<EVP_MAC_CTX, EVP_MAC_CTX_free>;
using Parts = std::initializer_list<ByteView>;

template <class Sum>
Sum digest(const EVP_MD* algorithm, Parts parts) {
    const digestContext context(must(EVP_MD_CTX_new()));
    must(EVP_DigestInit_ex2(context.get(), algorithm, nullptr) == 1);
    for (const ByteView part : parts) {
        must(EVP_DigestUpdate(context.get(), part.data(), part.size()) == 1);
    }
    Sum sum;
    must(EVP_DigestFinal_ex(context.get(), sum.data(), nullptr) == 1);
    return sum;
}

// HMAC with its hash chosen and no key yet. Each use works on a copy.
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

const EVP_MAC_CTX* hmacSha1() {
    static EVP_MAC_CTX* const context = keyless("SHA1");
    return context;
}

const EVP_MAC_CTX* hmacSha256() {
    static EVP_MAC_CTX* const context = keyless("SHA256");
    return context;
}

const EVP_MAC_CTX* hmacSha512() {
    static EVP_MAC_CTX* const context = keyless("SHA512");
    return context;
}

template <class Sum>
Sum hmac(const EVP_MAC_CTX* prepared, ByteView key, Parts parts) {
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
Bytes expand(const EVP_MAC_CTX* prepared, ByteView key, ByteView info, size_t length) {
    Sum block;
    const Wiper wiper(block);
    if (length > 255 * block.size()) throw std::length_error("crypto: too long for HKDF");
    Bytes output;
    output.reserve(length);
    for (uint8_t number = 1; output.size() < length; number++) {
        const ByteView before = number == 1 ? ByteView() : ByteView(block);
        block = hmac<Sum>(prepared, key, {before, info, {&number, 1}});
        Append(output, ByteView(block).first(std::min(block.size(), length - output.size())));
    }
    return output;
}

}  // namespace

Sha1Sum Sha1(Parts parts) { return digest<Sha1Sum>(sha1(), parts); }
Sha256Sum Sha256(Parts parts) { return digest<Sha256Sum>(sha256(), parts); }
Sha512Sum Sha512(Parts parts) { return digest<Sha512Sum>(sha512(), parts); }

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

Sha1Sum HmacSha1(ByteView key, Parts parts) { return hmac<Sha1Sum>(hmacSha1(), key, parts); }

Sha256Sum HmacSha256(ByteView key, Parts parts) {
    return hmac<Sha256Sum>(hmacSha256(), key, parts);
}

Sha512Sum HmacSha512(ByteView key, Parts parts) {
    return hmac<Sha512Sum>(hmacSha512(), key, parts);
}

Sha256Sum HkdfExtractSha256(ByteView secret, ByteView salt) { return HmacSha256(salt, {secret}); }

Bytes HkdfExpandSha256(ByteView key, ByteView info, size_t length) {
    return expand<Sha256Sum>(hmacSha256(), key, info, length);
}

Bytes HkdfSha256(ByteView secret, ByteView salt, ByteView info, size_t length) {
    Sha256Sum key = HkdfExtractSha256(secret, salt);
    const Wiper wiper(key);
    return HkdfExpandSha256(key, info, length);
}

Bytes HkdfSha512(ByteView secret, ByteView salt, ByteView info, size_t length) {
    Sha512Sum key = HmacSha512(salt, {secret});
    const Wiper wiper(key);
    return expand<Sha512Sum>(hmacSha512(), key, info, length);
}

Bytes Pbkdf2Sha256(ByteView password, ByteView salt, uint32_t rounds, size_t length) {
    Bytes output(length);
    must(PKCS5_PBKDF2_HMAC(AsText(password).data(), static_cast<int>(password.size()), salt.data(),
                           static_cast<int>(salt.size()), static_cast<int>(rounds), sha256(),
                           static_cast<int>(length), output.data()) == 1);
    return output;
}

}  // namespace tarnwel::crypto
