#include "platform/crypto/hash.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

using kit::FromHex;

TEST(Hash, StandardExamples) {
    EXPECT_EQ(Hex(Sha1({AsBytes("a"), {}, AsBytes("bc")})),
              "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(Hex(Sha256({AsBytes("ab"), AsBytes("c")})),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(Hex(Sha512({AsBytes("abc")})),
              "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
              "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f");
}

TEST(Hash, StreamGoesOnAfterItsSum) {
    Sha256Stream stream;
    EXPECT_EQ(Hex(stream.Sum()), Hex(Sha256(ByteView())));
    stream.Add(AsBytes("ab"));
    EXPECT_EQ(Hex(stream.Sum()), Hex(Sha256(AsBytes("ab"))));
    stream.Add(AsBytes("c"));
    EXPECT_EQ(Hex(stream.Sum()),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Hmac, StandardExamples) {
    const ByteView key = AsBytes("Jefe");
    const auto parts = {AsBytes("what do ya want "), AsBytes("for nothing?")};
    EXPECT_EQ(Hex(HmacSha1(key, parts)), "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79");
    EXPECT_EQ(Hex(HmacSha256(key, parts)),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    EXPECT_EQ(Hex(HmacSha512(key, parts)),
              "164b7a7bfcf819e2e395fbe73b56e0a387bd64222e831fd610270cd7ea250554"
              "9758bf75c05a994a6d034f65f8f0e6fdcaeab1a34d4a6b4b636e070a38bce737");
    // A key longer than the hash's block is hashed first.
    EXPECT_EQ(Hex(HmacSha256(Bytes(131, 0xaa), {AsBytes("Test Using Larger Than Block-Size Key - "
                                                        "Hash Key First")})),
              "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54");
}

TEST(Hkdf, StandardExamples) {
    const Bytes secret(22, 0x0b);
    const Bytes salt = FromHex("000102030405060708090a0b0c");
    const Bytes info = FromHex("f0f1f2f3f4f5f6f7f8f9");
    EXPECT_EQ(
        Hex(HkdfSha256(secret, salt, info, 42)),
        "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    EXPECT_EQ(
        Hex(HkdfSha256(secret, {}, {}, 42)),
        "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8");
    EXPECT_EQ(
        Hex(HkdfSha512(secret, salt, info, 42)),
        "832390086cda71fb47625bb5ceb168e4c8e26a1a16ed34d9fc7fe92c1481579338da362cb8d9f925d7cb");
}

TEST(Pbkdf2, StandardExample) {
    EXPECT_EQ(Hex(Pbkdf2Sha256(AsBytes("passwd"), AsBytes("salt"), 1, 64)),
              "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
              "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783");
}

// RFC 1321, A.5.
TEST(Md5, StandardExamples) {
    EXPECT_EQ(Hex(Md5({})), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(Hex(Md5(AsBytes("message digest"))), "f96b697d7cb7938d525a2f31aaf161d0");
}

TEST(Crc32, KnownValues) {
    EXPECT_EQ(Crc32(AsBytes("123456789")), 0xCBF43926);  // the check value of CRC catalogues
    EXPECT_EQ(Crc32c(AsBytes("123456789")), 0xE3069283);
    EXPECT_EQ(RawCrc32(7, {}), 7U);
    // The payload of a camera's packet, and the checksum that came with it.
    const Bytes payload = FromHex(
        "976c1f4fd3755019996a487cf33032bc81265cef5cc6fe9724d241bf2ab79b739536117b841b52629b12385c"
        "d3074f88b7357cb47ca782ec47a14f8939fba225fb0227");
    EXPECT_EQ(RawCrc32(0, payload), 0x42824554U);
}

}  // namespace
}  // namespace tarnwel::crypto
