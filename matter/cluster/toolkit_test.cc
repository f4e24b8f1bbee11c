/*
 * Feeds the toolkit short TLV inputs and compares the values, errors and octets that come out,
 * including the cases on either side of a maximum.
 */
#include "matter/cluster/toolkit.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::cluster {
namespace {

using kit::FromHex;
using kit::Show;

TEST(Args, RemembersAWrongField) {
    const auto fields = *tlv::Decode(FromHex("15 24 00 05 18"));
    Args args(fields);
    EXPECT_EQ(args.Uint<uint8_t>(0), 5);
    EXPECT_TRUE(args.Err());
    // Field 0 was just read as the number 5, so reading it as a Bool fails. The earlier success
    // doesn't hide that from Err.
    args.Bool(0);
    EXPECT_EQ(Show(args.Err()), "im: INVALID_COMMAND");
}

TEST(Toolkit, WrittenValues) {
    const auto value = [](const char* octets, bool append = false) {
        return dm::WriteValue{*tlv::Decode(FromHex(octets)), append};
    };
    // Maxima are inclusive: 0x2a is 42, which passes with 42 and fails with 41.
    EXPECT_EQ(Show(WrittenUint(value("04 2a"), 42)), "42");
    EXPECT_EQ(Show(WrittenUint(value("04 2a"), 41)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(Show(WrittenUint(value("00 2a"), 42)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WrittenUint(value("04 2a", true), 42)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WrittenString(value("0c 02 6f6e"), 2)), "on");
    EXPECT_EQ(Show(WrittenString(value("0c 02 6f6e"), 1)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(Show(WrittenString(value("10 02 6f6e"), 2)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(Show(WrittenBool(value("09"))), "true");
    EXPECT_EQ(Show(WrittenBool(value("14"))), "im: INVALID_DATA_TYPE");
}

TEST(Toolkit, Encoders) {
    tlv::Writer to;
    Struct([](tlv::Writer& to) {
        // Neither std::nullopt nor 3 lets the compiler deduce an Enum, so both calls use the
        // overload for plain numbers.
        WriteNullable(to, 1, std::nullopt);
        WriteNullable(to, 2, 3);
    })(to, tlv::Anonymous);
    EXPECT_EQ(Show(to.Finish()), "15340124020318");
}

}  // namespace
}  // namespace tarnwel::cluster
