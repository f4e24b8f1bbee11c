#include "internal/drivers/all/all.h"

#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "base/text.h"

namespace tarnwel::all {
namespace {

TEST(Drivers, HaveABrandAndANameOfTheirOwn) {
    const auto table = Drivers();
    std::set<std::string_view> taken;
    const auto check = [&](const auto& row) {
        const std::string name(row.Name);
        EXPECT_TRUE(std::regex_match(name, std::regex("[a-z][a-z0-9]{1,23}"))) << name;
        EXPECT_TRUE(taken.insert(row.Name).second) << name;
        EXPECT_NE(Trim(row.Brand), "") << name;
    };
    for (const auto& row : table.Drivers) check(row);
    for (const auto& row : table.Absent) check(row);
}

TEST(Drivers, AreListedOnceInTheirOrders) {
    const auto table = Drivers();
    const auto& orders = table.Orders;
    const struct {
        const driver::Order& order;
        std::string_view more = "";
    } cases[] = {
        {orders.Start},    {orders.Cameras}, {orders.Removal},         {orders.Names},
        {orders.Accounts}, {orders.Keys},    {orders.Cards, "remove"}, {orders.Files, "bridge"},
    };
    for (const auto& c : cases) {
        for (const auto name : c.order) {
            const bool isDriver = table.Find(name) != nullptr || table.FindAbsent(name) != nullptr;
            EXPECT_TRUE(isDriver || name == c.more) << name;
            EXPECT_EQ(std::ranges::count(c.order, name), 1) << name;
        }
    }
}

}  // namespace
}  // namespace tarnwel::all
