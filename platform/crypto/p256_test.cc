#include "platform/crypto/p256.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

using kit::FromHex;
using kit::Show;

constexpr const char* order = "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551";

Scalar scalar(std::string_view digits) {
    const Bytes octets = FromHex(digits);
    Scalar result{};
    std::copy(octets.begin(), octets.end(), result.end() - static_cast<ptrdiff_t>(octets.size()));
    return result;
}

// The example of RFC 6979, A.2.5.
constexpr const char* examplePrivate =
    "c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721";
constexpr const char* examplePublic =
    "0460fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6"
    "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299";
constexpr const char* exampleSignature =  // of "sample"
    "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716"
    "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8";

TEST(P256Key, SignsAndVerifies) {
    const P256Key key = *P256Key::FromScalar(FromHex(examplePrivate));
    EXPECT_EQ(Hex(key.Public()), examplePublic);
    EXPECT_TRUE(VerifyP256(key.Public(), AsBytes("sample"), FromHex(exampleSignature)));
    EXPECT_TRUE(VerifyP256(key.Public(), AsBytes("text"), key.Sign(AsBytes("text"))));

    const RawSignature signature = key.Sign(AsBytes("text"));
    EXPECT_FALSE(VerifyP256(key.Public(), AsBytes("test"), signature));
    EXPECT_FALSE(VerifyP256(P256Key::Generate().Public(), AsBytes("text"), signature));
    EXPECT_FALSE(VerifyP256(key.Public(), AsBytes("text"), ByteView(signature).first(63)));
    EXPECT_FALSE(VerifyP256(key.Public(), AsBytes("text"), Bytes(64)));
    EXPECT_FALSE(VerifyP256(Bytes(65, 4), AsBytes("text"), signature));
}

// NIST's ECDH example, P-256, count 0.
TEST(P256Key, SharedSecret) {
    const P256Key key = *P256Key::FromScalar(
        FromHex("7d7dc5f71eb29ddaf80d6214632eeae03d9058af1fb6d22ed80badb62bc1a534"));
    const Bytes peer = FromHex(
        "04700c48f77f56584c5cc632ca65640db91b6bacce3a4df6b42ce7cc838833d287"
        "db71e509e3fd9b060ddb20ba5c51dcc5948d46fbf640dfe0441782cab85fa4ac");
    EXPECT_EQ(Hex(*key.SharedSecret(peer)),
              "46fc62106420ff012e54a434fbdd2d25ccc5852060561e68040dd7778997bd7b");
    Bytes offCurve = peer;
    offCurve.back() ^= 1;
    EXPECT_TRUE(Is(key.SharedSecret(offCurve).error(), ErrPoint));
    EXPECT_TRUE(Is(key.SharedSecret(Bytes(1)).error(), ErrPoint));  // infinity
}

TEST(P256Key, StoredForms) {
    // As `openssl ecparam -name prime256v1 -genkey -noout` and `openssl pkcs8` write them.
    constexpr const char* sec1 = R"(text before
-----BEGIN EC PRIVATE KEY-----
MHcCAQEEIIYMhV0fXhHNbx/bao1cZBdfJUuT5Xcj+kFXDsYv2Ie2oAoGCCqGSM49
AwEHoUQDQgAELWd5VA/iDkJucI9hwmjxxMXXBlmzel5y8HKKlAqXU0ZvHAQLY07L
jarMoASp1IdToYTJV/mr6bn2l/6P7waOXA==
-----END EC PRIVATE KEY-----
)";
    constexpr const char* pkcs8 = R"(-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQghgyFXR9eEc1vH9tq
jVxkF18lS5PldyP6QVcOxi/Yh7ahRANCAAQtZ3lUD+IOQm5wj2HCaPHExdcGWbN6
XnLwcoqUCpdTRm8cBAtjTsuNqsygBKnUh1OhhMlX+avpufaX/o/vBo5c
-----END PRIVATE KEY-----
)";
    const auto key = P256Key::FromPem(sec1);
    ASSERT_TRUE(key) << key.error();
    EXPECT_EQ("text before\n" + key->Pem(), sec1);
    EXPECT_EQ(P256Key::FromPem(pkcs8)->Public(), key->Public());

    for (const char* wrong : {"", "PRIVATE KEY",
                              R"(-----BEGIN PRIVATE KEY-----
MC4CAQAwBQYDK2VwBCIEIJRC9X7Te+39djgdTh/PYD4hEmpjDAGvOXBYCY9fDYkK
-----END PRIVATE KEY-----
)",
                              R"(-----BEGIN EC PRIVATE KEY-----
MIGkAgEBBDDYACgycqNZrUpwiaB8TcA1xdbPfv94QR77dHuLuhNCX2PGhW9gwqv4
e4XxVddjkGOgBwYFK4EEACKhZANiAARmlYiWjxgveiC6ay56YDpQK/nkheC1d+eh
HZgoyDo5I4yymRuyzjs/NaQFDfzkxvu6vBEP+lHs1EUQOKsIpJGunsrRJ31gL8kr
Fun/VkiNLq1SIVhKN5tQzMJSoUFHlII=
-----END EC PRIVATE KEY-----
)",
                              R"(-----BEGIN ENCRYPTED PRIVATE KEY-----
MIHsMFcGCSqGSIb3DQEFDTBKMCkGCSqGSIb3DQEFDDAcBAjS9N1VJwS8hQICCAAw
DAYIKoZIhvcNAgkFADAdBglghkgBZQMEASoEEL/gIvD1UXfYM8U65rHth7cEgZCS
Al0gO0Egnc/3YyNNh9VTWicWym/G0T8yqHyn+BfeBCXpWfAwGZqrRiTjSMEAYE9G
TSIcp+jpRxMPSbcx4KwTtsvWmLgR6nbBSFV0zT4V4Yczla2S816FsZqwsSLctOaH
CgmXRhK9EggX8fic+1oDkarr1AiAW2v6zqLeEiM+fEVsKCubRbf4BOXIU4uDJhY=
-----END ENCRYPTED PRIVATE KEY-----
)"}) {
        EXPECT_EQ(P256Key::FromPem(wrong).error().Text(), "crypto: not a P-256 key") << wrong;
    }
    EXPECT_FALSE(P256Key::FromScalar(FromHex(order)));
    EXPECT_FALSE(P256Key::FromScalar(Bytes(32)));
}

TEST(Signature, DerForm) {
    const struct {
        const char* raw;
        const char* der;
    } cases[] = {
        {"00000000000000000000000000000000000000000000000000000000000000ff"
         "0000000000000000000000000000000000000000000000000000000000000001",
         "3007020200ff020101"},
        {exampleSignature,
         "3046022100efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716"
         "022100f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Hex(SignatureToDer(FromHex(c.raw))), c.der);
        EXPECT_EQ(Hex(*SignatureFromDer(FromHex(c.der))), c.raw);
    }
    for (const char* wrong : {"", "3007020200ff0201", "3007020200ff02010100", "3006020101"}) {
        EXPECT_FALSE(SignatureFromDer(FromHex(wrong))) << wrong;
    }
}

TEST(Point, Arithmetic) {
    const Point base = Point::Base();
    const Point five = base.Times(scalar("05"));
    EXPECT_EQ(Hex(five.Octets()),  // 5G, from the standards' own table
              "0451590b7a515140d2d784c85608668fdfef8c82fd1f5be52421554a0dc3d033ed"
              "e0c17da8904a727d8ae1bf36bf8a79260d012f00d4d80888d1d0bb44fda16da4");
    const Point two = base.Plus(base);
    EXPECT_EQ(two.Times(scalar("02")).Plus(base).Octets(), five.Octets());
    EXPECT_EQ(five.Minus(two).Octets(), base.Times(scalar("03")).Octets());
    EXPECT_TRUE(five.Minus(five).IsInfinity());
    EXPECT_FALSE(five.IsInfinity());

    EXPECT_EQ(
        Point::Parse(FromHex("0351590b7a515140d2d784c85608668fdfef8c82fd1f5be52421554a0dc3d033"
                             "ed"))
            ->Octets(),
        five.Minus(five.Plus(five)).Octets());  // same X, other Y
    for (const char* wrong : {"", "00", "04",
                              "0551590b7a515140d2d784c85608668fdfef8c82fd1f5be52421554a0d"
                              "c3d033ed"}) {
        EXPECT_FALSE(Point::Parse(FromHex(wrong))) << wrong;
    }
}

TEST(Scalar, ReducedByTheOrder) {
    const std::string zeros(62, '0');
    const struct {
        const char* name;
        std::string number;
        std::string want;
    } cases[] = {
        {"nothing", "", zeros + "00"},
        {"small", "07", zeros + "07"},
        {"the order", order, zeros + "00"},
        {"one less", "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632550",
         "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632550"},
        {"256 ones", std::string(64, 'f'),
         "00000000ffffffff00000000000000004319055258e8617b0c46353d039cdaae"},
        {"40 octets", std::string(80, 'f'),
         "fffffffe00000001431905529c0166cd22159165b6faae70f756a571fc632550"},
    };
    for (const auto& c : cases) EXPECT_EQ(Hex(ReduceScalar(FromHex(c.number))), c.want) << c.name;

    EXPECT_TRUE(IsScalar(FromHex(zeros + "01")));
    EXPECT_TRUE(IsScalar(FromHex(cases[3].number)));
    for (const std::string& wrong :
         {zeros + "00", std::string(order), std::string(64, 'f'), zeros}) {
        EXPECT_FALSE(IsScalar(FromHex(wrong))) << wrong;
    }
}

}  // namespace
}  // namespace tarnwel::crypto
