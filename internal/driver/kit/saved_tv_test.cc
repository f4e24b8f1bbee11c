/*
 * Checks which saved record a newly added TV replaces, and when another hardware address is
 * proposed for it. Whole TVs are written as a few digits, so each row of a table shows a list
 * before and after. Every row starts with a home of its own, is filled by save(), and then calls
 * the function under test on the list as loaded from there.
 */
#include "internal/driver/kit/saved_tv.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::driver::tv {
namespace {

struct account : Account {};
void Describe(json::Fields& fields, account& one) { Describe(fields, one, "token"); }

constexpr SavedList<account> accounts{"tv"};

std::string macOf(char digit) { return Format("00:00:00:00:00:0{}", digit); }

// A TV as text: the last digits of its ID, MAC and IP address, and of the MACs shown for it.
account parse(std::string_view text) {
    account one{{{.IP = Format("10.0.0.{}", text[2]), .MAC = macOf(text[1])},
                 "",
                 std::string(text.substr(0, 1))}};
    for (const char digit : text.substr(3)) one.ShownMACs.push_back(macOf(digit));
    return one;
}

std::string textOf(const account& one) {
    // R stands for an ID that isn't one digit, such as a random one.
    auto text = Format("{}{}{}", one.ID.size() == 1 ? one.ID : "R", one.MAC.back(), one.IP.back());
    for (const auto& mac : one.ShownMACs) text += mac.back();
    return text;
}

// Appends the records as they are, without the search that Save makes, so a row can start from
// lists with conflicts.
void save(const kit::DriverHome& home, std::string_view tvs) {
    EXPECT_TRUE(accounts.Update(home.World, [&](std::vector<account>& list) -> Result<void> {
        for (const auto word : Words(tvs)) list.push_back(parse(word));
        return {};
    }));
}

TEST(SavedTV, IsKnownByItsHardwareAddressAndNeverErasesAnother) {
    // In "its hardware address was mistyped", no record has MAC 3, but the first has shown it at
    // the same IP address, so it is replaced and keeps ID 1: 1313. In "another one has answered at
    // its address", the first record would match that way, too, but the second has the MAC itself,
    // and that is looked for first. In the last row nothing matches and key 1 is taken, hence the
    // R.
    const struct {
        const char *name, *saved, *added, *want;
    } cases[] = {
        {"another one", "1111", "2222", "1111 2222"},
        {"it has got another address", "1111 2222", "1131", "1131 2222"},
        {"it was added with another one's address", "1111 2211", "2222", "1111 2222"},
        {"another one has answered at its address", "1112 2222", "2212", "1112 2212"},
        {"its hardware address was mistyped", "1113 2222", "3313", "1313 2222"},
        {"the same on a cable, which tells two", "11134", "44134", "14134"},
        {"another one behind its repeater", "1119", "2229", "1119 2229"},
        {"the repeater's address was typed", "1119 2229", "9929", "1119 2929"},
        {"or that was typed at once", "1119", "9929", "1119 9929"},
        {"its ID was given to one with a mistyped address", "1313", "1121", "1313 R121"},
    };
    for (const auto& c : cases) {
        const kit::DriverHome home({.Name = "tv"});
        save(home, c.saved);
        ASSERT_TRUE(Save(home.World, accounts, parse(c.added)));
        EXPECT_EQ(JoinTexts(*accounts.Load(home.World), " ", textOf), c.want) << c.name;
    }
}

TEST(SavedTV, AnotherHardwareAddressIsProposedUnlessItIsARepeaters) {
    // In "1119 22293" the 9 was shown for a TV at another IP address, too, so 3 is left to
    // propose. In "1111 2211" both records have the same IP address, so the first one rules
    // nothing out.
    const struct {
        const char *saved, *want;  // about the last one
    } cases[] = {
        {"1111 222", ""},
        {"1111 22232", ""},
        {"1111 2223", "The TV's MAC address seems to be 00:00:00:00:00:03, not 00:00:00:00:00:02."},
        {"1119 2229", ""},
        {"1119 22293",
         "The TV's MAC address seems to be 00:00:00:00:00:03, not 00:00:00:00:00:02."},
        {"1111 2211", "The TV's MAC address seems to be 00:00:00:00:00:01, not 00:00:00:00:00:02."},
    };
    for (const auto& c : cases) {
        const kit::DriverHome home({.Name = "tv"});
        save(home, c.saved);
        const auto doubt = DoubtMAC(home.World, accounts, accounts.Load(home.World)->back());
        // Compares only the first sentence. An empty text has no " If" and stays empty.
        EXPECT_EQ(doubt.substr(0, doubt.find(" If")), c.want) << c.saved;
    }
}

}  // namespace
}  // namespace tarnwel::driver::tv
