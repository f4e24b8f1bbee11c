#include "internal/driver/table.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "tests/kit/octets.h"

namespace tarnwel::driver {
namespace {

TEST(Table, Check) {
    const auto malformed = [](std::string_view name) {
        return Format("driver \"{}\": a name is 2 to 24 lower-case letters and digits", name);
    };
    const std::string longest(24, 'x');
    const struct {
        std::string name;
        const char* brand;
        std::string want;
    } cases[] = {
        {"x2", "X", "ok"},
        {longest, "X", "ok"},
        {longest + "x", "X", malformed(longest + "x")},
        {"x", " ", malformed("x")},
        {"2x", "X", malformed("2x")},
        {"xX", "X", malformed("xX")},
        {"x-y", "X", malformed("x-y")},
        {"fan", " ", "driver fan: no brand"},
        {"lamp", "X", "driver lamp: the name is taken"},
        {"gone", "X", "driver gone: the name is taken"},
        {"help", "X", "driver help: the name is taken"},
    };
    for (const auto& c : cases) {
        const Table table{.Drivers = {{"lamp", "Lamps"}, {c.name, c.brand}},
                          .Absent = {{"gone", "Gone"}}};
        EXPECT_EQ(kit::Show(table.Check({"help"})), c.want);
    }
}

TEST(Table, ChecksThatItsOrdersNameDrivers) {
    const struct {
        driver::Orders orders;
        const char* want;
    } cases[] = {
        {{.Start = {"gone", "lamp"}, .Cards = {"remove"}, .Files = {"bridge", "lamp"}}, "ok"},
        {{.Start = {"lamb"}}, "orders: no driver \"lamb\""},
        {{.Keys = {"lamp", "gone", "lamp"}}, "orders: lamp is listed twice"},
        {{.Removal = {"remove"}}, "orders: no driver \"remove\""},
        {{.Names = {"help"}}, "orders: no driver \"help\""},
    };
    for (const auto& c : cases) {
        const Table table{
            .Drivers = {{"lamp", "Lamps"}}, .Absent = {{"gone", "Gone"}}, .Orders = c.orders};
        EXPECT_EQ(kit::Show(table.Check({"help"})), c.want);
    }
}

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
                      .Absent = {{"gone", "Gone", {"00:00:02"}}}};
    const auto hints = table.Hints();
    EXPECT_EQ(hints.OfMAC("00:00:01:aa:bb:cc")->Driver, "lamp");
    EXPECT_EQ(hints.OfMAC("00:00:02:aa:bb:cc")->Name, "Gone");
    EXPECT_EQ(hints.OfMAC("00:00:02:aa:bb:cc")->Driver, "");

    accounts::Lists lists;
    for (const auto* key : {"lamp", "gone"}) lists.Set(key, std::vector{1});
    discover::Ours ours;
    table.FillOurs(lists, ours);
    EXPECT_EQ(JoinTexts(ours.Linked, " "), "lamp");
}

}  // namespace
}  // namespace tarnwel::driver
