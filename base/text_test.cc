#include "base/text.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/error.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

using namespace std::string_literals;

TEST(Format, Values) {
    const uint8_t octet = 200;
    EXPECT_EQ(Format("{} {} {} {}", octet, -3, true, 'x'), "200 -3 true x");
    EXPECT_EQ(Format("{:04}:{:#x}:{:#06X}:{:.1f}:{:>3}|", 7, 255, 171, 2.25, "a"),
              "0007:0xff:0X00AB:2.2:  a|");
    EXPECT_EQ(Format("{{{}}} {}", "a"s, Error("lamp: off")), "{a} lamp: off");
    EXPECT_EQ(Format("{:d}", "text"), "{:d}{!}") << "nothing is thrown";
}

TEST(Quote, Escapes) {
    const struct {
        std::string text;
        const char* want;
    } cases[] = {
        {"", R"("")"},
        {"a \"b\" \\ 'c'", R"("a \"b\" \\ 'c'")"},
        {"\a\b\f\n\r\t\v", R"("\a\b\f\n\r\t\v")"},
        {"\0\x1b\x7f"s, R"("\x00\x1b\x7f")"},
        {"Küche 暖 😀", R"("Küche 暖 😀")"},
        {"a\u00a0b\u202ec\ufeff", R"("a\u00a0b\u202ec\ufeff")"},
        {"\U000e0001", R"("\U000e0001")"},
        {"\xff\xc3(\xe2\x82", R"("\xff\xc3(\xe2\x82")"},  // no UTF-8: alone, cut in the middle
        {"\xc0\x80\xed\xa0\x80", R"("\xc0\x80\xed\xa0\x80")"},  // too long a form, half a pair
    };
    for (const auto& c : cases) EXPECT_EQ(Quote(c.text), c.want);
    EXPECT_EQ(QuoteStart("Küche\xff!", 3), R"("Küc")");
    EXPECT_EQ(QuoteStart("Küche\xff!", 6), R"("Küche\xff")");
    EXPECT_EQ(QuoteStart("a", 6), R"("a")");
}

TEST(ShortestNumber, ReadsBackTheSame) {
    const struct {
        double value;
        const char* want;
    } cases[] = {
        {0, "0"},
        {-0.0, "-0"},
        {0.1, "0.1"},
        {0.1 + 0.2, "0.30000000000000004"},
        {-3, "-3"},
        {1e6, "1000000"},
        {-2241350601506016.5, "-2241350601506016.5"},
        {123456789012345680000.0, "123456789012345680000"},
        {-9007199254740993.0, "-9007199254740992"},
        {1e21, "1e+21"},
        {0.0001, "0.0001"},
        {0.00001, "1e-05"},
        {5e-324, "5e-324"},
        {std::numeric_limits<double>::max(), "1.7976931348623157e+308"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ShortestNumber(c.value), c.want);
        EXPECT_EQ(ParseReal(c.want), c.value);
    }
}

TEST(ParseNumber, NothingAround) {
    const struct {
        const char* text;
        const char* want;  // as a signed, an unsigned and a real number
    } cases[] = {
        {"0", "0 0 0"},
        {"-7", "-7 no -7"},
        {"9223372036854775807", "9223372036854775807 9223372036854775807 9223372036854776000"},
        {"18446744073709551615", "no 18446744073709551615 18446744073709552000"},
        {"18446744073709551616", "no no 18446744073709552000"},
        {"1.5", "no no 1.5"},
        {"1e3", "no no 1000"},
        {"1e999", "no no no"},
        {"", "no no no"},
        {"+1", "no no no"},
        {" 1", "no no no"},
        {"1 ", "no no no"},
        {"0x10", "no no no"},
        {"nan", "no no no"},
        {"-inf", "no no no"},
    };
    for (const auto& c : cases) {
        const auto whole = ParseNumber(c.text);
        const auto positive = ParseNumber<uint64_t>(c.text);
        const auto real = ParseReal(c.text);
        EXPECT_EQ(
            Format("{} {} {}", whole ? Format("{}", *whole) : "no",
                   positive ? Format("{}", *positive) : "no", real ? ShortestNumber(*real) : "no"),
            c.want)
            << c.text;
    }
}

TEST(ParseNumber, WhatDoesNotFit) {
    EXPECT_EQ(ParseNumber<uint16_t>("65535"), 65535);
    EXPECT_FALSE(ParseNumber<uint16_t>("65536"));
    EXPECT_EQ(ParseNumber<int>("-2147483648"), std::numeric_limits<int>::min());
    EXPECT_FALSE(ParseNumber<int>("-2147483649"));
}

TEST(Hex, BothWays) {
    EXPECT_EQ(Hex(kit::FromHex("00 0a ff")), "000aff");
    EXPECT_EQ(HexUpper(kit::FromHex("00 0a ff")), "000AFF");
    for (const char* bad : {"0", "0g", " 00", "0x00"}) EXPECT_FALSE(ParseHex(bad)) << bad;
    EXPECT_EQ(ParseHex("aBcD"), (Bytes{0xab, 0xcd}));
}

TEST(Utf8, OctetsThatAreNone) {
    EXPECT_EQ(ToUtf8("a\xff\xe2\x82z\xf0\x9f\x98\x80"), "a\ufffd\ufffd\ufffdz😀");
    for (const char* good : {"", "é", "\u07ff\u0800\uffff\U00010000\U0010ffff"}) {
        EXPECT_TRUE(IsUtf8(good)) << good;
    }
    for (const char* bad :
         {"\x80", "\xc1\xbf", "\xe0\x9f\xbf", "\xf0\x8f\xbf\xbf", "\xf4\x90\x80\x80"}) {
        EXPECT_FALSE(IsUtf8(bad)) << Quote(bad);
    }
}

TEST(Text, SmallHelpers) {
    EXPECT_EQ(ListText({"a", "", "b c"}), "[a  b c]");
    EXPECT_EQ(ListText({"", "b"}), "[ b]");
    EXPECT_EQ(Trim(" \t\r\n a b \v\f"), "a b");
    EXPECT_EQ(Split("a,,b", ',').size(), 3U);
    EXPECT_EQ(Split("", ',').size(), 1U);
    EXPECT_EQ(LowerCase("ÄB@Z["), "Äb@z[");
    EXPECT_TRUE(SameIgnoringCase("aB", "Ab"));
    EXPECT_FALSE(SameIgnoringCase("a", "ab"));
}

TEST(Utf8, ControlCharacters) {
    for (const char* text : {"a\n", "\x7f", "\u0085", "\xff\x1f"}) EXPECT_TRUE(HasControl(text));
    for (const char* text : {"", "a b", "\u00a0", "\u2026"}) EXPECT_FALSE(HasControl(text));
}

}  // namespace
}  // namespace tarnwel
