/*
 * Tests the offers with a small table: the drivers "lamp" and "fan", and "gone", which is absent.
 * The fixture gives each test a new folder, and the tests write accounts into it and compare short
 * joined texts. The orders name just some of the entries, so the tests also show where the others
 * go.
 */
#include "internal/bridgerun/offers.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "internal/driver/kit/saved_entries.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::bridgerun {
namespace {

constexpr driver::SavedList<std::string> lamps{"lamp"};
constexpr driver::SavedList<std::string> fans{"fan"};

// A driver whose records are plain names. It offers one of everything.
template <const auto& saved>
driver::Driver offering() {
    // `saved` is a template argument, so the functions below can use it without capturing
    // anything, and each driver gets its own set.
    driver::Driver row{.Name = saved.Key, .Brand = saved.Key};
    row.Integration = [](const driver::World&) {
        return std::vector<cards::Integration>{{.ID = std::string(saved.Key)}};
    };
    row.Accounts = [](const accounts::Lists& lists) {
        return saved.Rows(lists, [](const auto& name) { return cards::Account{.Name = name}; });
    };
    row.Saved = [](const accounts::Lists& lists) {
        return driver::Entries<std::string>(saved, lists, [](const auto& name) {
            return driver::SavedEntry{name, name, ""};
        });
    };
    row.Files = [] { return std::vector<cards::ConfigFile>{{.Name = std::string(saved.Key)}}; };
    row.Pages = [](const driver::World&) {
        // Fails on purpose with the driver's key as the text, which shows which driver a call has
        // reached. List and Page stay empty.
        return cards::DeviceSettings{.Save = [](const auto&, const auto&) -> Result<void> {
            return Error(std::string(saved.Key));
        }};
    };
    return row;
}

struct Offers : testing::Test {
    // The members are built in this order, and it matters: Home needs the table, the folder and
    // the clock, and Removal needs Home.
    const driver::Table Drivers{
        .Drivers = {offering<lamps>(), offering<fans>()},
        .Absent = {{"gone", "Gone"}},
        .Orders = {.Cards = {"lamp", "remove"}, .Removal = {"lamp"}, .Files = {"lamp", "bridge"}},
    };
    SystemClock Clock;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    const driver::World Home = Drivers.Open(Folder.Path(), Clock, {});
    const cards::Integration Removal = RemovalCard(Drivers, Home);

    void Save(std::string_view text) const { Folder.Write("bridge/accounts.json", text); }
    std::string Names() const {
        return JoinTexts(AccountList(Drivers, Home), " ", &cards::Account::Name);
    }

    std::string Remove(const std::vector<std::string>& ids, const std::string& confirm = "yes") {
        cards::Submitted form{{"confirm", confirm}};
        for (const auto& id : ids) form.Add("remove", id);
        cards::Carried carried;
        // Gives one text for both outcomes: the headline with the list of what was removed, or the
        // error.
        const auto done = Removal.Submit(Context::Root(Clock), 0, form, carried);
        return done ? done->Headline + ListText(done->Found) : done.error().Text();
    }
};

TEST_F(Offers, FollowTheTablesOrders) {
    // "fan" isn't in the order of cards and comes last, after "remove".
    EXPECT_EQ(JoinTexts(Cards(Drivers, Home), " ", &cards::Integration::ID), "lamp remove fan");
    const auto files = ConfigFiles(Drivers, Home);
    ASSERT_EQ(JoinTexts(files, " ", &cards::ConfigFile::Name), "lamp bridges.json matter.json fan");
    // The absent "gone" is still a valid name in both files, so a file that names it stays usable.
    // The unknown "fun" is refused.
    EXPECT_TRUE(files[1].Check(R"({"bridges":[{"name":"A","drivers":["fan","gone"]}]})"));
    EXPECT_FALSE(files[1].Check(R"({"bridges":[{"name":"A","drivers":["fun"]}]})"));
    EXPECT_TRUE(files[2].Check(R"({"drivers":["fan","gone"]})"));
    EXPECT_FALSE(files[2].Check(R"({"drivers":["fun"]})"));
}

TEST_F(Offers, MatterMayHaveTheKindsOfDevicesThatThereAre) {
    const auto kinds = [&] {
        const auto file = ConfigFiles(Drivers, Home).at(2);
        return JoinTexts(file.Form->Fields.at(0).Choices(), " ", &cards::Option::Value);
    };
    EXPECT_EQ(kinds(), "");
    Save(R"({"lamp":["A"],"gone":["G"]})");
    // "gone" has a record too but isn't offered, since it is absent.
    EXPECT_EQ(kinds(), "lamp");
    Folder.Write("bridge/fan", "{}");  // its file
    EXPECT_EQ(kinds(), "fan lamp");
}

TEST_F(Offers, ADevicesKeyNamesItsDriver) {
    const auto pages = DeviceSettings(Drivers, Home);
    // "fan" in the second part has no effect; the first part alone picks the driver.
    EXPECT_EQ(kit::Show(pages.Save("lamp:fan:1", {})), "lamp");
    EXPECT_EQ(kit::Show(pages.Save("fan:1", {})), "fan");
    EXPECT_EQ(kit::Show(pages.Save("fans:1", {})), "no device fans:1");
    EXPECT_FALSE(pages.Page("fan:1"));
    EXPECT_TRUE(pages.List().empty());
}

TEST_F(Offers, RemovalTakesExactlyWhatWasTicked) {
    EXPECT_FALSE(Removal.Shown());
    Save(R"({"fan":["F"],"lamp":["A","B","C"],"gone":["G"]})");
    EXPECT_TRUE(Removal.Shown());
    const auto rows = Removal.Form().at(0).Options;
    ASSERT_EQ(JoinTexts(rows, " ", &cards::Option::Label), "A B C F");
    EXPECT_EQ(rows[0].Value, "lamp:0:460067e2285f2332");  // printf lamp/A | sha256sum
    // Accounts carry the same values as the options of the card, but in another order: this table
    // sets none for accounts, and F comes first.
    EXPECT_EQ(JoinTexts(AccountList(Drivers, Home), " ", &cards::Account::Removal),
              Format("{} {} {} {}", rows[3].Value, rows[0].Value, rows[1].Value, rows[2].Value));

    // With neither a device nor the confirmation, the missing device is reported first.
    EXPECT_EQ(Remove({}, ""), "tick at least one device to remove");
    EXPECT_EQ(Remove({rows[0].Value}, ""), "tick the box to confirm, then try again");
    // C is ticked twice but counts once, and the answer follows the order of the list, not of the
    // ticks.
    EXPECT_EQ(Remove({rows[2].Value, rows[0].Value, rows[2].Value}), "Removed 2 devices.[A C]");
    EXPECT_EQ(Names(), "F B");
    // B stood second and is now first, so its old value no longer fits. F's value still does, but
    // one misfit stops the whole removal, as the next step shows by removing F alone.
    EXPECT_EQ(Remove({rows[3].Value, rows[1].Value}),
              "the list changed since the page was opened, so nothing was removed; start again");
    EXPECT_EQ(Remove({rows[3].Value}), "Removed 1 device.[F]");
    // The records of the absent driver survive, and the emptied "fan" list is gone from the file.
    EXPECT_EQ(json::Encode(*json::Parse(Folder.Read("bridge/accounts.json"))),
              R"({"gone":["G"],"lamp":["B"]})");
}

TEST_F(Offers, OnlyOtherRecordsWaitForARestart) {
    const auto saved = [&](std::string_view text) {
        Save(text);
        return kit::Show(SavedDevices(Drivers, Home));
    };
    const auto before = saved(R"({"fan":["F"],"lamp":["A","B"]})");
    // Spaces and the order of keys and records don't count.
    EXPECT_EQ(saved(R"({"lamp": ["B", "A"], "fan": ["F"]})"), before);
    EXPECT_NE(saved(R"({"fan":["F"],"lamp":["A"]})"), before);
    // A moves from "lamp" to "fan": the names are the same, but the driver of a record counts too.
    EXPECT_NE(saved(R"({"fan":["F","A"],"lamp":["B"]})"), before);
    EXPECT_EQ(saved("[]"), "accounts.json: not a JSON object");
}

TEST_F(Offers, AnUnreadableFileIsReportedAndKept) {
    Save("[]");
    EXPECT_EQ(Names(), "accounts.json: not a JSON object");
    // The card stays visible without options, so the user can see that something is wrong, and a
    // submit gives an error.
    EXPECT_TRUE(Removal.Shown());
    EXPECT_TRUE(Removal.Form().at(0).Options.empty());
    EXPECT_EQ(Remove({"lamp:0:00"}), "couldn't read the saved devices");
}

}  // namespace
}  // namespace tarnwel::bridgerun
