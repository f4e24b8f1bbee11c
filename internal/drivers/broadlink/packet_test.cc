
/*
 * Checks the packet functions against octets written out in hexadecimal, without a blaster or a
 * network. Built packets are compared digit by digit; answers are parsed and their result or error
 * text compared. Many cases sit on either side of a size limit.
 */
#include <gtest/gtest.h>

#include "internal/drivers/broadlink/client.h"
#include "tests/kit/octets.h"

namespace tarnwel::broadlink {
namespace {

using kit::FromHex;
using kit::Show;

std::string zeros(size_t octets) { return std::string(2 * octets, '0'); }

TEST(Packet, HelloOnASundayWestOfGreenwich) {
    // 2 March 2025 is a Sunday, sent as 07. The offset -5 becomes fbffffff and the year e907. The
    // octets sum to 1313, and 0xbeaf + 1313 = 0xc3d0, hence d0c3.
    const zone::Civil time{.Year = 2025, .Month = 3, .Day = 2, .Hour = 9, .Minute = 5};
    EXPECT_EQ(Hex(HelloPacket(time, std::chrono::hours(-5))),
              "0000000000000000fbffffffe907050919070203000000000000000000000000"
              "d0c30000000006000000000000000000");
}

TEST(Packet, HelloAnswers) {
    // Ends exactly at 0x40, where the name starts; zeros(63) is one octet short of that. After
    // 41ff0042 and 58 zeros the 01 lands at 0x7e, just before the lock octet, and in the last case
    // at 0x7f.
    const auto head = zeros(0x34) + "0b52 00000000 030201a7df24";
    const std::pair<std::string, const char*> cases[] = {
        {zeros(63), "broadlink: hello answer of 63 bytes"},
        {head, "520b 24dfa7010203 '' false"},
        {head + "2044656e20", "520b 24dfa7010203 'Den' false"},
        {head + "410a1b42", "520b 24dfa7010203 'A B' false"},
        {head + "41ff0042" + zeros(58) + "01", "520b 24dfa7010203 'A\uFFFD' false"},
        {head + zeros(63) + "01", "520b 24dfa7010203 '' true"},
    };
    for (const auto& [answer, want] : cases) {
        const auto said = ParseHello(FromHex(answer));
        EXPECT_EQ(said ? Format("{:x} {} '{}' {}", said->Type, said->MAC, said->Name, said->Locked)
                       : said.error().Text(),
                  want);
    }
}

// The ciphertext and the packet's checksum come from another implementation of AES.
TEST(Packet, Handshake) {
    const Header header{.Type = 0x520b,
                        .Command = Command::Handshake,
                        .Counter = 0x8001,
                        .MAC = "24dfa7010203",
                        .Session = 0x0a0b0c0d};
    const auto packet = Seal(header, HandshakePayload(), DefaultCipher().value()).value();
    EXPECT_EQ(packet.size(), 56 + 80);
    // The payload's octets sum to 0x503, and 0xbeaf + 0x503 = 0xc3b2, hence b2c3. Only the first
    // encrypted block is compared, but the packet's checksum, 00ef, covers the other four too.
    EXPECT_EQ(Hex(ByteView(packet).first(56 + 16)),
              Hex(FromHex("5aa5aa555aa5aa55" + zeros(24) +
                          "00ef 0000 0b52 6500 0180 030201a7df24 0d0c0b0a b2c3 0000"
                          "453452e7f92eda958344930835ef9a6d")));
}

TEST(Packet, Answers) {
    // Puts the code at 0x22 and fills up to 56 octets, a header without payload.
    const auto withError = [](const char* code) { return zeros(0x22) + code + zeros(20); };
    const std::pair<std::string, const char*> cases[] = {
        {zeros(55), "broadlink: answer of 55 bytes"},
        {zeros(56), ""},
        {zeros(56 + 17), "broadlink: 17 bytes isn't whole AES blocks"},
        {withError("fbff"), "broadlink: the device answered error -5"},
        {withError("ffff"),
         "broadlink: the device refused the handshake (unlock it in the Broadlink app)"},
    };
    for (const auto& [answer, want] : cases) {
        EXPECT_EQ(Show(Open(FromHex(answer), DefaultCipher().value())), want);
    }
}

TEST(Packet, BothFramings) {
    // The two types on either side of IsRM4's limit.
    constexpr uint16_t older = 0x4fff;
    constexpr uint16_t rm4 = 0x5000;
    EXPECT_EQ(Hex(RemotePayload(older, Verb::SendCode, FromHex("2600"))), "020000002600");
    EXPECT_EQ(Hex(RemotePayload(rm4, Verb::SendCode, FromHex("2600"))), "0600020000002600");

    // The older framing returns the zeros after 26 as data, while the RM4's length 5 leaves one
    // octet. Length 4 is a valid answer without data.
    const std::tuple<uint16_t, const char*, const char*> cases[] = {
        {older, "04000000 260000", "260000"},
        {older, "040000", "broadlink: short answer"},
        {rm4, "0500 04000000 260000", "26"},
        {rm4, "0400 04000000 00", ""},
        {rm4, "0300 04000000 00", "broadlink: answer says 5 bytes of 7"},
        {rm4, "ffff 04000000 00", "broadlink: answer says 65537 bytes of 7"},
        {rm4, "0400 040000", "broadlink: short answer"},
    };
    for (const auto& [type, payload, want] : cases) {
        EXPECT_EQ(Show(RemoteData(type, FromHex(payload))), want) << payload;
    }
}

}  // namespace
}  // namespace tarnwel::broadlink
