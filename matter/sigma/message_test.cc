/*
 * Tests the parsing of handshake messages, the destination ID, the resumption proofs and keys, and
 * the JSON form of a resumption record. The parsing tests put TLV messages together as hex digits,
 * so that a field can be left out or given a wrong size, and compare the outcome as text. The
 * cryptographic tests compare with fixed results, so a change in the order or content of the input
 * shows up even if both sides would still agree with each other.
 */
#include "matter/sigma/message.h"

#include <gtest/gtest.h>

#include "matter/sigma/key_agreement.h"
#include "tests/kit/octets.h"

namespace tarnwel::sigma {
namespace {

using kit::ArrayFromHex;
using kit::FromHex;

// Gives consecutive octets, so counting<16>(0x40) runs from 0x40 to 0x4F.
template <size_t N>
std::array<uint8_t, N> counting(uint8_t from) {
    std::array<uint8_t, N> octets;
    for (uint8_t& octet : octets) octet = from++;
    return octets;
}

// Writes one octet string field with a two-octet length, low octet first. For octets(1, 32) that
// is 31 01 20 00 and then `ab` 32 times.
std::string octets(uint8_t tag, size_t length, const char* digits = "ab") {
    Bytes head{0x31, tag};
    AppendLittle(head, static_cast<uint16_t>(length));
    std::string all = Hex(head);
    for (size_t i = 0; i < length; i++) all += digits;
    return all;
}

// Both outcomes become text, so that a table can hold the expected one and a failed test prints
// the actual error.
template <class Message>
std::string read(const std::string& digits) {
    const auto message = Message::Unmarshal(FromHex(digits));
    return message ? "good" : message.error().Text();
}

const std::string malformed = "sigma: malformed message";

TEST(Sigma1, Read) {
    const std::string random = octets(1, 32), id = "240207", to = octets(3, 32),
                      key = octets(4, 65);
    const struct {
        const char* name;
        std::string fields;
        std::string want;
    } cases[] = {
        {"least", random + id + to + key, "good"},
        {"unknown field", random + id + to + key + "240901", "good"},
        {"resumption", random + id + to + key + octets(6, 16) + octets(7, 16), "good"},
        {"resumption without proof", random + id + to + key + octets(6, 16), malformed},
        {"proof without resumption", random + id + to + key + octets(7, 16), malformed},
        {"short random", octets(1, 31) + id + to + key, malformed},
        {"long random", octets(1, 33) + id + to + key, malformed},
        {"short key", random + id + to + octets(4, 64), malformed},
        {"signed session", random + "200207" + to + key, malformed},
        {"session too large", random + "260200000100" + to + key, malformed},
        {"no destination", random + id + key, malformed},
        {"broken parameters", random + id + to + key + "240501", malformed},
    };
    // Adds the start and end of the structure, so the rows hold only fields. In the row with the
    // large session the value is 0x00010000, or 65536, one more than the 16-bit ID can hold.
    for (const auto& c : cases) EXPECT_EQ(read<sigma1>("15" + c.fields + "18"), c.want) << c.name;
    EXPECT_EQ(read<sigma1>(""), malformed);
}

// Checks both sides of each limit: 17 and 2048 octets pass, 16 and 2049 fail. The last case has no
// sealed part.
TEST(Sigma2, SealedPartHasLimits) {
    const std::string start = "15" + octets(1, 32) + "240207" + octets(3, 65);
    EXPECT_EQ(read<sigma2>(start + octets(4, 17) + "18"), "good");
    EXPECT_EQ(read<sigma2>(start + octets(4, 2048) + "18"), "good");
    EXPECT_EQ(read<sigma2>(start + octets(4, 16) + "18"), malformed);
    EXPECT_EQ(read<sigma2>(start + octets(4, 2049) + "18"), malformed);
    EXPECT_EQ(read<sigma2>(start + "18"), malformed);
}

TEST(Identity, EmptyIntermediateIsNone) {
    const std::string start = "15" + octets(1, 1), end = octets(3, 64) + "18";
    const auto with = identity::Unmarshal(FromHex(start + octets(2, 0) + end));
    ASSERT_TRUE(with);
    const auto text = *with->SignedText({}, {});
    // The peer's signature is checked against this text, so both forms of a missing intermediate
    // must give the same bytes.
    EXPECT_EQ(text, *identity::Unmarshal(FromHex(start + end))->SignedText({}, {}));
    EXPECT_EQ(read<identity>(start + octets(2, 401) + end), malformed);
    EXPECT_EQ(read<identity>("15" + end), malformed);
}

TEST(Destination, KnownNode) {
    const auto destination = DestinationID(
        ArrayFromHex<16>("9bc61cd9c62a2df6d64dfcaa9dc472d4"),
        ArrayFromHex<32>("7e171231568dfa17206b3accf8faec2f4d21b580113196f47c7c4deb810a73dc"),
        ArrayFromHex<65>("044a9f42b1ca4840d37292bbc7f6a7e11e22200c976fc900dbc98a7a383a641cb8"
                         "254a2e56d4e295a847943b4e3897c4a773e930277b4d9fbede8a052686bfacfa"),
        0x2906C908D115D362, 0xCD5544AA7B13EF14);
    EXPECT_EQ(Hex(destination), "dc35dd5fc9134cc5544538c9c3fc4297c1ec3370c839136a80e10796451d4c53");
}

TEST(ResumeProof, KnownRecord) {
    const Resumption record{.ID = counting<16>(0x40), .Secret = counting<32>(0)};
    const auto random = counting<32>(0x20);
    EXPECT_EQ(Hex(OfInitiator.Make(record, random, record.ID)), "924ecd3b4360da412fbdc2a06b1eba56");
    // The responder proves a new ID, 0x50 to 0x5F, while the initiator proves the one in the
    // record.
    EXPECT_EQ(Hex(OfResponder.Make(record, random, counting<16>(0x50))),
              "1d46b35f4e15283a17e15183b1d5cf3d");

    // From `openssl kdf`, with the old ID in the salt.
    const auto keys = resumedKeys(record, random);
    EXPECT_EQ(Hex(keys.I2R), "d637a7fa4a10a64dd869ccf791c3e5f1");
    EXPECT_EQ(Hex(keys.R2I), "c95cf3323437a2791890c935541df819");
}

TEST(Resumption, StoredForm) {
    const Resumption record{.ID = counting<16>(1),
                            .FabricIndex = 2,
                            .RootKey = {4, 0, 0},
                            .FabricID = 0xFFFFFFFFFFFFFFFF,
                            .PeerCATs = {7}};
    const std::string text = json::Encode(record);
    // The root key is stored as base64, so 4, 0, 0 becomes BAAA. The fabric ID is the largest
    // 64-bit number and must keep all its digits, which a double would lose.
    EXPECT_EQ(text,
              R"({"ID":[1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16],"Secret":[0,0,0,0,0,0,0,0,0,0,0,0,)"
              R"(0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0],"FabricIndex":2,"RootKey":"BAAA",)"
              R"("FabricID":18446744073709551615,"NodeID":0,"PeerNodeID":0,"PeerCATs":[7]})");
    EXPECT_EQ(json::Encode(*json::Decode<Resumption>(text)), text);
}

}  // namespace
}  // namespace tarnwel::sigma
