/*
 * Parses messages given as hex and compares the outcome, rendered as short text, with what each
 * table row expects. Errors become text too, so good and bad input share a table. The other tests
 * build messages with BrowseQuery, Marshal and Packer, and check exact octets, limits and packet
 * sizes. Name pointers count from the start of the message, so an edit that moves octets in a row
 * must also adjust the pointers to them.
 */
#include "platform/mdns/message.h"

#include <gtest/gtest.h>

#include "platform/mdns/show_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

using kit::FromHex;

std::string show(const Result<Query>& query) {
    if (!query) return query.error().Text();
    // The ID is shown here as well. The rows for a response and another operation end in an
    // unreadable ff, which must not turn the result into an error once the head has ruled out a
    // query.
    if (!query->Valid) return Format("#{} no query", query->ID);
    std::string text = Format("#{}", query->ID);
    for (const auto& question : query->Questions) {
        text += Format(" {} {}{}", question.Name.String(), showType(question.Type),
                       question.Unicast ? " unicast" : "");
    }
    return text;
}

// The head takes 12 octets, so the first name starts at 0x0c. In the first row, 02 6162 fills
// three octets and puts "local" at 0x0f, where the later c00f leads. Its class 8001 is IN with the
// top bit set, hence "unicast".
TEST(Message, ParseQuery) {
    const struct {
        const char* name;
        const char* octets;
        const char* want;
    } cases[] = {
        {"two questions, the second name ends with a pointer",
         "0007 0000 0002 0000 0000 0000  026162 056c6f63616c 00 000c 0001  0163 c00f 00ff 8001",
         "#7 ab.local. PTR c.local. ANY unicast"},
        {"a pointer to a pointer",
         "0000 0000 0003 0000 0000 0000  0161 00 0001 0001  0162 c00c 0001 0001 "
         " 0163 c013 0001 0001",
         "#0 a. A b.a. A c.b.a. A"},
        {"another class is left out",
         "0000 0000 0002 0000 0000 0000  0161 00 0001 0003  0162 00 0001 00ff", "#0 b. A"},
        {"known answers are not read", "0000 0000 0001 0001 0000 0000  0161 00 000c 0001  ff",
         "#0 a. PTR"},
        {"a response", "0009 8400 0001 0000 0000 0000  ff", "#9 no query"},
        {"another operation", "0009 0800 0001 0000 0000 0000  ff", "#9 no query"},
        {"no head", "0000 0000 0001 0000 0000 00", "mdns: malformed message"},
        {"cut in the class", "0000 0000 0001 0000 0000 0000  0161 00 0001 00",
         "mdns: malformed message"},
        {"cut in a label", "0000 0000 0001 0000 0000 0000  0361 62", "mdns: malformed message"},
        {"cut in a pointer", "0000 0000 0001 0000 0000 0000  c0", "mdns: malformed message"},
        {"a pointer to itself", "0000 0000 0001 0000 0000 0000  c00c 0001 0001",
         "mdns: malformed message"},
        {"a pointer to the name's own start", "0000 0000 0001 0000 0000 0000  0161 c00c 0001 0001",
         "mdns: malformed message"},
        {"a pointer forward", "0000 0000 0001 0000 0000 0000  c00e 0161 00 0001 0001",
         "mdns: malformed message"},
        {"an extended label", "0000 0000 0001 0000 0000 0000  4161 00 0001 0001",
         "mdns: malformed message"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(show(ParseQuery(FromHex(c.octets))), c.want) << c.name;
    }
}

// Too many questions are no error: the first 100 are kept and the result stays usable.
TEST(Message, MaxQuestions) {
    const std::vector<Question> questions(1000, {{"a"}, TypeA});
    EXPECT_EQ(ParseQuery(BrowseQuery(1, questions))->Questions.size(), 100U);
}

// Each label costs one octet more than its text, and the root ends the name: 3 * 64 + 62 + 1 = 255
// is accepted, one octet more is not.
TEST(Message, LongestName) {
    const auto ask = [](size_t last) {
        const std::string label(63, 'a');
        return BrowseQuery(1, {{{label, label, label, std::string(last, 'b')}, TypeA}});
    };
    EXPECT_TRUE(ParseQuery(ask(61)));  // 255 octets
    EXPECT_FALSE(ParseQuery(ask(62)));
}

// In the first row the PTR data starts at 0x22, so c022 names the SRV record a._hap.local, and
// c038 leads into the SRV data, to b.local. The record for c counts as authority and is dropped.
// "!" stands for the top bit in the class, "+" for an additional record.
TEST(Message, ParseResponse) {
    const struct {
        const char* name;
        const char* octets;
        const char* want;
    } cases[] = {
        {"names in the data are made whole",
         "0000 8400 0000 0002 0001 0001"
         "  045f686170 056c6f63616c 00 000c 0001 00000078 0004 0161 c00c"
         "  c022 0021 8001 00000078 000a 0000 0000 1f90 0162 c011"
         "  0163 00 0001 0001 00000078 0004 01020304"
         "  c038 0001 8001 00000078 0004 0a000007",
         "_hap.local. PTR 120 a._hap.local.\n"
         "a._hap.local. SRV 120! b.local.:8080\n"
         "+ b.local. A 120! 10.0.0.7\n"},
        {"a name in the data that can't be read hurts nobody else",
         "0000 8400 0000 0002 0000 0000  0161 00 000c 0001 00000078 0002 c0ff"
         "  0162 00 0001 0001 00000078 0004 0a000007",
         "a. PTR 120 mdns: malformed message\nb. A 120 10.0.0.7\n"},
        {"a query", "0000 0000 0000 0000 0000 0000", "mdns: malformed message"},
        {"data past the end",
         "0000 8400 0000 0001 0000 0000  0161 00 0001 0001 00000078 0004 0a0000",
         "mdns: malformed message"},
        {"fewer records than announced", "0000 8400 0000 0001 0000 0000",
         "mdns: malformed message"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(show(Response::Parse(FromHex(c.octets))), c.want) << c.name;
    }
}

TEST(Message, Marshal) {
    Response response{7, {{{"_hap", "local"}, TypePTR, true}}, {}, {}};
    // The data holds a complete name. Marshal shortens its "local" to c011 and must write the
    // length of the shortened data, 4 instead of 9.
    response.Answers.push_back(
        {{"_hap", "local"}, TypePTR, ClassIN, 120, FromHex("0161 056c6f63616c 00")});
    // An IPv4 address in IPv6 form must become an A record with four octets, not an AAAA record.
    response.Additional.push_back(Address({"h"}, *net::Address::Parse("::ffff:10.0.0.7")));
    EXPECT_EQ(Hex(response.Marshal()), Hex(FromHex("0007 8400 0001 0001 0000 0001"
                                                   "  045f686170 056c6f63616c 00 000c 8001"
                                                   "  c00c 000c 0001 00000078 0004 0161 c011"
                                                   "  0168 00 0001 0001 00000078 0004 0a000007")));
}

// The head and the question take 19 octets. The first Add brings 713 + 313, the second only 113
// because b is already there: 1158. The third would add 626 and pass 1452, so it starts a packet
// without questions, and b is repeated there: 12 + 113 + 313 + 513 = 951. The last group is too
// large for any packet and is split; f alone exceeds the limit and still goes out.
TEST(Message, PacketsFitAnEthernetFrame) {
    const auto record = [](const char* name, size_t size) {
        return Record{{name}, TypeTXT, ClassIN, 1, Bytes(size)};  // 13 octets more
    };
    Packer packer(3, {{{"q"}, TypeAny}});
    packer.Add({record("a", 700)}, {record("b", 300)});
    packer.Add({record("c", 100)}, {record("b", 300)});
    packer.Add({record("d", 100)}, {record("b", 300), record("e", 500)});
    packer.Add({record("f", 2000), record("g", 10)}, {record("h", 10)});
    std::string sizes;
    for (const auto& packet : packer.Finish()) {
        const auto parsed = Response::Parse(packet);
        ASSERT_TRUE(parsed);
        sizes += Format("{}: {}", packet.size(), parsed->Questions.size());
        for (const auto& one : parsed->Answers) sizes += " " + one.Name.Labels[0];
        for (const auto& one : parsed->Additional) sizes += " +" + one.Name.Labels[0];
        sizes += "\n";
    }
    EXPECT_EQ(sizes, "1158: 1 a c +b\n951: 0 d +b +e\n2025: 0 f\n58: 0 g +h\n");
}

TEST(Name, Comparison) {
    const Name name{"Lamp.1", "_hap", "local"};
    EXPECT_EQ(name.String(), "Lamp.1._hap.local.");
    EXPECT_EQ(Name().String(), ".");
    EXPECT_TRUE(name.Equal({"lamp.1", "_HAP", "LOCAL"}));
    // String writes the dot inside a label as it is, so both names have the same text. Comparison
    // must go label by label.
    EXPECT_FALSE(name.Equal({"Lamp", "1", "_hap", "local"}));
    EXPECT_TRUE(name.IsBelow({"_HAP", "local"}));
    EXPECT_FALSE(name.IsBelow({"local"}));
    EXPECT_FALSE(name.IsBelow({"_ipp", "local"}));
}

}  // namespace
}  // namespace tarnwel::mdns
