#include "matter/message/cipher.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/kit/octets.h"

namespace tarnwel::message {
namespace {

using kit::FromHex;
using kit::Show;

Key key(std::string_view digits) {
    const Bytes octets = FromHex(digits);
    Key key;
    std::copy(octets.begin(), octets.end(), key.begin());
    return key;
}

const Key sessionKey = key("000102030405060708090a0b0c0d0e0f");
const Key groupKey = key("a6f5306baf6d050af23ba4bd6b9dd960");

const Header unicast{.SessionID = 0x1234, .MessageCounter = 1};
const ProtocolHeader read{
    .Initiator = true, .NeedsAck = true, .Opcode = 2, .ExchangeID = 0x5678, .ProtocolID = 1};
const Header toGroup{.SessionID = 0xB9F7,
                     .SessionType = SessionType::Group,
                     .Privacy = true,
                     .MessageCounter = 0x01020304,
                     .Source = 1,
                     .DestGroup = 0x0102};
const ProtocolHeader invoke{.Initiator = true, .Opcode = 8, .ExchangeID = 1, .ProtocolID = 1};

std::string show(const Result<Opened>& opened) {
    if (!opened) return opened.error().Text();
    return Format("counter {:x} source {:x} opcode {} payload {}", opened->Header.MessageCounter,
                  opened->Header.Source.value_or(0), opened->Protocol.Opcode, Hex(opened->Payload));
}

TEST(Cipher, SealsAndOpensUnicast) {
    Cipher cipher(sessionKey);
    const auto sealed = cipher.Seal(unicast, 0, read, FromHex("1518"));
    EXPECT_EQ(Show(sealed), "00341200010000003c45f64a9ba5290ce4ee0cf765e698171a339016e533bd6e");
    EXPECT_EQ(show(cipher.Open(*sealed, 0)), "counter 1 source 0 opcode 2 payload 1518");
    EXPECT_EQ(show(cipher.Open(*sealed, 1)), crypto::ErrNotAuthentic.Text);
    for (size_t i = 0; i < sealed->size(); i++) {
        Bytes changed = *sealed;
        changed[i] ^= 1;
        EXPECT_FALSE(cipher.Open(changed, 0)) << i;
    }
}

TEST(Cipher, SealsAndOpensGroupMessagesWithPrivacy) {
    Cipher cipher(groupKey);
    const auto sealed = cipher.Seal(toGroup, 1, invoke, FromHex("1518"));
    EXPECT_EQ(
        Show(sealed),
        "06f7b981783b138c78aaab88c2f9df0250b03dac36adbbbd16535fe321416d2daab2833e9fbe57b752b6");
    EXPECT_EQ(show(cipher.OpenGroup(*sealed)), "counter 1020304 source 1 opcode 8 payload 1518");

    // Shorter than the hidden part and a tag.
    EXPECT_EQ(show(cipher.OpenGroup(ByteView(*sealed).first(4 + 14 + 15))), ErrTruncated.Text);
}

TEST(Cipher, PrivacyIsForGroups) {
    Cipher cipher(sessionKey);
    Header header = unicast;
    header.Privacy = true;
    EXPECT_EQ(Show(cipher.Seal(header, 0, read, {})), ErrPrivacyGroupOnly.Text);
    EXPECT_EQ(show(cipher.Open(FromHex("00341280010000003c45f64a9ba5290ce4ee0cf765e69817"), 0)),
              ErrPrivacyGroupOnly.Text);
}

TEST(Cipher, GroupMessageNamesItsSender) {
    Cipher cipher(groupKey);
    Header header = toGroup;
    header.Privacy = false;
    header.Source.reset();
    const auto sealed = cipher.Seal(header, 1, invoke, {});
    ASSERT_TRUE(sealed);
    EXPECT_EQ(show(cipher.OpenGroup(*sealed)),
              "message: a group message needs a group session and a source node ID");
}

TEST(Keys, OfGroups) {
    const auto operational =
        GroupOperationalKey(FromHex("235bf7e62823d358dca4ba50b1535f4b"), 0x87E1B004E235A130);
    ASSERT_TRUE(operational);
    EXPECT_EQ(Hex(*operational), Hex(groupKey));
    EXPECT_EQ(GroupSessionID(*operational), 0xB9F7);
    EXPECT_EQ(GroupOperationalKey(Bytes(15), 1).error().Text(), ErrKeySize.Text);
}

}  // namespace
}  // namespace tarnwel::message
