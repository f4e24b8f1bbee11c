#include "matter/attest/attest.h"

#include <gtest/gtest.h>

#include "matter/tlv/node.h"
#include "platform/crypto/x509.h"
#include "tests/kit/octets.h"

namespace tarnwel::attest {
namespace {

using kit::Show;

const Bytes nonce(32, 0xAA);

TEST(BuiltIn, BelongsTogether) {
    const auto credentials = BuiltIn();
    ASSERT_TRUE(credentials) << credentials.error();
    const auto device = crypto::Certificate::Parse(credentials->DAC);
    const auto issuer = crypto::Certificate::Parse(credentials->PAI);
    ASSERT_TRUE(device && issuer);
    EXPECT_EQ(Hex(device->PublicPoint), Hex(credentials->Key.Public()));
    EXPECT_EQ(Hex(device->AuthorityKeyId), Hex(issuer->SubjectKeyId));
    EXPECT_EQ(credentials->VendorID, 0xFFF1);
    EXPECT_EQ(credentials->ProductID, 0x8000);
}

TEST(Elements, HoldWhatIsThere) {
    const auto credentials = BuiltIn();
    const auto elements = AttestationElements(credentials->CD, nonce, 0);
    ASSERT_TRUE(elements);
    const auto fields = tlv::DecodeStruct(*elements);
    ASSERT_TRUE(fields);
    EXPECT_EQ(fields->Kids().size(), 3U);
    EXPECT_EQ(Hex(**fields->Bytes(1, 0, 900)), Hex(credentials->CD));
    EXPECT_EQ(Hex(**fields->Bytes(2, 0, 900)), Hex(nonce));
    EXPECT_EQ(**fields->Uint(3, 0), 0U);

    const std::string start =
        "153001010130"
        "0220" +
        Hex(nonce);
    EXPECT_EQ(Show(AttestationElements(Bytes{1}, nonce, 5, Bytes{7})), start +
                                                                           "24030530040107"
                                                                           "18");
    EXPECT_EQ(Show(NOCSRElements(Bytes{1}, nonce, {}, Bytes{7})), start +
                                                                      "30040107"
                                                                      "18");
}

TEST(Elements, Limits) {
    const auto missing = std::string(ErrMissingValue.Text);
    EXPECT_EQ(Show(AttestationElements({}, nonce, 0)), missing);
    EXPECT_EQ(Show(NOCSRElements(Bytes{1}, Bytes(31))), missing);
    // 41 octets stand around the request.
    EXPECT_EQ(NOCSRElements(Bytes(859), nonce)->size(), 900U);
    EXPECT_EQ(Show(NOCSRElements(Bytes(860), nonce)), "attest: elements longer than 900 bytes");
}

TEST(CSR, IsSignedByItsKey) {
    const auto key = crypto::P256Key::Generate();
    const auto request = CSR(key);
    EXPECT_NE(Hex(request).find("060355040a1303435341"), std::string::npos);  // O=CSA, printable
    const auto point = crypto::ReadSigningRequest(request);
    ASSERT_TRUE(point) << point.error();
    EXPECT_EQ(*point, key.Public());
}

}  // namespace
}  // namespace tarnwel::attest
