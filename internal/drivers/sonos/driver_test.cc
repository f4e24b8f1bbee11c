/*
 * Runs the whole driver against a simulated home, whose web answers for the players and whose
 * clock moves only when a test says so. Most tests plug in players with plugIn, save two rooms,
 * start the driver, and then compare the text of both rooms after poll, or the requests that write
 * has caused. Hosts and player ids are mostly single letters, which keeps the expected texts
 * short. Merging of households is tested apart from that, on plain lists.
 */
#include "internal/drivers/sonos/driver.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/client.h"
#include "platform/xml/xml.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::sonos {
namespace {

using namespace std::chrono_literals;
using kit::Reply;

// The ids of the characteristics, as they appear in the expected texts: "18=true" means that the
// room plays. 34 is the opposite of mute, so writing true to it sends SetMute 0.
constexpr uint64_t playing = 18;
constexpr uint64_t audible = 34;
constexpr uint64_t volume = 35;

// B has no room name and is shown as "Sonos". The firmwares test the version that HomeKit gets:
// "16.04.1-x" becomes 16.4.1, and "79.1-56030", with two numbers before the dash, becomes 1.0.0.
constexpr std::string_view twoRooms = R"({"sonos":[{"id":"A","host":"a","players":[
    {"id":"A","room":"Den","host":"a","firmware":"16.04.1-x"},
    {"id":"B","host":"b","firmware":"79.1-56030"}]}]})";

std::string member(std::string_view id, std::string_view host, std::string_view more = "") {
    return Format(R"(<ZoneGroupMember UUID="{}" Location="http://{}:1400/x" {}/>)", id, host, more);
}

std::string group(std::string_view coordinator, const std::string& members) {
    return Format(R"(<ZoneGroup Coordinator="{}">{}</ZoneGroup>)", coordinator, members);
}

// Households as text: the id and the letters of the players, "1:AB 2:C".
std::vector<Account> households(std::string_view text) {
    std::vector<Account> accounts;
    // In "1:AB", the first character is the household's id, and the players start after the colon,
    // at index 2.
    for (const auto word : Words(text)) {
        accounts.push_back({.ID = std::string(1, word[0])});
        for (const char id : word.substr(2)) accounts.back().Players.push_back({.ID = {id}});
    }
    return accounts;
}

// The reverse of households, so that a failed case prints in the notation of the table.
std::string text(const std::vector<Account>& accounts) {
    return JoinTexts(accounts, " ", [](const Account& account) {
        return account.ID + ':' + JoinTexts(account.Players, "", &Player::ID);
    });
}

// Each case merges the household in `found` into `saved`. Its id is the player that was asked. In
// the third case that is B, which household 2 has, so 2 takes A from 1 and keeps its own id and
// its room Y. In the fourth, C isn't saved anywhere, so the first household with a common player,
// 2, gets all three, and 3 disappears because it has no players left.
TEST(Households, Merge) {
    const struct {
        const char* name;
        const char* saved;
        const char* found;
        const char* want;
    } cases[] = {
        {"a new one", "1:AB", "C:CD", "1:AB C:CD"},
        {"a room is new and one unplugged", "1:AB 2:X", "B:CB", "1:CBA 2:X"},
        {"the asked player decides", "1:AX 2:BY", "B:AB", "1:X 2:ABY"},
        {"else the first in common", "1:X 2:B 3:A", "C:ABC", "1:X 2:ABC"},
        {"a kept room leaves the others", "1:Z 2:AZ", "A:A", "2:AZ"},
    };
    for (const auto& c : cases) {
        auto saved = households(c.saved);
        Merge(saved, households(c.found)[0]);
        EXPECT_EQ(text(saved), c.want) << c.name;
    }
    // The last household with a player keeps it, and B counts once although it's listed twice.
    // Household 1 stays in the list without players.
    EXPECT_EQ(text(OnePerPlayer(households("1:A 2:BCB 3:CA"))), "1: 2:B 3:CA");
}

class Sonos : public testing::Test {
protected:
    // The player at `host` gives one answer to every action.
    void plugIn(const std::string& host, const std::string& groups, const char* state = "STOPPED",
                int level = 10, int mute = 0) {
        // One reply holds the fields of all actions, and each caller picks out its own. The
        // topology is escaped because it travels as the text of a leaf.
        home.Web.Answer(
            "http://" + host + ":1400/",
            Reply(Format("<r><ZoneGroupState>{}</ZoneGroupState>"
                         "<CurrentTransportState>{}</CurrentTransportState>"
                         "<CurrentVolume>{}</CurrentVolume><CurrentMute>{}</CurrentMute></r>",
                         xml::Escape("<ZoneGroups>" + groups + "</ZoneGroups>"), state, level,
                         mute)));
    }

    // Runs one poll, and returns the values of both rooms.
    std::string poll(Duration after = 15s) {
        // The first poll comes right at the start, so tests call poll(0s) for it, and later ones
        // wait for the timer.
        home.Clock.Advance(after);
        // A poll has ended when its success or its failure carries the present time.
        EXPECT_TRUE(kit::Eventually([&] {
            const auto health = home.Health->List().at(0);
            return std::max(health.LastOK, health.LastFail) == home.Clock.Now().Wall;
        }));
        // The next timer must be set before the clock moves again, or the next poll would be
        // missed. The requests of this poll are dropped, so that write finds only its own.
        home.Clock.AwaitTimer(15s);
        home.Web.TakeRequests();
        return kit::ValuesText(room(0)) + " | " + kit::ValuesText(room(1));
    }

    // The result of a write to the second room, with the hosts and actions of its requests.
    std::string write(uint64_t iid, const hap::Value& value) {
        auto said = kit::WriteCharacteristic(room(1), iid, value);
        for (const auto& request : home.Web.TakeRequests()) {
            const auto action = xml::Parse(request.Body).value().Find("Body")->Children.at(0);
            said += Format(", {} {} {}", request.Url[7], action.Name, action.Children.back().Text);
        }
        return said;
    }

    // The accessories come in the order of the saved players: 0 is Den, 1 is B.
    const hap::Accessory& room(size_t which) const { return *home.Running.Accessories.at(which); }

    kit::DriverHome home{Driver()};
};

TEST_F(Sonos, OneSpeakerBringsAllVisibleRooms) {
    const std::string id = "RINCON_000E58A0B1C201400";
    const auto describe = [&](const std::string& host, const std::string& udn) {
        home.Web.Answer("http://" + host + ":1400/xml/device_description.xml",
                        Reply("<root><device><UDN>uuid:" + udn +
                              "</UDN><modelName>One</modelName><softwareVersion>7</softwareVersion>"
                              "</device></root>"));
    };
    // The room's name is escaped once here and again by plugIn, so it's right only if both layers
    // are undone. RINCON_S is invisible and must not become a room.
    plugIn("a", group(id, member(id, "a", R"(ZoneName="A &amp; B &lt;1&gt;")") +
                              member("RINCON_S", "s", R"(Invisible="1")")) +
                    group("RINCON_B", member("RINCON_B", "b")));
    // A device that answers but whose id isn't a Sonos player's is turned down.
    describe("a", "printer");
    EXPECT_EQ(home.Run({"add", "-host=a"}), "error: no Sonos speaker answers at a");
    home.Web.Answer("http://off:1400/", Reply("", 403));
    EXPECT_EQ(home.Run({"add", "-host=off"}), Format("error: {}", ErrUPnPOff.Text));

    // The player at b gives another id than the topology does, so its description isn't used, and
    // B is listed with "Sonos" as its model.
    describe("a", id);
    describe("b", "RINCON_ANOTHER");
    const auto card = home.Card("sonos");
    EXPECT_EQ(kit::CardFlow(card).Submit({{"host", " a "}}),
              "found: [A & B <1> (Sonos) Sonos (Sonos)]");
    EXPECT_EQ(home.Run({"add", "-host=a"}),
              "saved Sonos (2 rooms) from a; restart the helper to bring it into Home\n");
    EXPECT_EQ(home.Run({"list"}),
              "A & B <1>  One  a  sonos:" + id + "\nSonos  Sonos  b  sonos:RINCON_B\n");
    EXPECT_TRUE(card.Status().starts_with("Already set up: 2 rooms. "));

    // Now b describes itself as B, and its model becomes known. Adding again while b is silent
    // must not lose it.
    describe("b", "RINCON_B");
    home.Run({"add", "-host=a"});
    home.Web.Answer("http://b:1400/", ErrTimeout);
    home.Web.Answer("http://b:1400/xml/device_description.xml", ErrTimeout);
    home.Run({"add", "-host=a"});
    EXPECT_TRUE(home.Run({"list"}).ends_with("Sonos  One  b  sonos:RINCON_B\n")) << "silent now";

    // The address is in the 12 digits after "RINCON_": 000E58A0B1C2 gives 00:0e:58:a0:b1:c2.
    discover::Ours ours;
    home.Row.Linked(home.Accounts(), ours);
    EXPECT_TRUE(ours.Devices.contains("00:0e:58:a0:b1:c2"));

    home.SetAccounts(R"({"sonos":[{"id":"1"}]})");
    EXPECT_EQ(card.Status(), "");
}

TEST_F(Sonos, PlayGoesToTheCoordinatorAndVolumeToTheRoom) {
    // TRANSITIONING counts as playing. B shows its coordinator's state although it says STOPPED
    // itself, but its own volume and mute.
    plugIn("a", group("A", member("A", "a") + member("B", "b")), "TRANSITIONING");
    plugIn("b", "", "STOPPED", 40, 1);
    home.SetAccounts(twoRooms);
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(poll(0s), "18=true 19=0 34=true 35=10 | 18=true 19=0 34=false 35=40");
    EXPECT_TRUE(kit::AccessoryText(room(0)).starts_with("2: Den, Sonos, Sonos, A, 16.4.1\n"));
    EXPECT_TRUE(kit::AccessoryText(room(1)).starts_with("3: Sonos, Sonos, Sonos, B, 1.0.0\n"));
    EXPECT_EQ(write(playing, true), "ok, a Play 1");
    EXPECT_EQ(write(volume, 25), "ok, b SetVolume 25");
    EXPECT_EQ(write(audible, true), "ok, b SetMute 0");

    // The room joins a player that isn't saved, and moves. Then it joins one without a known
    // address.
    plugIn("a", group("C", member("C", "c") + member("B", "d")));
    plugIn("c", "");
    plugIn("d", "");
    poll();
    EXPECT_EQ(write(playing, false), "ok, c GetPositionInfo 0, c Pause 0");
    EXPECT_EQ(write(audible, false), "ok, d SetMute 1");
    // X has no address in the topology, so B is asked itself, at d.
    plugIn("a", group("X", member("B", "d")));
    poll();
    EXPECT_EQ(write(playing, false), "ok, d GetPositionInfo 0, d Pause 0");

    // If the first question fails, no Pause is sent, and the write fails.
    home.Web.Answer("http://d:1400/", Reply("<errorCode>402</errorCode>", 500));
    EXPECT_EQ(write(playing, false), "-70402, d GetPositionInfo 0");
    EXPECT_EQ(home.Log.Text(), "sonos : play false: sonos: upnp error 402\n");
    // Error 701 as the answer to Pause makes the driver send Stop, and the write still succeeds.
    home.Web.Handle("http://d:1400/", [](const Context&, const http::ClientRequest& request) {
        const bool pause = request.Body.find("Pause") != std::string::npos;
        return pause ? Reply("<errorCode>701</errorCode>", 500) : Reply("");
    });
    EXPECT_EQ(write(playing, false), "ok, d GetPositionInfo 0, d Pause 0, d Stop 0");
}

TEST_F(Sonos, APollDoesNotUndoAWriteThatOvertookIt) {
    plugIn("a", group("A", member("A", "a")) + group("B", member("B", "b")));
    plugIn("b", "", "STOPPED", 40);
    home.SetAccounts(twoRooms);
    ASSERT_EQ(home.Start(), "ok");
    poll(0s);

    bool written = false;
    home.Web.Handle("http://b:1400/", [&](const Context&, const http::ClientRequest& request) {
        // Writes 25 while the poll waits for its answer. The write comes back into this handler as
        // SetVolume, and `written` lets it happen only once.
        if (request.Body.find("GetVolume") != std::string::npos && !std::exchange(written, true)) {
            EXPECT_EQ(kit::WriteCharacteristic(room(1), volume, 25), "ok");
        }
        return Reply("<CurrentVolume>40</CurrentVolume>");  // the state when the poll asked
    });
    // The answer of 40 is older than the write, so 25 stays. The next poll asks after the write,
    // so its 40 counts.
    EXPECT_TRUE(poll().ends_with(" 35=25"));
    EXPECT_TRUE(poll().ends_with(" 35=40"));  // somebody has changed it back
}

TEST_F(Sonos, OneUnpluggedSpeakerLeavesTheOthersAlone) {
    const auto groups = group("A", member("A", "a")) + group("B", member("B", "b"));
    // Den's own address is the first to be asked for the topology, so it has to come from b here.
    home.Web.Answer("http://a:1400/", ErrTimeout);
    plugIn("b", groups);
    home.SetAccounts(twoRooms);
    ASSERT_EQ(home.Start(), "ok");

    const std::string healthy = "18=false 19=0 34=true 35=10";
    poll(0s);
    // One failed poll more makes the difference: after the second Den still shows its first
    // values, and after the third it's unreachable.
    EXPECT_EQ(poll(), "18=false 19=1 34=false 35=100 | " + healthy) << "not heard yet";
    EXPECT_EQ(poll(), "unreachable 18=false 19=1 34=false 35=100 | " + healthy);
    // Not the topology's failure.
    EXPECT_EQ(home.Health->List()[0].Err, "sonos Den: time limit exceeded");

    plugIn("b", groups, "PLAYING");
    // The player at a gives no answer until B's new state is shown, which fails if the rooms wait
    // for each other.
    home.Web.Handle("http://a:1400/", [&](auto&&...) -> Result<http::Response> {
        const auto shown = [&] { return kit::ReadCharacteristic(room(1), playing) == "true"; };
        EXPECT_TRUE(kit::Eventually(shown)) << "held up by a silent one";
        return ErrTimeout;
    });
    poll();

    plugIn("a", groups);
    plugIn("b", groups);
    EXPECT_EQ(poll(), healthy + " | " + healthy);
}

TEST_F(Sonos, AnotherHouseholdThatHasGotAnAddressIsNotFollowed) {
    // The player at a belongs to a household without any saved room, so its topology is passed
    // over. The one from b says that A has moved to c.
    plugIn("a", group("C", member("C", "a")));
    plugIn("b", group("A", member("A", "c")) + group("B", member("B", "b")));
    plugIn("c", "", "PLAYING", 30);
    for (const auto* const player : {"RINCON_C a", "A c"}) {
        const auto words = Words(player);
        home.Web.Answer(
            Format("http://{}:1400/xml/", words[1]),
            Reply(Format("<root><device><UDN>uuid:{}</UDN></device></root>", words[0])));
    }
    home.SetAccounts(twoRooms);
    ASSERT_EQ(home.Start(), "ok");
    // Den's values are those of c: it plays, at volume 30.
    EXPECT_EQ(poll(0s), "18=true 19=0 34=true 35=30 | 18=false 19=0 34=true 35=10");
}

TEST_F(Sonos, AnotherPlayerAtTheAddressGetsNoCommands) {
    plugIn("a", group("A", member("A", "a")));
    plugIn("b", "");
    // The address of B now belongs to another player.
    home.Web.Answer("http://b:1400/xml/",
                    Reply("<root><device><UDN>uuid:RINCON_C</UDN></device></root>"));
    home.SetAccounts(twoRooms);
    ASSERT_EQ(home.Start(), "ok");
    poll(0s);
    EXPECT_EQ(kit::WriteCharacteristic(room(1), volume, 25), "-70402");
    // Actions are sent with POST, so requests that are all GET show that the stranger was asked
    // for its description and got no command.
    for (const auto& request : home.Web.TakeRequests()) EXPECT_EQ(request.Method, "GET");
    poll();
    EXPECT_TRUE(poll().ends_with("| unreachable 18=false 19=1 34=false 35=100"));
    EXPECT_EQ(home.Log.Count("RINCON_C, not B"), 2) << "the write, and one line for the polls";
}

}  // namespace
}  // namespace tarnwel::sonos
