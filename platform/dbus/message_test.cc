/*
 * Compares the wire format with octets written out by hand, so that a mistake shared by encoder
 * and decoder can't hide. Tables cover single values in both directions, including the texts of
 * the errors; the last two tests cover whole messages and the limits on their size.
 */
#include "platform/dbus/message.h"

#include <gtest/gtest.h>

#include "platform/dbus/wire.h"
#include "tests/kit/octets.h"

namespace tarnwel::dbus {
namespace {

using kit::FromHex;

// Gives the hex or the error's text, so one table can hold both good and bad cases.
std::string written(std::string_view type, const Value& value) {
    encoder out;
    const auto done = out.encode(type, value);
    return done ? Hex(out.octets) : done.error().Text();
}

// Wraps the byte 7 in `depth` variants: nested(2) is a variant of type "v" that holds one of type
// "y".
Value nested(int depth) {
    return depth == 0 ? Value(uint8_t{7})
                      : Variant(Signature{depth == 1 ? "y" : "v"}, nested(depth - 1));
}

TEST(Wire, Writes) {
    // In "(ynbd)" one octet of padding precedes the int16, the boolean takes four octets and the
    // double begins at 8. The dictionary is given as b, a but written as a, b. Its length 0x1a is
    // 26: ten octets for the first entry, six of padding and ten for the second. The padding
    // between length and first entry isn't counted.
    const struct {
        const char* type;
        Value value;
        const char* want;
    } cases[] = {
        {"(ynbd)", Value(List{uint8_t{1}, int16_t{-2}, true, 1.0}),
         "0100feff01000000000000000000f03f"},
        {"i", uint32_t{0xFFFFFFFE}, "feffffff"},
        {"at", Value(List{uint64_t{5}}), "08000000000000000500000000000000"},
        {"at", Value(List{}), "0000000000000000"},
        {"a{sv}", Value(Dict{{"b", MakeVariant(uint8_t{2})}, {"a", MakeVariant(uint8_t{1})}}),
         "1a00000000000000"
         "01000000610001790001000000000000"
         "01000000620001790002"},
        {"s", ObjectPath{"/"}, "dbus: can't write object path as \"s\""},
        {"ai", Bytes{1}, "dbus: can't write bytes as \"ai\""},
        {"h", uint32_t{0}, "dbus: can't write \"h\""},
        {"(ii)", Value(List{1}), "dbus: \"(ii)\" needs 2 fields, not 1"},
        {"v", Variant(Signature{"ii"}, 1), "dbus: a variant holds one type, not \"ii\""},
        {"g", std::string(256, 'y'), "dbus: signature too long"},
        {"v", nested(33), "dbus: value nested too deep"},
    };
    for (const auto& c : cases) EXPECT_EQ(written(c.type, c.value), c.want) << c.type;
    // The deepest nesting allowed; one more is refused in the table above. The end is the
    // signature "y" with its length and nul, then the 7.
    EXPECT_TRUE(written("v", nested(32)).ends_with("01790007"));
}

TEST(Wire, RefusesMalformedValues) {
    std::string deep;
    // Each round adds the signature "v": length 1, the letter, a nul.
    for (int i = 0; i < 33; i++) deep += "017600";
    // An empty array may end right after its length, without the padding that the encoder writes.
    // The "ay" length is 0x04000001, one more than 64 MiB. Three octets can't hold whole uint32
    // values. The bad dictionaries are refused for their type alone, though the arrays are empty.
    const struct {
        const char* type;
        std::string octets;
        const char* want;
    } cases[] = {
        {"at", "00000000", "ok"},
        {"at", "08000000", "dbus: message too short"},
        {"b", "02000000", "dbus: bad boolean"},
        {"s", "01000000 6161", "dbus: string not ended"},
        {"s", "ffffffff 00", "dbus: message too short"},
        {"g", "01 7979", "dbus: signature not ended"},
        {"v", "02 696900", "dbus: a variant holds one type, not \"ii\""},
        {"v", "02 282900", "dbus: a variant holds one type, not \"()\""},
        {"v", "04 7b79797d00", "dbus: can't read \"{yy}\""},
        {"v", deep, "dbus: value nested too deep"},
        {"ay", "01000004", "dbus: array too long"},
        {"au", "03000000 01000000", "dbus: array length wrong"},
        {"a{ayy}", "00000000", "dbus: bad dict \"{ayy}\""},
        {"a{yyy}", "00000000", "dbus: bad dict \"{yyy}\""},
    };
    for (const auto& c : cases) {
        const auto read = decoder(FromHex(c.octets), false).decode(c.type);
        EXPECT_EQ(read ? "ok" : read.error().Text(), c.want) << c.type << ' ' << c.octets;
    }
}

TEST(Message, ReadsBigEndianAndIgnoresOddFields) {
    // The fields take 8 + 8 + 8 + 10 = 34 octets (0x22) and end at offset 50, so six octets of
    // padding lead to the body at 56. The body claims 16 octets, of which "(ns)" uses 11.
    const auto octets = FromHex(
        "42020001 00000010 00000009 00000022"
        "05017500 00000003"                      // the reply's serial
        "07017500 00000001"                      // a sender that is a number
        "63017900 01000000"                      // unknown
        "08016700 04286e73 2900 000000000000"    // "(ns)"
        "ffc40000 00000002 68690000 00000000");  // with octets to spare
    const auto message = Decode(octets);
    ASSERT_TRUE(message) << message.error();
    EXPECT_EQ(message->ReplySerial, 3U);
    // Code 7 must be a string; the number given here is ignored and the message still read.
    EXPECT_EQ(message->Sender, "");
    EXPECT_EQ(message->Body.at(0).Items().at(0).Or<int16_t>(0), -60);
    EXPECT_EQ(message->Body.at(0).Items().at(1).Text(), "hi");
    // The whole has 72 octets, and every shorter beginning must be refused, whether it breaks off
    // in the fixed header, the fields or the body.
    for (size_t size = 0; size < octets.size(); size++) {
        EXPECT_FALSE(Decode(ByteView(octets).first(size))) << size;
    }
}

TEST(Message, ChecksTheFixedHeader) {
    // One octet of fields is padded to 8, so the first size is 16 + 8 + 16777192, exactly the
    // limit, and the second is one more. In 32 bits the third would come to 15 and look harmless.
    // 0x4c is a capital L, not the 'l' of little-endian.
    const std::pair<const char*, const char*> cases[] = {
        {"6c010001 e8ffff00 01000000 01000000", "16777216"},
        {"6c010001 e9ffff00 01000000 01000000", "dbus: message too long"},
        {"6c010001 ffffffff 01000000 f9ffffff", "dbus: message too long"},
        {"4c010001 00000000 01000000 00000000", "dbus: bad byte order"},
        {"6c010002 00000000 01000000 00000000", "dbus: unknown protocol version"},
    };
    for (const auto& [header, want] : cases)
        EXPECT_EQ(kit::Show(MessageSize(FromHex(header))), want);
}

}  // namespace
}  // namespace tarnwel::dbus
