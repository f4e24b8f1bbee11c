/*
 * Tests decoding, walking and writing with messages given in hex. The text helpers turn a decoded
 * tree, or the error, into one line, so that tables can compare whole messages as strings. The
 * first tests pin down what Decode accepts and its error texts, the next that nodes and iterators
 * outlive what they came from. The rest write elements, directly or from a decoded node, and
 * compare the octets.
 */
#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "matter/tlv/encoding.h"
#include "matter/tlv/node.h"
#include "tests/kit/octets.h"

namespace tarnwel::tlv {
namespace {

using kit::FromHex;
using kit::Show;

// {1: 42, 2: [-1, "a"], 3: 0aff}
std::string text(const Node& node) {
    // Calls text again for each child. The recursion stays shallow because Decode allows no more
    // than 16 nested containers.
    const auto kids = [&](const char* open, const char* close) {
        std::string all;
        for (const Node& kid : node.Kids()) {
            if (!all.empty()) all += ", ";
            if (kid->Tag != Anonymous) all += kid->Tag.String() + ": ";
            all += text(kid);
        }
        return open + all + close;
    };
    switch (node->Type) {
        // The plus sign tells a signed number from an unsigned one: 00 2a gives +42, but 04 2a
        // gives 42.
        case Type::Int: return Format("{:+}", node->Int);
        case Type::Uint: return Show(node->Uint);
        case Type::Bool: return Show(node->Bool);
        case Type::Float32:
        case Type::Float64: return Show(node->Float);
        case Type::String: return Quote(AsText(node->Data));
        case Type::Octets: return Hex(node->Data);
        case Type::Null: return "null";
        case Type::Struct: return kids("{", "}");
        case Type::Array: return kids("[", "]");
        case Type::List: return kids("(", ")");
        // Decode uses ends to close containers and doesn't store them, so no decoded node has this
        // type.
        case Type::End: break;
    }
    return "end";
}

std::string text(const Result<Node>& node) { return node ? text(*node) : node.error().Text(); }

// Here 16 opens an anonymous array and 18 closes one: nested(2) gives 16 16 18 18, shown as [[]].
std::string nested(int containers) {
    std::string octets;
    for (int i = 0; i < containers; i++) octets += "16";
    for (int i = 0; i < containers; i++) octets += "18";
    return octets;
}

// Covers both sides of the nesting limit, with 16 and 17 containers. An error reads from the
// outside in: a lone 18 gives the malformed message first, then the reader's unbalanced container.
TEST(Tlv, Decode) {
    // In the case of siblings after containers, 36 01 opens an array tagged 1, 04 01 is its
    // member, 18 ends it, and 37 02 18 is an empty list tagged 2. That null and true still appear
    // as members 3 and 4 shows that a step over a container lands on the right item.
    const struct {
        const char* name;
        std::string octets;
        std::string want;
    } cases[] = {
        {"signed", "00 2a", "+42"},
        {"negative", "00 ef", "-17"},
        {"signed, 2 octets", "01 00 80", "-32768"},
        {"signed, 8 octets", "03 00 00 00 00 00 00 00 80", "-9223372036854775808"},
        {"unsigned, 8 octets", "07 ff ff ff ff ff ff ff ff", "18446744073709551615"},
        {"text", "0c 06 48 65 6c 6c 6f 21", "\"Hello!\""},
        {"length in 8 octets", "13 02 00 00 00 00 00 00 00 0a ff", "0aff"},
        {"structure", "15 20 00 2a 20 01 ef 18", "{0: +42, 1: -17}"},
        {"single precision", "0a 33 33 8f 41", "17.899999618530273"},
        {"single precision stays", "0a cd cc cc 3d", "0.10000000149011612"},
        {"double precision", "0b 9a 99 99 99 99 99 b9 3f", "0.1"},
        {"siblings after containers", "15 36 01 04 01 18 37 02 18 34 03 29 04 18",
         "{1: [1], 2: (), 3: null, 4: true}"},
        {"tags of every form",
         "17 44 01 00 01 64 01 00 00 00 02 84 01 00 03 c4 f1 ff ed de 01 00 2a"
         " e4 f1 ff ed de 01 00 01 00 2b 18",
         "(0x00000000::1: 1, 0x00000000::1: 2, 0x00000000::1: 3, 0xFFF1DEED::1: 42, "
         "0xFFF1DEED::65537: 43)"},
        {"16 containers", nested(16), "[[[[[[[[[[[[[[[[]]]]]]]]]]]]]]]]"},
        {"17 containers", nested(17), "tlv: malformed message: nested too deeply"},
        {"nothing", "", "tlv: malformed message: unexpected end of input"},
        {"open structure", "15 24 01", "tlv: malformed message: unexpected end of input"},
        {"cut tag", "c4 f1 ff ed", "tlv: malformed message: unexpected end of input"},
        {"text longer than all octets", "0f ff ff ff ff ff ff ff ff 61",
         "tlv: malformed message: unexpected end of input"},
        {"end of nothing", "18", "tlv: malformed message: tlv: unbalanced container"},
        {"end with a tag", "15 38 01",
         "tlv: malformed message: tlv: tag not allowed here: tagged end of container"},
        {"reserved type", "1a", "tlv: malformed message: tlv: reserved element type 0x1A"},
        {"a second element", "14 14", "tlv: malformed message: data after the element"},
    };
    for (const auto& c : cases) {
        const auto node = Decode(FromHex(c.octets));
        EXPECT_EQ(text(node), c.want) << c.name;
        // Whatever kind of error the reader gave, a caller can test for this one kind.
        if (!node) EXPECT_TRUE(Is(node.error(), ErrMalformed)) << c.name;
    }
}

TEST(Tlv, DecodeStructWantsAStructureWithoutTag) {
    EXPECT_EQ(text(DecodeStruct(FromHex("15 18"))), "{}");
    // An array, a structure with context tag 1, and a null.
    for (const auto* octets : {"16 18", "35 01 18", "14"}) {
        EXPECT_EQ(text(DecodeStruct(FromHex(octets))),
                  "tlv: malformed message: not an anonymous structure");
    }
}

// A child stays valid after the message's node and its octets are gone.
TEST(Tlv, NodesKeepTheirMessage) {
    std::optional<Node> child;
    {
        const auto octets = FromHex("15 36 02 0c 03 61 62 63 18 18");
        // The root node is a temporary that ends with this line, and octets ends with the block,
        // so the child's share alone keeps the message alive.
        child = DecodeStruct(octets)->Field(2);
    }
    ASSERT_TRUE(child);
    EXPECT_EQ(text(*child), "[\"abc\"]");
    // Runs from the child's own tag to its end octet, without the 15 and the last 18 of the
    // structure around it.
    EXPECT_EQ(Hex(child->Raw()), "36020c0361626318");
}

TEST(Tlv, IteratorsOutliveTheirList) {
    // The node and its list are temporaries and gone after this statement; the iterator has its
    // own share of the message.
    auto kid = Decode(FromHex("16 16 14 18 04 07 18"))->Kids().begin();
    EXPECT_EQ(text(*kid), "[null]");
    // The inner array counts as two items, itself and the null, so one step leads to the 7.
    EXPECT_EQ(text(*++kid), "7");
}

// Values from a peer are stored, compared and shown to others, so they must have our own encoding.
TEST(Tlv, NodesAreEncodedAgain) {
    // The first message is already as short as possible, so only its head changes, from 17 to 37
    // 07. In the second, a 5 in eight octets, a -1 in four and a text length in two all shrink to
    // one octet. The third trades its profile tag for context tag 7.
    const std::pair<const char*, std::string> cases[] = {
        {"17 00ef 042a 09 0a33338f41 0b9a9999999999b93f 0c0161 1001ff 14 3501 3602 18 18 18",
         "3707 00ef 042a 09 0a33338f41 0b9a9999999999b93f 0c0161 1001ff 14 3501 3602 18 18 18"},
        {"15 2701 0500000000000000 2202 ffffffff 2d03 0100 61 18",
         "3507 240105 2002ff 2c030161 18"},
        {"c4 f1ffedde0100 2a", "24072a"},
    };
    const auto written = [](const char* octets) {
        Writer to;
        Decode(FromHex(octets))->Write(to, 7);
        return Show(to.Finish());
    };
    for (const auto& [octets, want] : cases) EXPECT_EQ(written(octets), Hex(FromHex(want)));
    // Decode doesn't check whether a tag suits its container, so this message and the next decode,
    // and the failure comes from the writer.
    EXPECT_EQ(written("16 15 0401 18 18"), "tlv: tag not allowed here: anonymous structure member");
    EXPECT_EQ(written("16 240301 18"), "tlv: tag not allowed here: array member tagged 3");
}

// The deepest nesting that fits a stranger's datagram.
TEST(Tlv, ReadsDeepNestingWithoutDescending) {
    // Each octet opens another array inside the last, and nothing closes them.
    Bytes octets(100'000, 0x16);
    Reader reader(octets);
    for (size_t i = 0; i < octets.size(); i++) ASSERT_TRUE(reader.Next());
    // Differs from the plain end of input because containers are still open.
    EXPECT_EQ(Show(reader.Next().error().Text()), "unexpected end of input");
    // Fails at the 17th array, long before the octets run out.
    EXPECT_FALSE(Decode(octets));
}

TEST(Tlv, Write) {
    const struct {
        const char* name;
        std::function<void(Writer&)> write;
        std::string want;
    } cases[] = {
        {"structure",
         [](Writer& to) {
             to.StartStruct();
             to.Uint(1, 5);
             to.End();
         },
         "1524010518"},
        {"vendor's tag",
         [](Writer& to) {
             // Vendor, profile number and tag number are each written low octet first: f1ff, edde,
             // 0100.
             to.Uint({TagKind::Profile, 0xFFF1DEED, 1}, 42);
         },
         "c4f1ffedde01002a"},
        {"vendor's long tag",
         [](Writer& to) {
             // The number is one more than two octets can hold, so it takes four, which also
             // changes the first octet.
             to.Null({TagKind::Profile, 0xFFF1DEED, 0x10000});
         },
         "f4f1ffedde00000100"},
        {"common profile",
         [](Writer& to) {
             // For profile 0, the vendor and profile number are left out.
             to.Null({TagKind::Profile, 0, 0x10000});
         },
         "7400000100"},
        {"42", [](Writer& to) { to.Int(Anonymous, 42); }, "002a"},
        {"-17", [](Writer& to) { to.Int(Anonymous, -17); }, "00ef"},
        {"text", [](Writer& to) { to.String(Anonymous, "Hello!"); }, "0c0648656c6c6f21"},
        {"127", [](Writer& to) { to.Int(Anonymous, 127); }, "007f"},
        {"128", [](Writer& to) { to.Int(Anonymous, 128); }, "018000"},
        {"-128", [](Writer& to) { to.Int(Anonymous, -128); }, "0080"},
        {"-129", [](Writer& to) { to.Int(Anonymous, -129); }, "017fff"},
        {"2^31", [](Writer& to) { to.Int(Anonymous, 1LL << 31); }, "030000008000000000"},
        {"-2^31", [](Writer& to) { to.Int(Anonymous, -(1LL << 31)); }, "0200000080"},
        {"smallest", [](Writer& to) { to.Int(Anonymous, std::numeric_limits<int64_t>::min()); },
         "030000000000000080"},
        {"255", [](Writer& to) { to.Uint(Anonymous, 255); }, "04ff"},
        {"256", [](Writer& to) { to.Uint(Anonymous, 256); }, "050001"},
        {"2^32", [](Writer& to) { to.Uint(Anonymous, 1ULL << 32); }, "070000000001000000"},
        {"single precision", [](Writer& to) { to.Float32(Anonymous, 17.9F); }, "0a33338f41"},
        {"another tag for an element",
         [](Writer& to) {
             to.StartStruct();
             // The seven octets from c4 to 00 become 24 03, while the value 2a stays.
             to.Copy(3, FromHex("c4 f1 ff ed de 01 00 2a"));
             to.Copy(4, FromHex("16 04 01 18"));
             to.End();
         },
         "1524032a360404011818"},
        {"half an element", [](Writer& to) { to.Copy(3, FromHex("16 04")); },
         "tlv: malformed message: unexpected end of input"},
        {"no element", [](Writer& to) { to.Copy(3, {}); }, "tlv: malformed message: end of input"},
        {"two elements", [](Writer& to) { to.Copy(3, FromHex("14 14")); },
         "tlv: malformed message: data after the element"},
        {"member without tag",
         [](Writer& to) {
             to.StartStruct();
             // Fails for want of a tag. Without this failure, the second End below would give
             // ErrUnbalanced.
             to.Uint(Anonymous, 1);
             to.End();
             to.End();  // the first failure stays
         },
         "tlv: tag not allowed here: anonymous structure member"},
        {"array's member with tag",
         [](Writer& to) {
             to.StartArray();
             to.Uint(7, 1);
         },
         "tlv: tag not allowed here: array member tagged 7"},
        {"list takes both",
         [](Writer& to) {
             to.StartList();
             to.Bool(7, false);
             to.Bool(Anonymous, true);
             to.End();
         },
         "1728070918"},
        {"large context tag",
         [](Writer& to) {
             // A context tag is encoded in one octet, so 255 is the largest.
             to.Null({TagKind::Context, 0, 256});
         },
         "tlv: tag not allowed here: context tag 256"},
        {"no kind of tag",
         [](Writer& to) {
             to.Null({static_cast<TagKind>(3), 0, 1});
         },
         "tlv: tag not allowed here: unknown tag kind 3"},
        {"no type", [](Writer& to) { to.Put({.Type = static_cast<Type>(12)}); },
         "tlv: cannot write Type(12)"},
        {"end of nothing", [](Writer& to) { to.End(); }, "tlv: unbalanced container"},
        {"open container", [](Writer& to) { to.StartList(5); }, "tlv: unbalanced container"},
    };
    // Finishes each writer twice: after a success or a failure alike, the second call must give
    // neither octets nor an error.
    for (const auto& c : cases) {
        Writer to;
        c.write(to);
        EXPECT_EQ(Show(to.Finish()), c.want) << c.name;
        EXPECT_EQ(Show(to.Finish()), "") << c.name;  // empty again
    }
}

TEST(Tlv, WritesLengthsInTheFewestOctets) {
    // Tries both sides of each step: 255 is the last length that fits in one octet, 256 takes two
    // and 65536 takes four, each with its own first octet.
    const std::pair<size_t, const char*> cases[] = {
        {255, "0cff"}, {256, "0d0001"}, {65535, "0dffff"}, {65536, "0e00000100"}};
    for (const auto& [length, head] : cases) {
        Writer to;
        to.String(Anonymous, std::string(length, 'a'));
        const auto octets = to.Finish();
        ASSERT_TRUE(octets);
        EXPECT_EQ(Hex(*octets).substr(0, std::string_view(head).size()), head);
        // Two hex digits make one octet: for 256 letters the head has 3 octets, 259 in all.
        EXPECT_EQ(octets->size(), std::string_view(head).size() / 2 + length);
    }
}

}  // namespace
}  // namespace tarnwel::tlv
