/*
 * Signs and verifies with Ed25519 and agrees on shared secrets with X25519, on raw keys that are
 * turned into library keys for each call. The caller's own private key must be valid, as failures
 * there go to must, while a bad key or signature from the other side is an ordinary result.
 */
#include "platform/crypto/curve25519.h"

#include "platform/crypto/openssl.h"

namespace tarnwel::crypto {
namespace {

evpKey privateKey(const char* kind, ByteView secret) {
    return evpKey(must(
        EVP_PKEY_new_raw_private_key_ex(nullptr, kind, nullptr, secret.data(), secret.size())));
}

evpKey publicKey(const char* kind, ByteView point) {
    // Null when the library refuses the point, for instance for its length. Callers must check,
    // since must isn't used here.
    return evpKey(
        EVP_PKEY_new_raw_public_key_ex(nullptr, kind, nullptr, point.data(), point.size()));
}

Key25519 publicOf(const char* kind, ByteView secret) {
    const evpKey key = privateKey(kind, secret);
    Key25519 point;
    size_t length = point.size();
    must(EVP_PKEY_get_raw_public_key(key.get(), point.data(), &length) == 1);
    return point;
}

}  // namespace

Key25519 Ed25519Public(ByteView seed) { return publicOf("ED25519", seed); }

Ed25519Signature SignEd25519(ByteView seed, ByteView message) {
    const evpKey key = privateKey("ED25519", seed);
    const digestContext context(must(EVP_MD_CTX_new()));
    // The digest stays null because Ed25519 does its own hashing and takes the message in one
    // call.
    must(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Ed25519Signature signature;
    size_t length = signature.size();
    must(EVP_DigestSign(context.get(), signature.data(), &length, message.data(), message.size()) ==
         1);
    return signature;
}

bool VerifyEd25519(ByteView publicPoint, ByteView message, ByteView signature) {
    const evpKey key = publicKey("ED25519", publicPoint);
    const digestContext context(must(EVP_MD_CTX_new()));
    // The order matters: a null key must stop the chain before it reaches the library.
    const bool good =
        key != nullptr &&
        EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
        EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                         message.size()) == 1;
    forgetFailures();
    return good;
}

Key25519 X25519Public(ByteView secret) { return publicOf("X25519", secret); }

Result<Key25519> X25519(ByteView secret, ByteView peer) {
    const evpKey own = privateKey("X25519", secret);
    const evpKey other = publicKey("X25519", peer);
    const evpKeyContext context(must(EVP_PKEY_CTX_new_from_pkey(nullptr, own.get(), nullptr)));
    Key25519 shared;
    size_t length = shared.size();
    must(EVP_PKEY_derive_init(context.get()) == 1);
    // The derivation itself fails when the shared result would be all zero.
    if (other == nullptr || EVP_PKEY_derive_set_peer(context.get(), other.get()) != 1 ||
        EVP_PKEY_derive(context.get(), shared.data(), &length) != 1) {
        forgetFailures();
        return ErrPeerKey;
    }
    return shared;
}

}  // namespace tarnwel::crypto
