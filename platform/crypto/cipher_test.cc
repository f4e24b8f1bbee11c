/*
 * Checks the ciphers against published examples, then against altered input, wrong lengths and
 * repeated use of one key. The authenticated ciphers share a table of examples, which one test
 * runs in both directions and another damages octet by octet. Show turns a result into hex or its
 * error's message, so that one string comparison covers success and failure. The tests of
 * SameSecret and of random numbers are here too.
 */
#include "platform/crypto/cipher.h"

#include <gtest/gtest.h>

#include "platform/crypto/random.h"
#include "platform/crypto/secret.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::crypto {
namespace {

using kit::FromHex;
using kit::Show;

// One example for an authenticated cipher. The octets are in hex, and `sealed` is the encrypted
// text followed by its tag.
struct example {
    const char* name;
    Result<Bytes> (*seal)(ByteView key, ByteView nonce, ByteView plain, ByteView header);
    Result<Bytes> (*open)(ByteView key, ByteView nonce, ByteView sealed, ByteView header);
    const char* key;
    const char* nonce;
    const char* plain;
    const char* header;
    const char* sealed;
};

// SealCcm takes the tag's length as a further argument. Making it a template parameter gives CCM
// the same signature as the other ciphers, so that the table can hold a plain function pointer.
template <size_t Tag>
Result<Bytes> sealCcm(ByteView key, ByteView nonce, ByteView plain, ByteView header) {
    return SealCcm(key, nonce, plain, header, Tag);
}

template <size_t Tag>
Result<Bytes> openCcm(ByteView key, ByteView nonce, ByteView sealed, ByteView header) {
    return OpenCcm(key, nonce, sealed, header, Tag);
}

// The two CCM examples differ in nonce (13 and 7 octets) and in tag (8 and 4), so neither length
// can be taken as fixed. In the second, 4 octets of text and 4 of tag make the 8 of `sealed`.
const example examples[] = {
    {"CCM of RFC 3610", sealCcm<8>, openCcm<8>, "c0c1c2c3c4c5c6c7c8c9cacbcccdcecf",
     "00000003020100a0a1a2a3a4a5", "08090a0b0c0d0e0f101112131415161718191a1b1c1d1e",
     "0001020304050607", "588c979a61c663d2f066d0c2c0f989806d5f6b61dac38417e8d12cfdf926e0"},
    {"CCM of SP 800-38C", sealCcm<4>, openCcm<4>, "404142434445464748494a4b4c4d4e4f",
     "10111213141516", "20212223", "0001020304050607", "7162015b4dac255d"},
    {"GCM with an empty text", SealGcm, OpenGcm, "00000000000000000000000000000000",
     "000000000000000000000000", "", "", "58e2fccefa7e3061367f1d57a4e7455a"},
    {"GCM", SealGcm, OpenGcm, "feffe9928665731c6d6a8f9467308308", "cafebabefacedbaddecaf888",
     "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6"
     "b525b16aedf5aa0de657ba637b39",
     "feedfacedeadbeeffeedfacedeadbeefabaddad2",
     "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e21d514b25466931c7d8f6a5aac84"
     "aa051ba30b396a0aac973d58e0915bc94fbc3221a5db94fae95ae7121a47"},
    {"ChaCha20-Poly1305 of RFC 8439", SealChaCha, OpenChaCha,
     "808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f", "070000004041424344454647",
     "4c616469657320616e642047656e746c656d656e206f662074686520636c617373206f66202739393a20496620492"
     "0"
     "636f756c64206f6666657220796f75206f6e6c79206f6e652074697020666f7220746865206675747572652c20737"
     "56e73637265656e20776f756c642062652069742e",
     "50515253c0c1c2c3c4c5c6c7",
     "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca9671282fafb69da927"
     "2"
     "8b1a71de0a9e060b2905d6a5b67ecd3b3692ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b483"
     "1d7bc3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09e26a7e902ecbd0600691"},
};

TEST(Cipher, StandardExamplesBothWays) {
    for (const example& c : examples) {
        const Bytes key = FromHex(c.key), nonce = FromHex(c.nonce), header = FromHex(c.header);
        EXPECT_EQ(Show(c.seal(key, nonce, FromHex(c.plain), header)), c.sealed) << c.name;
        EXPECT_EQ(Show(c.open(key, nonce, FromHex(c.sealed), header)), c.plain) << c.name;
    }
}

TEST(Cipher, ChangedOctetsDontOpen) {
    const std::string refused = "crypto: message authentication failed";
    for (const example& c : examples) {
        const Bytes key = FromHex(c.key), nonce = FromHex(c.nonce), header = FromHex(c.header);
        const Bytes sealed = FromHex(c.sealed);
        // The loop runs over the text and the tag alike; in the example with an empty text, all 16
        // octets are tag.
        for (size_t i = 0; i < sealed.size(); i++) {
            Bytes changed = sealed;
            // Flips a single bit, so the octet is sure to differ.
            changed[i] ^= 0x10;
            EXPECT_EQ(Show(c.open(key, nonce, changed, header)), refused) << c.name << " at " << i;
        }
        // The text and tag are intact here: the header alone must be enough to make opening fail.
        EXPECT_EQ(Show(c.open(key, nonce, sealed, AsBytes("other"))), refused) << c.name;
        // Three octets are fewer than the shortest tag in the table, so there is no text length to
        // compute and open must refuse at once.
        EXPECT_EQ(Show(c.open(key, nonce, ByteView(sealed).first(3), header)), refused) << c.name;
    }
}

TEST(Cipher, WrongLengthsAreRefused) {
    const std::string refused = "crypto: wrong length of a key, nonce or tag";
    const Bytes key(16), nonce(13);
    EXPECT_EQ(Show(SealCcm(Bytes(15), nonce, {}, {}, 16)), refused);
    // CCM takes nonces of 7 to 13 octets, so 14 is just too long.
    EXPECT_EQ(Show(SealCcm(key, Bytes(14), {}, {}, 16)), refused);
    // CCM's tags have an even length from 4 to 16.
    EXPECT_EQ(Show(SealCcm(key, nonce, {}, {}, 5)), refused);
    // 16 octets would do for AES, but ChaCha20 takes only 32.
    EXPECT_EQ(Show(SealChaCha(key, Bytes(12), {}, {})), refused);
    EXPECT_EQ(Show(SealChaCha(Bytes(32), Bytes(13), {}, {})), refused);
    EXPECT_EQ(Show(SealGcm(key, {}, {}, {})), refused);
    // The nonce of 13 octets stands in for an `iv`, which must have 16.
    EXPECT_EQ(Show(AesCtr(key, nonce, {})), refused);
    // With a nonce of 13 octets CCM has two left for the text's length.
    EXPECT_EQ(SealCcm(key, nonce, Bytes(65535), {}, 16)->size(), 65535U + 16);
    // Two octets count up to 65535, so this text is the first that doesn't fit.
    EXPECT_EQ(Show(SealCcm(key, nonce, Bytes(65536), {}, 16)),
              "crypto: text too long for the cipher");
}

TEST(CcmKey, ServesManyMessages) {
    const Bytes key = FromHex("c0c1c2c3c4c5c6c7c8c9cacbcccdcecf");
    auto ready = CcmKey::New(key, 13, 16);
    ASSERT_TRUE(ready) << ready.error();
    // The text grows from 0 to 39 octets, past the block boundaries at 16 and 32, while the header
    // has 0, 1 or 2.
    for (uint8_t i = 0; i < 40; i++) {
        const Bytes nonce(13, i), text(i, 0x5a), header(i % 3, 0x77);
        const auto sealed = ready->Seal(nonce, text, header);
        // A kept context must give the same octets as a fresh one, whatever it sealed before.
        EXPECT_EQ(Show(sealed), Show(SealCcm(key, nonce, text, header, 16))) << int{i};
        // No message uses a nonce of 0xff octets, as `i` stops at 39. The failure comes before the
        // good Open on purpose: it must leave nothing behind that spoils the next message.
        EXPECT_EQ(Show(ready->Open(Bytes(13, 0xff), *sealed, header)),
                  "crypto: message authentication failed");
        EXPECT_EQ(Show(ready->Open(nonce, *sealed, header)), Hex(text)) << int{i};
    }
    EXPECT_EQ(Show(ready->Seal(Bytes(12), {}, {})), "crypto: wrong length of a key, nonce or tag");
}

TEST(AesCtr, StandardExample) {
    // The 20 octets end within the second block. Its counter comes from adding 1 to the `iv`,
    // whose last octet ff carries into the one before: feff becomes ff00.
    EXPECT_EQ(Show(AesCtr(FromHex("2b7e151628aed2a6abf7158809cf4f3c"),
                          FromHex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff"),
                          FromHex("6bc1bee22e409f96e93d7e117393172aae2d8a57"))),
              "874d6191b620e3261bef6864990db6ce9806f66b");
}

TEST(SameSecret, ComparesEveryOctet) {
    EXPECT_TRUE(SameSecret({}, {}));
    EXPECT_TRUE(SameSecret(AsBytes("abc"), AsBytes("abc")));
    EXPECT_FALSE(SameSecret(AsBytes("abc"), AsBytes("abd")));
    // A common beginning isn't enough: the lengths must match as well.
    EXPECT_FALSE(SameSecret(AsBytes("abc"), AsBytes("ab")));
}

TEST(Random, BelowDrawsAgainToStayUniform) {
    // 2^64 is 1 more than a multiple of 3, so only the highest number must be drawn again.
    kit::ScriptedRandom random(FromHex("ffffffffffffffff fffffffffffffffe"));
    // The first number, 2^64 - 1, is skipped. The second, 2^64 - 2, leaves 2 when divided by 3.
    EXPECT_EQ(random.Below(3), 2U);
    kit::ScriptedRandom even(FromHex("ffffffffffffffff"));
    // 16 divides 2^64, so even the highest number is used, and its remainder is 15. The script
    // holds no second number to draw.
    EXPECT_EQ(even.Below(16), 15U);
    EXPECT_EQ(SystemRandom().Below(1), 0U);
}

// NIST SP 800-38A: F.2.1, F.2.5 and F.3.13, the last cut within its second block.
TEST(AesModes, StandardExamples) {
    const char* const key128 = "2b7e151628aed2a6abf7158809cf4f3c";
    const char* const key256 = "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4";
    const Bytes iv = FromHex("000102030405060708090a0b0c0d0e0f");
    const Bytes text = FromHex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
    const struct {
        decltype(&EncryptCbc) encrypt, decrypt;
        const char* key;
        const char* encrypted;
    } cases[] = {
        {EncryptCbc, DecryptCbc, key128,
         "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {EncryptCbc, DecryptCbc, key256,
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"},
        {EncryptCbc, DecryptCbc, key128, ""},
        {EncryptCfb, DecryptCfb, key128, "3b3fd92eb72dad20333449f8e83cfb4ac8a645"},
    };
    for (const auto& c : cases) {
        const Bytes encrypted = FromHex(c.encrypted);
        // These modes keep the length, so each case encrypts as much of `text` as its answer is
        // long: 32 octets, none for the empty case, and 19 for CFB, which is one block and 3
        // octets.
        const auto plain = ByteView(text).first(encrypted.size());
        EXPECT_EQ(Show(c.encrypt(FromHex(c.key), iv, plain)), c.encrypted);
        EXPECT_EQ(Show(c.decrypt(FromHex(c.key), iv, encrypted)), Hex(plain));
    }
    // 17 octets are one block and 1 octet over.
    EXPECT_TRUE(Is(DecryptCbc(FromHex(key128), iv, Bytes(17)).error(), ErrPartialBlock));
    EXPECT_TRUE(Is(DecryptCfb(Bytes(15), iv, text).error(), ErrKeyLength));
    EXPECT_TRUE(Is(DecryptCfb(FromHex(key128), Bytes(15), text).error(), ErrKeyLength));
}

}  // namespace
}  // namespace tarnwel::crypto
