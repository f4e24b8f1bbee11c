#include "internal/driver/table.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "tests/kit/octets.h"

namespace tarnwel::driver {
namespace {

TEST(Table, OrdersNameTheFirstAndTheRestFollows) {
    const Table table{
        .Drivers = {{"dd", "beta"},
                    {"cc", "Beta"},
                    {"bb", "Zeta"},
                    {"ee", "alpha"},
                    {.Name = "cam", .Brand = "Omega", .CamerasOnly = true}},
        .Absent = {{"aa", "Gone"}},
        .Orders = {.Names = {"ee"}},
    };
    EXPECT_EQ(JoinTexts(table.In({"aa", "bb"}), " ", &Driver::Name), "bb ee dd cc cam");
    EXPECT_EQ(ListText(table.Names()), "[ee aa bb cc dd]");
}

TEST(Table, DiscoveryNamesAnAbsentDriversBrandButNotTheDriver) {
    const Table table{.Drivers = {{.Name = "lamp", .Brand = "Lamps", .MACs = {"00:00:01"}}},
                      .Absent = {{.Name = "gone", .Brand = "Gone", .MACs = {"00:00:02"}}}};
    const auto hints = table.Hints();
    EXPECT_EQ(hints.OfMAC("00:00:01:aa:bb:cc")->Driver, "lamp");
    EXPECT_EQ(hints.OfMAC("00:00:02:aa:bb:cc")->Name, "Gone");
    EXPECT_EQ(hints.OfMAC("00:00:02:aa:bb:cc")->Driver, "");

    accounts::Lists lists;
    for (const auto* key : {"lamp", "gone"}) lists.Set(key, std::vector{1});
    discover::Ours ours;
    table.FillOurs(lists, ours);
    EXPECT_EQ(JoinTexts(ours.Accounts, " "), "lamp");
}

}  // namespace
}  // namespace tarnwel::driver
