/*
 * Checks certificates and signing requests by making them and reading them back, and reads one
 * certificate made elsewhere. The round trip covers names, times and the key. The foreign one
 * covers what SelfSigned doesn't produce, such as an RSA key and key IDs. Damaged input must be
 * refused, and the PEM test fixes the line length.
 */
#include "platform/crypto/x509.h"

#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "base/base64.h"
#include "platform/crypto/openssl.h"
#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;

// Certificates store whole seconds, so the start has no fraction and the times read back compare
// equal.
const WallTime start{1792266108s};

TEST(Certificate, SelfSigned) {
    const P256Key key = P256Key::Generate();
    const Bytes der = SelfSigned(key, {
                                          .CommonName = "Tarnwel Helper",
                                          .Organization = "Tarnwel",
                                          .DnsNames = {"localhost", "mypi.local"},
                                          .Addresses = {FromHex("7f000001"), Bytes(16)},
                                          .NotBefore = start - 1h,
                                          .NotAfter = start + 24h * 365 * 40,
                                      });
    const auto parsed = Certificate::Parse(der);
    ASSERT_TRUE(parsed) << parsed.error();
    EXPECT_EQ(parsed->CommonName, "Tarnwel Helper");
    EXPECT_EQ(parsed->DnsNames, (std::vector<std::string>{"localhost", "mypi.local"}));
    EXPECT_EQ(parsed->Addresses, (std::vector<Bytes>{FromHex("7f000001"), Bytes(16)}));
    EXPECT_EQ(parsed->NotBefore, start - 1h);
    EXPECT_EQ(parsed->NotAfter, start + 24h * 365 * 40);  // beyond 2050 and 2038
    EXPECT_TRUE(Equal(parsed->PublicPoint, key.Public()));
    // Without its last octet the DER is incomplete, and Parse must report that.
    EXPECT_FALSE(Certificate::Parse(ByteView(der).first(der.size() - 1)));
}

// Made with `openssl req -x509`: RSA, key IDs, and a last day that WallTime can't hold.
TEST(Certificate, MadeByOthers) {
    std::string text = R"(
MIICADCCAWmgAwIBAgIULmKLqd34kM5uQIF8B7DfFuaa5L0wDQYJKoZIhvcNAQEL
BQAwETEPMA0GA1UEAwwGS8O8Y2hlMCAXDTI2MTIyNjA5MzIxOVoYDzk5NjYxMjAx
MDkzMjE5WjARMQ8wDQYDVQQDDAZLw7xjaGUwgZ8wDQYJKoZIhvcNAQEBBQADgY0A
MIGJAoGBANwyxRBmc8tjp7OvicvQZqwXglcu43CSPXVdw+rA/xODReIxDmTvipP9
wzzM06C6VVs/dNLsIS8oYBVzy0sLwMqSUN6eyqJX+kf9NquEbwkIOt+hUa3I/EsZ
CKsCyRQ/Pl9QKSUu9+py8bXSAWbQXm+XFQMxQtcvdD7TJ0NpVjpTAgMBAAGjUzBR
MB0GA1UdDgQWBBS9iFiSnzanP3tKOF1u63v+5EKy2jAfBgNVHSMEGDAWgBS9iFiS
nzanP3tKOF1u63v+5EKy2jAPBgNVHRMBAf8EBTADAQH/MA0GCSqGSIb3DQEBCwUA
A4GBAEPzl4hBCL/1ZIA1TJiY67aMG2odNG9mtu0/xPKJIKS0dPUhqdTDls8e6ffB
1hYX2oPl8c4/jzMnBmiC3Rh7DsyGRp9AOwogWczrj8gL3cdIoM6DjMdW6esozGyG
7DKcjB5+SSEsp4xIvhd5+bFBGhcmADHq3MkbkXxpQnBJWDp0
)";
    // The raw string begins with a line break and has one after each line; they go before
    // decoding.
    std::erase(text, '\n');
    const auto parsed = Certificate::Parse(DecodeBase64(text).value());
    ASSERT_TRUE(parsed) << parsed.error();
    // The "ü" shows that the name comes back as UTF-8.
    EXPECT_EQ(parsed->CommonName, "Küche");
    EXPECT_TRUE(parsed->PublicPoint.empty());
    EXPECT_EQ(Hex(parsed->SubjectKeyId), "bd8858929f36a73f7b4a385d6eeb7bfee442b2da");
    // The certificate is its own issuer, so both IDs name the same key.
    EXPECT_EQ(parsed->AuthorityKeyId, parsed->SubjectKeyId);
    // Parse clamps the end to what WallTime can hold, so the test asks just for a time more than
    // 200 years ahead.
    EXPECT_GT(parsed->NotAfter, start + 24h * 365 * 200);
}

bool isSignedByItsKey(ByteView request) {
    const uint8_t* at = request.data();
    const owned<X509_REQ, X509_REQ_free> read(
        d2i_X509_REQ(nullptr, &at, static_cast<long>(request.size())));
    // A request that doesn't decode gives null, which must be caught before its key is read for
    // the check.
    const bool good =
        read != nullptr && X509_REQ_verify(read.get(), X509_REQ_get0_pubkey(read.get())) == 1;
    forgetFailures();
    return good;
}

TEST(SigningRequest, ProvesItsKey) {
    const P256Key key = P256Key::Generate();
    Bytes request = MakeSigningRequest(key, "CSA");
    // The public point stands uncompressed in the DER, so its hex text can be searched for.
    EXPECT_NE(Hex(request).find(Hex(key.Public())), std::string::npos);
    EXPECT_TRUE(isSignedByItsKey(request));
    // Flipping one bit in the middle breaks either the encoding or the signature; isSignedByItsKey
    // returns false for both.
    request[request.size() / 2] ^= 1;
    EXPECT_FALSE(isSignedByItsKey(request));
}

TEST(Pem, BreaksItsLines) {
    // 48 of the 50 octets fill a line of 64 characters; the last 2 become three characters and one
    // "=".
    EXPECT_EQ(ToPem("LAMP", Bytes(50, 0)),
              "-----BEGIN LAMP-----\n" + std::string(64, 'A') + "\nAAA=\n-----END LAMP-----\n");
    EXPECT_FALSE(P256Key::FromPem(AsText(Bytes())));
}

}  // namespace
}  // namespace tarnwel::crypto
