/*
 * Runs the driver through its entry function, on accounts and state files that the tests write
 * themselves. The Start tests cover what a start makes of these files and what later writes leave
 * on the disk; the Card tests send forms and check the answers and the saved accounts. Files are
 * compared as text, so a change of their format shows here.
 */
#include "internal/drivers/virtualdev/driver.h"

#include <gtest/gtest.h>

#include "internal/drivers/virtualdev/account.h"
#include "platform/files/files.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::virtualdev {
namespace {

constexpr std::string_view stateFile = "bridge/virtual-state.json";
// The order matters to the tests: accessories and the choice of devices follow it, so Guests is
// number 0 and Fan number 1, while the state file is sorted by ID.
constexpr std::string_view two =
    R"({"virtual":[{"id":"b","name":"Guests","kind":"switch"},)"
    R"({"id":"a","name":"Fan","kind":"outlet","auto_off_seconds":90}]})";

TEST(Start, RestoresAndSavesStates) {
    kit::DriverHome home(Driver());
    home.SetAccounts(two);
    // "removed" has no account, so Load leaves it out and the first save drops it from the file.
    home.Folder.Write(stateFile, R"({"devices": {"b": {"on": true}, "removed": {"on": true}}})");
    ASSERT_EQ(home.Start(), "ok");
    const auto& accessories = home.Running.Accessories;
    ASSERT_EQ(accessories.size(), 2);
    EXPECT_EQ(kit::AccessoryText(*accessories[0]) + kit::AccessoryText(*accessories[1]),
              R"(2: Guests, Tarnwel, Tarnwel Virtual switch, virtual:b, 1.0
16 49 primary
  17 23 string pr = "Guests"
  18 25 bool pr,pw,ev = true
3: Fan, Tarnwel, Tarnwel Virtual outlet, virtual:a, 1.0
16 47 primary
  17 23 string pr = "Fan"
  18 25 bool pr,pw,ev = false
  19 26 bool pr,ev = false
)");

    EXPECT_EQ(kit::WriteCharacteristic(*accessories[1], 18, true), "ok");
    EXPECT_EQ(home.Folder.Read(stateFile), R"({
  "devices": {
    "a": {
      "on": true,
      "off_at": "2026-10-17T19:43:18Z"
    },
    "b": {
      "on": true
    }
  }
}
)");
    for (const auto& one : accessories) EXPECT_EQ(kit::WriteCharacteristic(*one, 18, false), "ok");
    EXPECT_EQ(home.Folder.Read(stateFile), "{\n  \"devices\": {}\n}\n");
    EXPECT_EQ(home.Log.Text(), "");
}

TEST(Start, TellsOnceThatNothingCanBeSaved) {
    kit::DriverHome home(Driver());
    home.SetAccounts(two);
    ASSERT_EQ(home.Start(), "ok");
    const auto& fan = *home.Running.Accessories[1];
    // The state file was absent at the start, which is no failure. Now its name belongs to a
    // folder, so a save can't put a file there.
    home.Folder.Write(std::string(stateFile) + "/x", "");  // a folder in its place
    // Two tries, because the second failure must add no line to the log; the same goes for the two
    // successes below.
    for (int i = 0; i < 2; i++) EXPECT_NE(kit::WriteCharacteristic(fan, 18, true), "ok");
    EXPECT_EQ(home.Log.Count("switches and outlets can't be changed"), 1) << home.Log.Text();
    ASSERT_TRUE(files::RemoveTree(home.Folder / stateFile));
    for (int i = 0; i < 2; i++) EXPECT_EQ(kit::WriteCharacteristic(fan, 18, true), "ok");
    EXPECT_EQ(home.Log.Count("can be changed again"), 1) << home.Log.Text();
}

TEST(Start, ADamagedFileCostsOnlyItself) {
    kit::DriverHome home(Driver());
    // The dot in "a.b" isn't allowed in an ID, and the delay of "c" is far above 86400, so both
    // are skipped while "d" starts.
    home.SetAccounts(R"({"virtual": [
        {"id": "a.b", "name": "Dotted", "kind": "switch"},
        {"id": "c", "name": "Long", "kind": "switch", "auto_off_seconds": 9223372036854775807},
        {"id": "d", "name": "Sound"}]})");  // a switch; the list for removal says so
    // The text breaks off inside a value, so nothing of it counts: "d" starts off, although its
    // entry seems to say on.
    home.Folder.Write(stateFile, R"({"devices": {"d": {"on": tr)");
    ASSERT_EQ(home.Start(), "ok");
    ASSERT_EQ(home.Running.Accessories.size(), 1);
    EXPECT_EQ(home.Row.Saved(home.Accounts()).back().Label, "Sound (virtual switch)");
    EXPECT_EQ(kit::ValuesText(*home.Running.Accessories[0]), "18=false");
    EXPECT_TRUE(home.Log.Has("virtual devices: virtual-state.json: ")) << home.Log.Text();
    EXPECT_EQ(home.Log.Count("skipped"), 2);
}

TEST(Card, Create) {
    const std::string badDelay = "error: choose a delay from 0 to 86400 seconds";
    const std::string badName =
        "error: virtual: Name must be nonblank UTF-8, at most 64 characters, without "
        "control characters";
    // 64 characters in 65 bytes, since 'é' takes two in UTF-8. It must pass, and with one more
    // letter it must not.
    const std::string longest = std::string(63, 'a') + "é";
    const struct {
        std::string name, kind, seconds;
        std::string want;  // the beginning of the answer
    } cases[] = {
        {"Fan", "outlet", "86400", "found: [Fan] | note: It starts off."},
        {" Fan ", "switch", "0", "found: [Fan]"},
        {longest, "switch", "0", "found: "},
        {longest + "a", "switch", "0", badName},
        {"  ", "switch", "0", badName},
        {"a\u0085", "switch", "0", badName},
        {"Fan", "lamp", "0", "error: virtual: Kind must be switch or outlet"},
        {"Fan", "switch", "86401", badDelay},
        {"Fan", "switch", "-1", badDelay},
        {"Fan", "switch", "1.5", badDelay},
    };
    kit::DriverHome home(Driver());
    const auto card = home.Card("virtual");
    for (const auto& c : cases) {
        const auto said = kit::CardFlow(card).Submit(
            {{"name", c.name}, {"kind", c.kind}, {"seconds", c.seconds}});
        EXPECT_EQ(said.substr(0, c.want.size()), c.want);
    }
    // The first three cases succeed; the others must have saved nothing.
    EXPECT_TRUE(card.Status().starts_with("Already set up: 3 virtual devices. "));
    ASSERT_EQ(home.Start(), "ok");
    ASSERT_EQ(home.Running.Accessories.size(), 3);
    // Both are named Fan; their random IDs keep them apart.
    EXPECT_NE(home.Running.Accessories[0]->AID, home.Running.Accessories[1]->AID);
}

TEST(Card, Edit) {
    const kit::DriverHome home(Driver());
    const auto card = home.Card("virtual-manage");
    EXPECT_FALSE(card.Shown());
    home.SetAccounts(two);
    EXPECT_TRUE(card.Shown());

    kit::CardFlow flow(card);
    EXPECT_EQ(flow.Submit({{"device", card.Form()[0].Options[1].Value}}),
              "prompt: Change Fan. | fields: [name=Fan seconds=90]");
    // Without "seconds" the form fails. The flow stays on the second page, and the file doesn't
    // change.
    EXPECT_EQ(flow.Submit({{"name", "Heater"}}), "error: choose a delay from 0 to 86400 seconds");
    EXPECT_EQ(home.AccountsText(), two);

    // "device" has no effect on this page: the carried ID decides, so "a" changes and not "b". A
    // delay of 0 is left out of the file.
    const cards::Submitted change{{"device", "b"}, {"name", "Heater"}, {"seconds", "0"}};
    EXPECT_EQ(flow.Submit(change), "headline: Saved your change to Heater. | restart");
    EXPECT_EQ(home.AccountsText(), R"({"virtual":[{"id":"b","name":"Guests","kind":"switch"},)"
                                   R"({"id":"a","name":"Heater","kind":"outlet"}]})");
    // The flow still carries Fan and 90 from the first step, so here the delay alone counts as
    // altered.
    EXPECT_EQ(flow.Submit({{"name", "Fan"}, {"seconds", "5"}}),
              "headline: Saved your change to Heater. | restart")
        << "the name on the page is from before, and untouched";

    home.SetAccounts("{}");
    EXPECT_EQ(flow.Submit(change), "error: that device is no longer here; start again");
    // Broken JSON, and valid JSON with a number in place of the list: both count as unreadable.
    for (const auto* damaged : {"{", R"({"virtual": 7})"}) {
        home.SetAccounts(damaged);
        EXPECT_EQ(flow.Submit(change), "error: couldn't read saved devices") << damaged;
    }
}

}  // namespace
}  // namespace tarnwel::virtualdev
