/*
 * Checks decoding through a short text form of the item list, and encoding through sizes, exact
 * octets and a way back through Decode. Most cases sit at the edge of a full fragment, 255 octets,
 * where joining and splitting change. The rest cover damaged input, the widths of numbers and
 * lookups among repeated types.
 */
#include "homekit/tlv8/tlv8.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::tlv8 {
namespace {

// "6:01 9:265 octets"
std::string text(const Result<Items>& items) {
    if (!items) return items.error().Text();
    std::string all;
    for (const auto& item : *items) {
        if (!all.empty()) all += ' ';
        all += Format("{}:", item.Type);
        all += item.Value.size() > 8 ? Format("{} octets", item.Value.size()) : Hex(item.Value);
    }
    return all;
}

// One fragment in hex: the type as given, then the length, then that many octets of AB. The length
// must fit in one octet, so 255 is the most.
std::string fragment(const char* type, size_t length) {
    return type + Hex(Bytes{static_cast<uint8_t>(length)}) + Hex(Bytes(length, 0xAB));
}

TEST(Tlv8, Decode) {
    const struct {
        const char* name;
        std::string octets;
        const char* want;
    } cases[] = {
        {"nothing", "", ""},
        {"one", "060101", "6:01"},
        {"no value", "060101 0000 0600", "6:01 0: 6:"},
        {"joined after a full fragment", fragment("09", 255) + fragment("09", 10), "9:265 octets"},
        {"three fragments", fragment("09", 255) + fragment("09", 255) + fragment("09", 3),
         "9:513 octets"},
        {"another type after a full one", fragment("09", 255) + "0a0101", "9:255 octets 10:01"},
        {"apart after a short one", "090101 090102", "9:01 9:02"},
        {"apart again after the joined end", fragment("09", 255) + "090101 090102",
         "9:256 octets 9:02"},
        {"no length", "0601 01 06", "tlv8: truncated item"},
        {"value cut", "060201", "tlv8: truncated item"},
        {"a flood", std::string(200'000, '0'), "tlv8: too many items"},
    };
    // The flood is 100,000 zero octets, or 50,000 empty items of type 0. Being empty, they are
    // never joined, so they run into the limit of 10,000.
    for (const auto& c : cases) EXPECT_EQ(text(Decode(kit::FromHex(c.octets))), c.want) << c.name;
}

TEST(Tlv8, EncodeFragments) {
    const struct {
        size_t length;
        size_t want;
    } cases[] = {{0, 2}, {255, 257}, {256, 260}, {510, 514}};
    // Each fragment costs two octets extra: 256 needs 255 + 1 + 2 · 2 = 260, while 510 fits
    // exactly into two and needs 514.
    for (const auto& c : cases) {
        const Bytes octets = Encode({{3, Bytes(c.length, 7)}});
        EXPECT_EQ(octets.size(), c.want) << c.length;
        const auto items = Decode(octets);
        ASSERT_TRUE(items);
        EXPECT_EQ(Copy(items->GetOrEmpty(3)), Bytes(c.length, 7));
    }
}

TEST(Tlv8, Numbers) {
    const struct {
        uint64_t number;
        const char* octets;
    } cases[] = {{0, "010100"},
                 {255, "0101ff"},
                 {300, "01022c01"},
                 {70000, "010470110100"},
                 {1ULL << 32, "01080000000001000000"}};
    // 70000 is 0x11170, so it takes four octets, 70 11 01 00. 2^32 needs five, and the next width
    // allowed is eight.
    for (const auto& c : cases) {
        EXPECT_EQ(Hex(Encode({Uint(1, c.number)})), c.octets);
        EXPECT_EQ(Decode(kit::FromHex(c.octets))->Uint(1), c.number);
    }
}

TEST(Tlv8, TheFirstOfATypeCounts) {
    const Items items = *Decode(kit::FromHex("010107 0000 010108 0203010203"));
    EXPECT_EQ(items.Byte(1), 7);
    EXPECT_EQ(items.All(1).size(), 2U);
    EXPECT_TRUE(items.Get(0)) << "empty, but there";
    EXPECT_FALSE(items.Get(9));
    // Type 0 is empty, type 2 has three octets and type 9 is not there. None of these is a number,
    // and the answers don't tell them apart.
    for (const uint8_t noNumber : {0, 2, 9}) {
        EXPECT_EQ(items.Byte(noNumber), -1);
        EXPECT_FALSE(items.Uint(noNumber));
    }
}

}  // namespace
}  // namespace tarnwel::tlv8
