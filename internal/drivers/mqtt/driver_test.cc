/*
 * Uses the driver as an owner would, through its card, its command and a start, each time in a
 * home made for the test. It then checks both what was said and what was saved, as the two can
 * differ. SetAccounts replaces the whole saved list, which lets a test begin from known IDs
 * instead of generated ones.
 */
#include "internal/drivers/mqtt/driver.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/drivers/mqtt/account.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::mqtt {
namespace {

// Written exactly as the accounts are saved, with the same field order and no empty fields,
// because one test compares the saved text with it directly.
constexpr std::string_view cellar =
    R"({"mqtt":[{"id":"b1","host":"nas:1883","name":"Cellar","user":"u","password":"p","things":[)"
    R"({"id":"t1","name":"Küche","type":"switch","get":"a"}]}]})";

TEST(Card, Addresses) {
    const std::pair<const char*, const char*> cases[] = {
        {" 192.168.1.5 ", "192.168.1.5:1883"},
        {"mqtt://nas.local:1884", "nas.local:1884"},
        {"::1", "[::1]:1883"},
        {"[::1]", "[::1]:1883"},
        {"[::1]:1884", "[::1]:1884"},
        {"mqtt:// ", "error: type the broker's IP address"},
        {"nas:0", "error: \"0\" isn't a port"},
        {"nas:65536", "error: \"65536\" isn't a port"},
        {"nas:", "error: \"\" isn't a port"},
        {":1883", "error: \":1883\" isn't an IP address"},
        {"nas :1883", "error: \"nas :1883\" isn't an IP address"},
        {"mqtts://nas:8883", "error: \"mqtts://nas:8883\" isn't an IP address"},
        {"me@nas", "error: \"me@nas\" isn't an IP address"},
    };
    for (const auto& [typed, want] : cases) {
        // A new home for each case, so that an account saved by an earlier one can't pass for this
        // result.
        const kit::DriverHome home(Driver());
        const auto said = kit::CardFlow(home.Card("mqtt")).Submit({{"host", typed}});
        const auto saved = Accounts.Load(home.World).value();
        // An accepted address is compared as it was saved, with its port; a refused one saves
        // nothing, so the message is compared. A bare "::1" gets brackets, since a port couldn't
        // be told apart from it otherwise. Port 65536 is one above the highest.
        EXPECT_EQ(saved.empty() ? said : saved[0].Host, want);
    }
}

TEST(Card, TheSameAddressAgainReplacesOnlyTheLogin) {
    const kit::DriverHome home(Driver());
    const auto card = home.Card("mqtt");
    EXPECT_EQ(card.Status(), "");
    EXPECT_TRUE(kit::CardFlow(card).Submit({{"host", "nas"}}).starts_with("note: Add its things"))
        << "Home has nothing to show yet";
    // Takes the place of the broker just added. The card from before is still used, so its status
    // must be read from the accounts at each call.
    home.SetAccounts(cellar);

    // "nas" becomes "nas:1883" and so meets the saved broker. Its ID, name and things stay, though
    // the form gives no name.
    EXPECT_EQ(
        kit::CardFlow(card).Submit({{"host", "nas"}, {"user", " me "}, {"password", " x "}}),
        "found: [Cellar] | note: Add its things with: tarnwel-server mqtt add-thing -broker b1");
    EXPECT_EQ(
        home.AccountsText(),
        R"({"mqtt":[{"id":"b1","host":"nas:1883","name":"Cellar","user":"me","password":" x ",)"
        R"("things":[{"id":"t1","name":"Küche","type":"switch","get":"a"}]}]})");
    EXPECT_EQ(
        card.Status(),
        "Already set up: 1 broker. Adding one again at the same address updates its password.");
}

TEST(Command, AsksForAPasswordOnlyWithAUser) {
    kit::DriverHome home(Driver());
    // There is no input for the prompt. The later count of two accounts shows that this attempt
    // saved none.
    EXPECT_EQ(home.Run({"add", "-host", "a", "-user", "me"}),
              "broker password: error: no password given");
    const auto first = home.Run({"add", "-host", "a", "-user", "me"}, "secret\n");
    // Without a user the input must be left unread, so the second password is empty and the joined
    // text ends in a comma.
    const auto second = home.Run({"add", "-host", "b", "-name", "Shed"}, "unread\n");

    const auto saved = Accounts.Load(home.World).value();
    ASSERT_EQ(saved.size(), 2);
    const auto hint = [](const std::string& id) {
        return Format(" as broker {}; add its things with mqtt add-thing -broker {}\n", id, id);
    };
    EXPECT_EQ(first, "broker password: saved MQTT broker a:1883" + hint(saved[0].ID));
    EXPECT_EQ(second, "saved Shed" + hint(saved[1].ID));
    EXPECT_EQ(saved[0].Password + "," + saved[1].Password, "secret,");
    EXPECT_NE(saved[0].ID, saved[1].ID);
}

TEST(Command, Things) {
    kit::DriverHome home(Driver());
    home.SetAccounts(cellar);
    // The first case fails because -broker compares the whole saved address, "nas:1883", or the
    // ID; "nas" alone is neither.
    const std::pair<std::vector<std::string>, std::string> refused[] = {
        {{"add-thing", "-broker=nas", "-name=A", "-type=switch", "-get=a"},
         "no broker \"nas\"; see mqtt list"},
        {{"add-thing", "-broker=b1", "-name=A", "-type=switch"},
         "mqtt: A needs a get or set topic"},
        {{"remove-thing", "-broker=b1", "-name=A"}, "no thing \"A\" on Cellar"},
    };
    for (const auto& [words, want] : refused) EXPECT_EQ(home.Run(words), "error: " + want);
    // A refused command must leave the saved text unchanged to the letter.
    EXPECT_EQ(home.AccountsText(), cellar);

    // " KÜCHE " is the same thing as the saved "Küche": spaces and case don't count, even for "Ü".
    // It is replaced whole but keeps the ID t1, and with it the key mqtt:b1:t1.
    EXPECT_EQ(home.Run({"add-thing", "-broker=nas:1883", "-name= KÜCHE ", "-type=lightbulb",
                        "-get=g", "-set=s", "-on=1", "-off=0", "-get-brightness=gb",
                        "-set-brightness=sb", "-retain"}),
              "saved KÜCHE (lightbulb); restart the helper to bring it into Home\n");
    EXPECT_EQ(json::Encode(Accounts.Load(home.World).value()[0].Things),
              R"([{"id":"t1","name":"KÜCHE","type":"lightbulb","get":"g","set":"s","on_value":"1",)"
              R"("off_value":"0","get_brightness":"gb","set_brightness":"sb","retain":true}])");
    EXPECT_EQ(home.Run({"list"}),
              "Cellar  nas:1883  broker b1\n"
              "  KÜCHE (lightbulb)  get \"g\"  set \"s\"  mqtt:b1:t1\n");

    for (const std::string name : {"t1", "küche"}) {
        // The first round removes the only thing, so the list is set again before the second. A
        // thing can be named by its ID or by its name in another case.
        home.SetAccounts(cellar);
        EXPECT_EQ(home.Run({"remove-thing", "-broker=b1", "-name", name}),
                  "removed " + name + "; restart the helper to take it out of Home\n");
        EXPECT_EQ(home.Run({"list"}), "Cellar  nas:1883  broker b1\n");
    }
}

TEST(Start, OnlyBrokersWithAUsableThingRun) {
    kit::DriverHome home(Driver());
    // Both things have the ID "t", so the keys differ only by their broker. The first has no
    // topic, which leaves b1 without accessories and without a connection.
    home.SetAccounts(R"({"mqtt": [
        {"id": "b1", "host": "127.0.0.1:1", "things": [{"id": "t", "name": "A", "type": "motion"}]},
        {"id": "b2", "host": "127.0.0.1:2", "things": [
            {"id": "t", "name": "B", "type": "motion", "get": "b"}]}]})");
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(home.Log.Text(), "mqtt: A needs a get or set topic; skipped\n");
    ASSERT_EQ(home.Running.Accessories.size(), 1);
    EXPECT_EQ(home.Running.Accessories[0]->AID, home.IDs.AID("mqtt:b2:t"));

    // The client sets this timer after its first attempt has failed. Waiting for it makes sure
    // that the error is in the health list before it is read.
    home.Clock.AwaitTimer(std::chrono::seconds(2));  // the first pause
    const auto health = home.Health->List();
    ASSERT_EQ(health.size(), 1);
    EXPECT_EQ(health[0].Name, "MQTT broker 127.0.0.1:2");
    EXPECT_TRUE(health[0].Err.starts_with("mqtt: can't reach the broker at 127.0.0.1:2: "));
}

}  // namespace
}  // namespace tarnwel::mqtt
