#pragma once

#include <openssl/bn.h>
#include <openssl/evp.h>

#include <memory>

#include "base/bytes.h"

// For platform/ only: ownership of the library's objects, and its failures.

namespace tarnwel::crypto {

template <auto Free>
struct freeWith {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};

template <class T, auto Free>
using owned = std::unique_ptr<T, freeWith<Free>>;

using bigNumber = owned<BIGNUM, BN_clear_free>;
using bigNumberSpace = owned<BN_CTX, BN_CTX_free>;
using evpKey = owned<EVP_PKEY, EVP_PKEY_free>;
using evpKeyContext = owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using digestContext = owned<EVP_MD_CTX, EVP_MD_CTX_free>;
using octetStream = owned<BIO, BIO_free>;

// For calls that fail only when memory runs out or the library is broken: throws its reason.
void must(bool worked);

template <class T>
T* must(T* made) {
    must(made != nullptr);
    return made;
}

// The library keeps a list of its failures for each thread. This removes those that we have
// handled.
void forgetFailures();

octetStream toStream(std::string_view text);  // which must outlive it

bigNumber toNumber(ByteView bigEndian);  // marked as secret
// Big-endian octets that fill `into`; the number must fit.
void fromNumber(const BIGNUM* number, std::span<uint8_t> into);

const EVP_MD* sha256();

}  // namespace tarnwel::crypto
