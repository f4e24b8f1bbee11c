/*
 * Checks reading and writing against published messages, then against damaged and extended copies
 * of them. The published octets come from outside this code, so an error made alike in Message and
 * Writer still shows. The octets stay in named variables because a Message only points to them.
 */
#include "media/stun/message.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::stun {
namespace {

// The examples of RFC 5769.
const ByteView password = AsBytes("VOgYmcXo6WrTqBz/QlBxDz");
constexpr auto request =
    "00010058 2112a442 b7e7a701 bc34d686 fa87dfae 80220010 5354554e 20746573 7420636c 69656e74"
    "00240004 6e0001ff 80290008 932ff9b1 51263b36 00060009 6576746a 3a683676 59202020"
    "00080014 9aeaa70c bfd8cb56 781ef2b5 b2d3f249 c1b571a2 80280004 e57a3bcf";
// The address e112a643 XORed with the cookie 2112a442 is c0000201, or 192.0.2.1.
constexpr auto response4 =
    "0101003c 2112a442 b7e7a701 bc34d686 fa87dfae 8022000b 74657374 20766563 746f7220"
    "00200008 0001a147 e112a643 00080014 2b91f599 fd9e90c3 8c7489f9 2af9ba53 f06be7d7"
    "80280004 c07d4c96";
constexpr auto response6 =
    "01010048 2112a442 b7e7a701 bc34d686 fa87dfae 8022000b 74657374 20766563 746f7220"
    "00200014 0002a147 0113a9fa a5d3f179 bc25f4b5 bed2b9d9"
    "00080014 a382954e 4be67bf1 1784c97c 8292c275 bfe3ed41 80280004 c8fb0b4c";
constexpr auto longTermRequest =
    "00010060 2112a442 78ad3433 c6ad72c0 29da412e 00060012 e3839ee3 8388e383 aae38383 e382afe3"
    "82b90000 0015001c 662f2f34 39396b39 35346436 4f4c3334 6f4c3946 53547679 36347341"
    "0014000b 6578616d 706c652e 6f726700 00080014 f6702465 6dd64a3e 02b8e071 2e85c9a2 8ca89666";

TEST(Message, ReadsThePublishedRequest) {
    const auto octets = kit::FromHex(request);
    const auto message = Message::Parse(octets);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->Method, Method::Binding);
    EXPECT_EQ(message->Class, Class::Request);
    // The name has 9 octets and is padded with three spaces in the message; they must not show up
    // here.
    EXPECT_EQ(message->Text(Attribute::Username), "evtj:h6vY");
    EXPECT_EQ(message->Number<uint32_t>(Attribute::Priority), 0x6e0001ffU);
    EXPECT_EQ(message->Number<uint64_t>(Attribute::Controlled), 0x932ff9b151263b36U);
    EXPECT_TRUE(message->SignedWith(password));
    EXPECT_FALSE(message->SignedWith(AsBytes("another")));
}

TEST(Message, ReadsThePublishedResponses) {
    for (const auto& [hex, want] :
         {std::pair{response4, "192.0.2.1:32853"},
          std::pair{response6, "[2001:db8:1234:5678:11:2233:4455:6677]:32853"}}) {
        const auto octets = kit::FromHex(hex);
        const auto message = Message::Parse(octets);
        ASSERT_TRUE(message) << want;
        EXPECT_EQ(message->Class, Class::Success);
        EXPECT_TRUE(message->SignedWith(password));
        EXPECT_EQ(message->Address(Attribute::MappedAddress).value().Text(), want);
    }
}

TEST(Writer, WritesThePublishedRequestWithALongTermKey) {
    const std::string_view user = "マトリックス";
    // The signature covers the attributes as they stand, so they must be added in the order of the
    // example.
    const auto written =
        Writer(Method::Binding, Class::Request, kit::ArrayFromHex<12>("78ad3433c6ad72c029da412e"))
            .Add(Attribute::Username, AsBytes(user))
            .Add(Attribute::Nonce, AsBytes("f//499k954d6OL34oL9FSTvy64sA"))
            .Add(Attribute::Realm, AsBytes("example.org"))
            .Finish(LongTermKey(user, "example.org", "TheMatrIX"));
    auto want = kit::FromHex(longTermRequest);
    // Finish adds a fingerprint of 8 octets, which the header's length counts. The signature stays
    // the same, as it is made with a length that ends at the signature.
    want[3] += 8;  // the example has no fingerprint
    // Only the part that the example has is compared; Parse then checks the fingerprint behind it.
    EXPECT_EQ(Hex(ByteView(written).first(want.size())), Hex(want));
    EXPECT_TRUE(Message::Parse(written));
}

TEST(Message, CutOrChangedMessagesAreRefused) {
    const auto whole = kit::FromHex(request);
    // The last attribute takes 8 octets: type, length and checksum. Its first two are the type.
    const size_t fingerprint = whole.size() - 8;
    for (size_t i = 0; i < whole.size(); i++) {
        // Every shorter piece fails, either within the header or because its length no longer
        // matches.
        EXPECT_FALSE(Message::Parse(ByteView(whole).first(i))) << i;
        auto changed = whole;
        changed[i] ^= 1;
        const auto message = Message::Parse(changed);
        // With another type the fingerprint is just an unknown attribute after the signature.
        if (i == fingerprint || i == fingerprint + 1) continue;
        // Refusal by Parse or by the signature both count. Mostly the checksum already fails.
        EXPECT_FALSE(message && message->SignedWith(password)) << i;
    }
}

TEST(Message, AttributesAfterTheSignatureDoNotCount) {
    // This example has no fingerprint, which would have to be last, so an attribute can simply be
    // appended.
    auto octets = kit::FromHex(longTermRequest);
    Append(octets, kit::FromHex("00250000"));
    // Without the new length, Parse would refuse the message and the lookup wouldn't be tested.
    octets[3] += 4;
    EXPECT_FALSE(Message::Parse(octets).value().Find(Attribute::UseCandidate));
}

}  // namespace
}  // namespace tarnwel::stun
