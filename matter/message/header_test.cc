/*
 * Tests both headers in both directions from tables of octets and the text they should read as. A
 * shared check reads each row, writes the result again and compares the octets, then cuts the
 * header at every length to see that it is reported as truncated. Overloads of one text function
 * let the same check serve both header types. What can't be reached by reading, such as a header
 * with two destinations, has its own test of writing.
 */
#include "matter/message/header.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::message {
namespace {

using kit::FromHex;
using kit::Show;

std::string text(const Header& header) {
    std::string all = Format("session {:04x} counter {}", header.SessionID, header.MessageCounter);
    if (header.SessionType == SessionType::Group) all += " group";
    if (header.Privacy) all += " private";
    if (header.Control) all += " control";
    if (header.Source) all += Format(" from {:x}", *header.Source);
    if (header.DestNode) all += Format(" to {:x}", *header.DestNode);
    if (header.DestGroup) all += Format(" to group {:x}", *header.DestGroup);
    // Brackets appear even around nothing, so that empty extensions and absent ones read
    // differently.
    if (header.Extensions) all += " [" + Hex(*header.Extensions) + "]";
    return all;
}

std::string text(const ProtocolHeader& header) {
    std::string all = Format("exchange {:04x} protocol {:x}:{:x} opcode {}", header.ExchangeID,
                             header.VendorID, header.ProtocolID, header.Opcode);
    if (header.Initiator) all += " initiator";
    if (header.NeedsAck) all += " needs ack";
    if (header.AckCounter) all += Format(" acks {}", *header.AckCounter);
    if (header.SecuredExtensions) all += " [" + Hex(*header.SecuredExtensions) + "]";
    return all;
}

struct octetsAndText {
    const char* octets;  // a header; `want` is its content as text, or the error
    const char* want;
    // Needed where reading drops something, such as reserved bits.
    const char* written = nullptr;  // set when writing gives other octets
};

// Reads each header with "payload" after it, writes it again, and cuts it at every length.
template <class Read>
void check(const octetsAndText& c, Read read) {
    const Bytes octets = FromHex(c.octets);
    Bytes message = octets;
    // Something must follow the header, to show that reading stops exactly at its end.
    Append(message, AsBytes("payload"));
    ByteView rest = message;
    const auto header = read(rest);
    // ASSERT leaves only this function, so the remaining rows still run.
    ASSERT_EQ(header ? text(*header) : header.error().Text(), c.want) << c.octets;
    if (!header) return;
    EXPECT_EQ(AsText(rest), "payload") << c.octets;

    Bytes again;
    EXPECT_TRUE(header->AppendTo(again));
    EXPECT_EQ(Hex(again), Hex(c.written == nullptr ? octets : FromHex(c.written)));

    // Cuts the header without the payload, as its octets could otherwise stand in for missing
    // fields. The full length is left out because it is valid.
    for (size_t length = 0; length < octets.size(); length++) {
        ByteView cut = ByteView(octets).first(length);
        EXPECT_EQ(read(cut).error().Text(), ErrTruncated.Text) << c.octets << " cut at " << length;
        // A failed read must not have moved the view.
        EXPECT_EQ(cut.size(), length);
    }
}

TEST(Header, ReadAndWrite) {
    // The second row has reserved bits in both flag octets, 0x08 and 0x1c, and they are gone when
    // it is written again. In the fourth, flags 0x06 mean a source and a group, and 0x81 means
    // private and group; its counter 16909060 is 0x01020304. The error rows end where the bad
    // field is noticed, so they need no valid rest.
    const octetsAndText cases[] = {
        {"00 3412 00 01000000", "session 1234 counter 1"},
        {"08 3412 1c 01000000", "session 1234 counter 1", "00 3412 00 01000000"},
        {"05 3412 40 01000000 0100000000000000 0200000000000000",
         "session 1234 counter 1 control from 1 to 2"},
        {"06 f7b9 81 04030201 0100000000000000 0201",
         "session b9f7 counter 16909060 group private from 1 to group 102"},
        {"00 3412 20 01000000 0000", "session 1234 counter 1 []"},
        {"00 3412 20 01000000 0200 abcd", "session 1234 counter 1 [abcd]"},
        {"10 3412 02 01000000", "message: unsupported version"},
        {"00 3412 02 01000000", "message: reserved session type 2"},
        {"02 3412 00 01000000 0201", "message: group destination outside a group session"},
        {"03 3412 01 01000000", "message: reserved destination size"},
    };
    for (const auto& c : cases) check(c, DecodeHeader);
}

TEST(Header, RefusesToWriteNonsense) {
    // The first row is a group session, so that only the two destinations are wrong with it. 65536
    // is one more than the 16-bit length can hold.
    const std::pair<Header, const char*> cases[] = {
        {{.SessionType = SessionType::Group, .DestNode = 1, .DestGroup = 2},
         "message: both a destination node and a group"},
        {{.DestGroup = 2}, "message: group destination outside a group session"},
        {{.SessionType = static_cast<SessionType>(3)}, "message: reserved session type 3"},
        {{.Extensions = Bytes(65536)}, "message: extensions too long"},
    };
    for (const auto& [header, want] : cases) {
        // One octet is there beforehand, to show that a refused header neither adds to the message
        // nor clears it.
        Bytes message{1};
        EXPECT_EQ(Show(header.AppendTo(message)), want);
        EXPECT_EQ(Show(message), "01");
    }
    Bytes message;
    EXPECT_EQ(Show(ProtocolHeader{.SecuredExtensions = Bytes(65536)}.AppendTo(message)),
              "message: secured extensions too long");
}

TEST(ProtocolHeader, ReadAndWrite) {
    // 0xe2 is the acknowledgement flag with three unknown bits, which are dropped on writing. The
    // fourth row announces a vendor of 0, the standard one, and is written in the shorter form
    // without it. Vendor 0xfff1 is kept.
    const octetsAndText cases[] = {
        {"05 02 7856 0100", "exchange 5678 protocol 0:1 opcode 2 initiator needs ack"},
        {"e2 10 7856 0000 09000000", "exchange 5678 protocol 0:0 opcode 16 acks 9",
         "02 10 7856 0000 09000000"},
        {"10 02 7856 f1ff 0100", "exchange 5678 protocol fff1:1 opcode 2"},
        {"10 02 7856 0000 0100", "exchange 5678 protocol 0:1 opcode 2", "00 02 7856 0100"},
        {"08 02 7856 0100 0000", "exchange 5678 protocol 0:1 opcode 2 []"},
        {"08 02 7856 0100 0100 aa", "exchange 5678 protocol 0:1 opcode 2 [aa]"},
    };
    for (const auto& c : cases) check(c, DecodeProtocolHeader);
}

}  // namespace
}  // namespace tarnwel::message
