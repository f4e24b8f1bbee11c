/*
 * Checks the octet format of values in both directions, and how a message payload is taken apart.
 * Each table row ends in the expected text, either the hex of the octets or the error, so one loop
 * covers successes and failures. The reading test writes each value again with Marshal, so its
 * expected column shows the smallest form and not the input.
 */
#include <gtest/gtest.h>

#include "homekit/hds/conn.h"
#include "tests/kit/octets.h"

namespace tarnwel::hds {
namespace {

using kit::FromHex;

std::string times(size_t count, std::string_view text) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

// -1, 0 and 39 fit in the tag itself: 39 is 08 + 27 = 2f in hex. Larger numbers take the narrowest
// signed size, so 128 no longer fits one octet and becomes 31 80 00. Int64 keeps its eight octets
// even for 5.
TEST(Value, WritesTheSmallestForm) {
    const std::pair<Value, std::string> cases[] = {
        {Value(), "04"},
        {-1, "07"},
        {0, "08"},
        {39, "2f"},
        {40, "3028"},
        {-2, "30fe"},
        {128, "318000"},
        {-129, "317fff"},
        {32768, "3200800000"},
        {int64_t{1} << 31, "330000008000000000"},
        {Int64{5}, "330500000000000000"},
        {uint64_t{1} << 63, "hds: 9223372036854775808 is out of range"},
        {1.5F, "350000c03f"},
        {Value(times(32, "a")), "60" + times(32, "61")},
        {Value(times(33, "a")), "6121" + times(33, "61")},
        {Value(times(256, "a")), "620001" + times(256, "61")},
        {Bytes(65536), "9300000100" + times(65536, "00")},
        {Dictionary{{"b", true}, {"a", false}}, "e2416102416201"},
        {Array(12), "dc" + times(12, "04")},
        {Array(13), "df" + times(13, "04") + "03"},
        {Dictionary{{"when", Date{1}}}, "when: hds: can't encode Date"},
    };
    for (const auto& [value, want] : cases) EXPECT_EQ(kit::Show(Marshal(value)), want);

    // The keys have 0 to 13 letters, so all 14 differ. The tag can still count these, EE being E0
    // + 14; a fifteenth entry needs the open form EF, closed by 03.
    Dictionary entries;
    while (entries.size() < 14) entries.emplace_back(Value(times(entries.size(), "k")), true);
    EXPECT_EQ(Marshal(entries)->front(), 0xEE);
    entries.emplace_back("one more", true);
    EXPECT_EQ(Marshal(entries)->front(), 0xEF);
    EXPECT_EQ(Marshal(entries)->back(), 0x03);
}

TEST(Value, Reads) {
    // Back-references skip one-octet values and repeats: in the d5 row the second "x" gets no
    // number, so 2 means 30 64, and after d3 09 09 there is nothing to refer to. The length 01 00
    // 00 00 01 00 00 00 is 2^32 + 1, which would pass as 1 if cut to 32 bits.
    const std::pair<std::string, std::string> cases[] = {
        // then the value as we write it
        {"33 feffffffffffffff", "30fe"},
        {"35 0000c03f", "36000000000000f83f"},
        {"6f 6162 00", "426162"},
        {"94 0100000000000000 aa", "71aa"},
        {"de" + times(14, "04"), "df" + times(14, "04") + "03"},
        {"ef 4161 08 a0 09 03", "e1416109"},
        {"d3 4178 3064 a0", "d3417830644178"},
        {"d5 4178 4178 7178 3064 c3020000", "d541784178717830643064"},
        {"d3 09 09 a0", "hds: reference 0 to 0 values"},
        {"", "hds: value cut short"},
        {"6f 61", "hds: value cut short"},
        {"df 08", "hds: value cut short"},
        {"94 0100000001000000 aa", "hds: value cut short"},
        {"e1 4161 03", "hds: terminator out of place"},
        {"d1 03", "hds: terminator in a counted array"},
        {"e1 03", "hds: terminator in a counted dictionary"},
        {"e1 08 08", "hds: dictionary key int64"},
        {"08 08", "hds: 1 bytes left over"},
        {"41 ff", "hds: text isn't UTF-8"},
        {"34", "hds: unknown tag 0x34"},
        {times(100000, "d1"), "hds: value nested too deeply"},
        {"df" + times(100000, "d0") + "03", "hds: too many values"},
    };
    for (const auto& [octets, want] : cases) {
        const auto value = Unmarshal(FromHex(octets));
        EXPECT_EQ(value ? kit::Show(Marshal(*value)) : value.error().Text(), want)
            << octets.substr(0, 40);
    }
}

TEST(Value, BackReferencesShareTheirStorage) {
    const auto value = Unmarshal(FromHex("d4 4178 71aa a1 e1 a0 04"));
    ASSERT_TRUE(value);
    const Array& all = *value->As<Array>();
    // As returns a pointer to the content, so equality here means one shared copy, not just equal
    // octets.
    EXPECT_EQ(all[1].As<Bytes>(), all[2].As<Bytes>());
    EXPECT_EQ(all[0].As<std::string>(), all[3].As<Dictionary>()->front().first.As<std::string>());
}

TEST(Message, Decode) {
    // The first octet is the length of the header, so 01 with nothing after it is cut short. A
    // null event counts as absent, and the response is taken instead.
    const std::pair<Bytes, std::string> cases[] = {
        {*encode({{"protocol", "control"}, {"request", "hello"}, {"id", 7}}, {}),
         "control hello 2 7 0"},
        {*encode({{"event", "data"}, {"request", "open"}, {"status", 6}}, {}), " data 1 0 0"},
        {*encode({{"event", Value()}, {"response", "open"}, {"status", 6}}, {}), " open 3 0 6"},
        {{}, "hds: payload cut short"},
        {FromHex("01"), "hds: payload cut short"},
        {FromHex("00"), "header: hds: value cut short"},
        {FromHex("01 e0"), "message: hds: value cut short"},
        {FromHex("01 e0 08"), "hds: header or message isn't a dictionary"},
        {FromHex("01 e0 e0"), "hds: header without a topic"},
    };
    for (const auto& [payload, want] : cases) {
        const auto m = decode(payload);
        EXPECT_EQ(m ? Format("{} {} {} {} {}", m->Protocol, m->Topic, static_cast<int>(m->Type),
                             m->ID, m->Status)
                    : m.error().Text(),
                  want);
    }
}

}  // namespace
}  // namespace tarnwel::hds
