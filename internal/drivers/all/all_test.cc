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

// A record of each driver that takes something over without a restart or saves what it finds out.
TEST(Drivers, OnlyWhatARunningOneDoesNotTakeOverNeedsARestart) {
    const struct {
        std::string_view driver;
        const char* saved;
        const char* taken;
        const char* waits;
    } cases[] = {
        {"enphase", R"({"serial":"1","host":"a"})",
         R"({"serial":"1","host":"b","pin":"p","email":"e","password":"p","token":"t",
             "firmware":"8"})",
         R"({"serial":"2","host":"a"})"},
        {"flo", R"({"email":"e","password":"p"})",
         R"({"email":"e","password":"q","session":{"token":"t"}})",
         R"({"email":"f","password":"p"})"},
        {"lgwebos", R"({"id":"1","name":"n","ip":"a"})",
         R"({"id":"1","name":"n","ip":"b","mac":"m","client_key":"k","fingerprint":"f"})",
         R"({"id":"2","name":"n","ip":"a"})"},
        {"rainbird", R"({"serial":"1","address":"a","mac":"m"})",
         R"({"serial":"1","address":"b","password":"p","cert_sha256":"c","scheme":"https"})",
         R"({"serial":"1","address":"a","mac":"m","zones":[1]})"},
        {"ratgdo", R"({"id":"1","password":"p"})", R"({"id":"1","password":"p","digest":true})",
         R"({"id":"1","password":"q"})"},
        {"reolink", R"({"serial":"1","address":"a"})",
         R"({"serial":"1","address":"b","password":"p","on_mains":true,"main_width":1,
             "main_height":2,"main_fps":3})",
         R"({"serial":"1","address":"a","secure_video":true})"},
        {"ring", R"({"email":"e","items":[{"kind":"camera","id":"1"}]})",
         R"({"email":"e","refresh_token":"t","fcm":{},
             "items":[{"kind":"camera","id":"1","battery":false,"shows_battery":true}]})",
         R"({"email":"e","items":[{"kind":"camera","id":"1","hidden":true}]})"},
        {"samsungtv", R"({"mac":"00:00:00:00:00:01","ip":"a"})",
         R"({"id":"000000000001","mac":"00:00:00:00:00:02","ip":"b","token":"t",
             "fingerprint":"f"})",
         R"({"mac":"00:00:00:00:00:02","ip":"a"})"},
        {"simplisafe", R"({"user_id":1})", R"({"user_id":1,"token":{"refresh_token":"t"}})",
         R"({"user_id":1,"control":"read-only"})"},
        {"unifiprotect", R"({"address":"a","username":"u","console":"n"})",
         R"({"address":"b","username":"v","password":"p","pin":"f","console":"n"})",
         R"({"address":"a","username":"u","console":"n","cameras":[{"id":"1"}]})"},
    };
    const auto table = Drivers();
    for (const auto& c : cases) {
        const auto record = [&](const char* text) {
            accounts::Lists lists;
            lists.Set(c.driver, std::vector{json::Parse(text).value()});
            return table.Find(c.driver)->Saved(lists).at(0).Record;
        };
        EXPECT_EQ(record(c.taken), record(c.saved)) << c.driver;
        EXPECT_NE(record(c.waits), record(c.saved)) << c.driver;
    }
}

}  // namespace
}  // namespace tarnwel::all
