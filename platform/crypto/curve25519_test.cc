/*
 * Checks both curves against the examples of their RFCs, and that unusable keys and signatures are
 * refused without a crash.
 */
#include "platform/crypto/curve25519.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

using kit::FromHex;

TEST(Ed25519, StandardExample) {  // RFC 8032, test 3
    const Bytes seed = FromHex("c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7");
    const Bytes message = FromHex("af82");
    const Key25519 key = Ed25519Public(seed);
    // Ed25519 is deterministic, so both the public key and the signature can be compared with
    // fixed octets.
    EXPECT_EQ(Hex(key), "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025");
    const Ed25519Signature signature = SignEd25519(seed, message);
    EXPECT_EQ(Hex(signature),
              "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
              "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a");
    EXPECT_TRUE(VerifyEd25519(key, message, signature));
    // One changed bit in the message, a signature one octet short and a key one octet short must
    // each fail by themselves.
    EXPECT_FALSE(VerifyEd25519(key, FromHex("af83"), signature));
    EXPECT_FALSE(VerifyEd25519(key, message, ByteView(signature).first(63)));
    EXPECT_FALSE(VerifyEd25519(ByteView(key).first(31), message, signature));
}

TEST(X25519, StandardExample) {  // RFC 7748, 5.2
    const Bytes secret =
        FromHex("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4");
    const Bytes peer = FromHex("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c");
    EXPECT_EQ(Hex(*X25519(secret, peer)),
              "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");
    const Bytes other = FromHex("5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb");
    EXPECT_EQ(Hex(X25519Public(other)),
              "de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f");
    // Either side combines its own secret with the other's public key, and both must reach the
    // same octets.
    EXPECT_EQ(*X25519(secret, X25519Public(other)), *X25519(other, X25519Public(secret)));

    EXPECT_FALSE(X25519(secret, Bytes(32)));  // of small order
    // This one fails earlier than the zero point above: with 31 octets no library key can be made.
    EXPECT_FALSE(X25519(secret, Bytes(31)));
}

}  // namespace
}  // namespace tarnwel::crypto
