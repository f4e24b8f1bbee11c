#include "matter/cluster/toolkit.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::cluster {
namespace {

using kit::FromHex;
using kit::Show;

std::string show(const std::optional<uint16_t>& value) { return value ? Show(*value) : "null"; }

TEST(Args, ReadsFieldsOfACommand) {
    // {0: 256, 1: null, 2: 5, 3: abcd, 4: "on", 5: true}
    const auto fields =
        *tlv::Decode(FromHex("15 25 00 0001 34 01 24 02 05 30 03 02 abcd 2c 04 02 6f6e 29 05 18"));
    const struct {
        const char* name;
        std::function<std::string(Args&)> read;
        std::string want;
        bool good = true;
    } cases[] = {
        {"number", [](Args& a) { return Show(a.Uint(0, 256)); }, "256"},
        {"too large", [](Args& a) { return Show(a.Uint(0, 255)); }, "0", false},
        {"too large for its type", [](Args& a) { return Show(a.Uint<uint8_t>(0)); }, "0", false},
        {"missing", [](Args& a) { return Show(a.Uint(9)); }, "0", false},
        {"null", [](Args& a) { return show(a.NullableUint<uint16_t>(1)); }, "null"},
        {"not null", [](Args& a) { return show(a.NullableUint<uint16_t>(0)); }, "256"},
        {"missing, not null", [](Args& a) { return show(a.NullableUint<uint16_t>(9)); }, "0",
         false},
        {"in range", [](Args& a) { return Show(a.Int(2, -10, 10)); }, "5"},
        {"out of range", [](Args& a) { return Show(a.Int(2, -10, 4)); }, "0", false},
        {"octets", [](Args& a) { return Show(a.Octets(3, 2, 2)); }, "abcd"},
        {"too few octets", [](Args& a) { return Show(a.Octets(3, 3, 9)); }, "", false},
        {"no octets", [](Args& a) { return Show(a.OptOctets(9, 1, 2).has_value()); }, "false"},
        {"not octets", [](Args& a) { return Show(a.OptOctets(5, 1, 2).has_value()); }, "true",
         false},
        {"text", [](Args& a) { return a.Str(4, 2); }, "on"},
        {"long text", [](Args& a) { return a.Str(4, 1); }, "", false},
        {"truth", [](Args& a) { return Show(a.OptBool(5)); }, "true"},
        {"no truth", [](Args& a) { return Show(a.OptBool(9)); }, "false"},
        {"not truth", [](Args& a) { return Show(a.OptBool(4)); }, "false", false},
    };
    for (const auto& c : cases) {
        Args args(fields);
        EXPECT_EQ(c.read(args), c.want) << c.name;
        EXPECT_EQ(Show(args.Err()), c.good ? "ok" : "im: INVALID_COMMAND") << c.name;
        args.Uint(0, 256);  // a later valid field doesn't clear the error
        EXPECT_EQ(args.Err().has_value(), c.good) << c.name;
    }
}

TEST(Toolkit, WrittenValues) {
    const auto value = [](const char* octets, bool append = false) {
        return dm::WriteValue{*tlv::Decode(FromHex(octets)), append};
    };
    EXPECT_EQ(Show(WriteUint(value("04 2a"), 42)), "42");
    EXPECT_EQ(Show(WriteUint(value("04 2a"), 41)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(Show(WriteUint(value("00 2a"), 42)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WriteUint(value("04 2a", true), 42)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WriteString(value("0c 02 6f6e"), 2)), "on");
    EXPECT_EQ(Show(WriteString(value("0c 02 6f6e"), 1)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(Show(WriteString(value("10 02 6f6e"), 2)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WriteBool(value("09"))), "true");
    EXPECT_EQ(Show(WriteBool(value("14"))), "im: INVALID_DATA_TYPE");
}

TEST(Toolkit, Encoders) {
    tlv::Writer to;
    Struct([](tlv::Writer& to) {
        WriteNullable(to, 1, std::nullopt);
        WriteNullable(to, 2, 3);
    })(to, tlv::Anonymous);
    EXPECT_EQ(Show(to.Finish()), "15340124020318");
}

}  // namespace
}  // namespace tarnwel::cluster
