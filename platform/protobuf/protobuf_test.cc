#include "platform/protobuf/protobuf.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel::protobuf {
namespace {

std::string read(std::string_view hex) {
    const auto octets = ParseHex(hex).value();
    const auto message = Message::Parse(octets);
    if (!message) return "malformed";
    std::vector<std::string> fields;
    for (const auto& field : message->Fields()) {
        fields.push_back(field.Wire == Wire::Delimited
                             ? Format("{}:{}", field.Number, AsText(field.Octets))
                             : Format("{}={}", field.Number, field.Value));
    }
    return ListText(fields);
}

TEST(Protobuf, Reads) {
    const struct {
        const char* name;
        const char* octets;
        const char* want;
    } cases[] = {
        {"nothing", "", "[]"},
        {"the guide's examples", "089601120774657374696e67", "[1=150 2:testing]"},
        {"a tag of two octets", "820100", "[16:]"},
        {"fixed widths", "0901000000000000801502000000", "[1=9223372036854775809 2=2]"},
        {"the largest varint", "08ffffffffffffffffff01", "[1=18446744073709551615]"},
        {"one bit more", "08ffffffffffffffffff02", "malformed"},
        {"a varint cut short", "0896", "malformed"},
        {"a length past the end", "120261", "malformed"},
        {"a length that is 1 in 32 bits", "12818080801061", "malformed"},
        {"a group", "0b0c", "malformed"},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.octets), c.want) << c.name;
}

TEST(Protobuf, TheLastFieldOfTheRightTypeCounts) {
    const auto octets = Writer().Text(1, "a").Text(1, "b").Varint(1, 7).Encoded();
    const auto message = Message::Parse(octets).value();
    EXPECT_EQ(message.Text(1), "b");
    EXPECT_EQ(message.Repeated(1).size(), 2);
    EXPECT_EQ(message.Fixed64(1), 0);
}

TEST(Protobuf, Writes) {
    EXPECT_EQ(Hex(Writer().Inner(16, Writer().Varint(1, 1'700'000'000'000)).Encoded()),
              "8201070880d095ffbc31");
    EXPECT_EQ(Hex(Writer().Inner(8, {}).Fixed64(13, 258).Encoded()), "4200690201000000000000");
}

}  // namespace
}  // namespace tarnwel::protobuf
