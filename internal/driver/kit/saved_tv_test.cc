#include "internal/driver/kit/saved_tv.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::driver::tv {
namespace {

struct account : Account {};
void Describe(json::Fields& fields, account& one) { Describe(fields, one, "token"); }

constexpr SavedList<account> accounts{"tv"};

// A TV as text: the last digits of its ID, MAC and IP address, and its certificate.
account parse(std::string_view text) {
    return {{{.IP = Format("10.0.0.{}", text[2]),
              .MAC = Format("00:00:00:00:00:0{}", text[1]),
              .Fingerprint = std::string(text.substr(3))},
             "",
             std::string(text.substr(0, 1))}};
}

std::string textOf(const account& one) {
    return Format("{}{}{}{}", one.ID.size() == 1 ? one.ID : "R", one.MAC.back(), one.IP.back(),
                  one.Fingerprint);
}

TEST(SavedTV, IsKnownByItsHardwareAddressOrItsCertificate) {
    const struct {
        const char *name, *saved, *added, *want;
    } cases[] = {
        {"another one", "111A", "222B", "111A 222B"},
        {"it has got another address", "111A 222B", "113", "113 222B"},
        {"its hardware address was mistyped", "111A 222B", "331A", "131A 222B"},
        {"and it was already added twice", "111A 222B 331A", "331A", "131A 222B"},
        {"another one at its old address", "111A", "221B", "111A 221B"},
        {"without certificates", "111", "221", "111 221"},
        {"its ID was given to one with a mistyped address", "131A", "112B", "131A R12B"},
    };
    for (const auto& c : cases) {
        kit::DriverHome home({.Name = "tv"});
        ASSERT_TRUE(accounts.Update(home.World, [&](std::vector<account>& list) -> Result<void> {
            for (const auto word : Words(c.saved)) list.push_back(parse(word));
            return {};
        }));
        ASSERT_TRUE(Save(home.World, accounts, parse(c.added)));
        EXPECT_EQ(JoinTexts(*accounts.Load(home.World), " ", textOf), c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::driver::tv
