/*
 * Checks the sealing and opening of messages, and the derivation of their keys, against fixed
 * octets. The tests seal a header, a protocol header and a payload, compare the whole result as
 * hex, and open it again with the same cipher, so both directions must agree with the vectors and
 * not just with each other. Errors are compared by their text.
 */
#include "matter/message/cipher.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::message {
namespace {

using kit::ArrayFromHex;
using kit::FromHex;
using kit::Show;

const Key sessionKey = ArrayFromHex<16>("000102030405060708090a0b0c0d0e0f");
// The OfGroups test must derive this same key, and from it 0xB9F7, the session ID of `toGroup`.
const Key groupKey = ArrayFromHex<16>("a6f5306baf6d050af23ba4bd6b9dd960");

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
    // A header without a source shows as source 0, so this text can't tell the two apart.
    if (!opened) return opened.error().Text();
    return Format("counter {:x} source {:x} opcode {} payload {}", opened->Header.MessageCounter,
                  opened->Header.Source.value_or(0), opened->Protocol.Opcode, Hex(opened->Payload));
}

TEST(Cipher, SealsAndOpensUnicast) {
    Cipher cipher(sessionKey);
    // 8 octets of header stay readable; 6 of protocol header, 2 of payload and 16 of tag follow,
    // 32 in all.
    const auto sealed = cipher.Seal(unicast, 0, read, FromHex("1518"));
    EXPECT_EQ(Show(sealed), "00341200010000003c45f64a9ba5290ce4ee0cf765e698171a339016e533bd6e");
    EXPECT_EQ(show(cipher.Open(*sealed, 0)), "counter 1 source 0 opcode 2 payload 1518");
    // The node ID is part of the nonce, so a wrong one fails just as changed octets do.
    EXPECT_EQ(show(cipher.Open(*sealed, 1)), "ccm: message authentication failed");
    // Flips one bit in each octet of the header, the ciphertext and the tag in turn. The test asks
    // only for a failure, not for a certain error, since a changed header may be refused before
    // the tag is checked.
    for (size_t i = 0; i < sealed->size(); i++) {
        Bytes changed = *sealed;
        changed[i] ^= 1;
        EXPECT_FALSE(cipher.Open(changed, 0)) << i;
    }
}

// The nonce includes the sender's node, though the header doesn't, and leaves out the reserved
// flags.
TEST(Cipher, OpensWhatANewerPeerSealed) {
    // 0x1c sets three security bits that decoding ignores. They are 0 in the nonce, but the header
    // is authenticated as it was sent, with them.
    Bytes message = FromHex("00 3412 1c 04030201");
    const Bytes nonce = FromHex("00 04030201 8877665544332211");
    Append(message,
           *crypto::SealCcm(sessionKey, nonce, FromHex("05027856 0100 1518"), message, 16));
    EXPECT_EQ(show(Cipher(sessionKey).Open(message, 0x1122334455667788)),
              "counter 1020304 source 0 opcode 2 payload 1518");
}

TEST(Cipher, SealsAndOpensGroupMessagesWithPrivacy) {
    Cipher cipher(groupKey);
    // The first 4 octets stay clear. The 14 hidden ones are the counter with 4, the source with 8
    // and the group with 2.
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
    // The first test's message with the privacy bit set and its end cut off. The error must name
    // the flag, not the tag that can't match either.
    EXPECT_EQ(show(cipher.Open(FromHex("00341280010000003c45f64a9ba5290ce4ee0cf765e69817"), 0)),
              ErrPrivacyGroupOnly.Text);
}

TEST(Cipher, GroupMessageNamesItsSender) {
    Cipher cipher(groupKey);
    Header header = toGroup;
    header.Privacy = false;
    // Seal takes the node ID as an argument and so works without a source, but OpenGroup has only
    // the header to learn the sender from.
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
    EXPECT_EQ(Hex(PrivacyKey(*operational)), "01f8d1927126f194082572d49b1fdc73");
    EXPECT_EQ(GroupOperationalKey(Bytes(15), 1).error().Text(), ErrKeySize.Text);

    const auto identityProtection =
        GroupOperationalKey(FromHex("4a71cdd7b2a3ca9024f96f3c96a19dee"), 0x87E1B004E235A130);
    EXPECT_EQ(Hex(*identityProtection), "9bc61cd9c62a2df6d64dfcaa9dc472d4");
}

// The first example of RFC 5869 gives 42 of the 48 octets.
TEST(Keys, OfSessionsComeInTheirOrder) {
    const auto keys = DeriveSessionKeys(Bytes(22, 0x0b), FromHex("000102030405060708090a0b0c"),
                                        AsText(FromHex("f0f1f2f3f4f5f6f7f8f9")));
    EXPECT_EQ(Hex(keys.I2R), "3cb25f25faacd57a90434f64d0362f2a");
    EXPECT_EQ(Hex(keys.R2I), "2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
    // The two keys take 32 of the example's 42 octets, which leaves 10, or 20 hex digits, to
    // compare.
    EXPECT_EQ(Hex(keys.AttestationChallenge).substr(0, 20), "34007208d5b887185865");
}

}  // namespace
}  // namespace tarnwel::message
