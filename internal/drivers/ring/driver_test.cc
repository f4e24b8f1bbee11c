/*
 * Tests the Ring driver through its command, card, pages and start, against a fake web, a fake hub
 * and a clock that the tests move. Most tests write an accounts file with `Save` or `SetAccounts`,
 * act, and read the file back with `Saved`. The fixture's token server numbers the refresh tokens
 * it grants, so a test can tell whether the newest one was saved. Work that runs on other threads
 * is awaited with `Eventually` or by joining the thread.
 */
#include "internal/drivers/ring/driver.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/thread.h"
#include "internal/driver/renewed_tokens.h"
#include "internal/drivers/ring/account.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/cloud/fixture_test.h"
#include "internal/drivers/ring/inventory.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using fake::Said;
using kit::Reply;

const auto modeURL = fake::AppAPI + "/api/v1/mode/location/L";
constexpr const char* restartHint =
    " Ring accessories; restart tarnwel-server -bridge to show them in Home\n";

// Access tokens expire at once here, so every request rotates the refresh token.
struct Ring : testing::Test {
    Ring() {
        // The default listing holds one chime. Tests that need other devices answer the same URL
        // again.
        home.Web.Answer(fake::ListingURL, Reply(R"({"chimes":[{"id":3,"description":"Hall"}]})"));
    }

    // `items` is the inside of the JSON array. `more` follows the array within the account, so it
    // has to begin with a comma, as in `,"fcm":{...}`. The token always starts as r0.
    void Save(const std::string& items, const std::string& more = "") {
        home.SetAccounts(R"({"ring":[{"email":"me@x","hardware_id":"hw","refresh_token":"r0",)"
                         R"("items":[)" +
                         items + "]" + more + "}]}");
    }
    // Reads the file anew on each call. `at` and `value` throw if there is no account or the file
    // can't be read.
    Account Saved() { return Accounts.Load(home.World).value().at(0); }
    // Before any grant this is r0, the token that `Save` writes.
    std::string LastToken() { return Format("r{}", tokens.Granted()); }
    // Makes one listing request and gives "ok" or the error's text.
    std::string Ask(Client& client) { return Said(RingDevices(root, client)); }

    // Declared first because `root` and `tokens` are built from its clock and web.
    kit::DriverHome home{Driver()};
    const Context root = Context::Root(home.Clock);
    fake::Tokens tokens{home.Web, 60};

    // `tokens` and `root` are destroyed before `home`, so whatever `Start` set going is stopped
    // here, while they still exist.
    void TearDown() override { home.Stop(); }
};

TEST_F(Ring, LoginByCommand) {
    const std::string asked =
        "Ring password: Ring sent a verification code. Enter the code sent to +1xx12 by sms.\n"
        "Code: That code was wrong.\nCode: ";
    // Three wrong codes use up the attempts, so the right one, 222222, is never read. Nothing may
    // be saved after that.
    EXPECT_EQ(home.Run({"login", "-email", "me@x"}, "pw\n1\n2\n3\n222222\n"),
              asked + "That code was wrong.\nCode: error: ring: wrong verification code");
    EXPECT_EQ(home.AccountsText(), "");

    // The empty line after the first wrong code only brings up the prompt again; it isn't sent and
    // doesn't count as an attempt. The blanks around the email and the code are trimmed.
    EXPECT_EQ(home.Run({"login", "-email", " me@x"}, "pw\n111111\n\n 222222\n"),
              asked + "Code: Logged in.\n  chime           Hall\nsaved 1" + restartHint);
    // The sign-in got r1 and the listing after it rotated that to r2, so the file must have been
    // written again after the inventory.
    EXPECT_EQ(Saved().Refresh, "r2");
    EXPECT_EQ(home.Run({"list"}), "me@x\n  chime           Hall\n");
}

TEST_F(Ring, CommandsThatCannotRun) {
    home.SetAccounts(R"({"ring":[{"email":"a"},{"email":"b"}]})");
    // Each case has the words of the command and the whole output. `login` without an email must
    // fail before it asks for the password. "B" finds the account "b" and fails only because no
    // token is saved, whereas "c" finds no account.
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{}, "error: ring login, ring devices or ring list"},
        {{"add"}, "error: unknown command ring add: login, devices, list"},
        {{"login"}, "error: -email is needed"},
        {{"login", "-token"}, "Ring refresh token: error: no refresh token given"},
        {{"devices"}, "error: more than one Ring account; say which with -email"},
        {{"devices", "-email", "c"},
         "error: no Ring account saved; run tarnwel-server ring login -email ..., or "
         "add Ring on the web page"},
        {{"devices", "-email", "B"},
         "error: ring: not logged in; run tarnwel-server ring login, or add Ring again on the web "
         "page"},
    };
    for (const auto& [words, want] : cases) EXPECT_EQ(home.Run(words), want);
}

TEST_F(Ring, LoginByCardKeepsOneHardwareID) {
    kit::CardFlow flow(home.Card("ring"));
    EXPECT_EQ(flow.Submit({{"email", " "}, {"password", "pw"}}),
              "error: enter the email and password you use in the Ring app");
    EXPECT_EQ(flow.Submit({{"email", "me@x"}, {"password", "no"}}),
              "error: Ring refused the email or password");
    // Drops the requests of the refused password, so the loop at the end checks only those from
    // the accepted password on.
    home.Web.TakeRequests();
    EXPECT_EQ(flow.Submit({{"email", "me@x"}, {"password", "pw"}}),
              "prompt: Ring sent you a verification code. Enter the code sent to +1xx12 by sms. | "
              "fields: [code]");
    EXPECT_EQ(flow.Submit({{"code", "1"}}), "error: that code isn't right; check it and try again");
    // An array isn't a valid accounts file. The flow has to notice that before it spends the code,
    // which is why no token may have been granted and the same code still works once the file is
    // mended.
    home.SetAccounts("[]");
    EXPECT_EQ(flow.Submit({{"code", "222222"}}), "error: accounts.json: not a JSON object");
    EXPECT_EQ(tokens.Granted(), 0);
    home.SetAccounts("{}");
    EXPECT_EQ(flow.Submit({{"code", "222222 "}}), "found: [Hall (chime)]");
    // Submitting the code again after a success repeats the inventory. This time it finds a
    // doorbell, which brings the note about missing events.
    home.Web.Answer(fake::ListingURL, Reply(R"({"doorbots":[{"id":7,"description":"Porch"}]})"));
    const auto said = flow.Submit({{"code", "222222"}});
    EXPECT_NE(said.find("note: Rings, motion and recordings are missing"), said.npos) << said;

    // Ring ties a verification code to the hardware ID, so all steps of the flow must send the one
    // that ends up in the file.
    for (const auto& request : home.Web.Requests()) {
        EXPECT_EQ(request.Headers.Get("hardware_id"), Saved().HardwareID);
    }
    EXPECT_EQ(Saved().Refresh, LastToken());
}

TEST_F(Ring, ASignInKeepsWhatWasSavedMeanwhile) {
    Save("");
    // The email differs from the saved one in case only, so the saved ID "hw" is expected.
    const auto client = SignInClient(home.World, HardwareIDFor(home.World, "ME@x").value());
    ASSERT_TRUE(client->Login(root, "ME@x", "pw", "222222"));
    // Stands for another writer that changes the file between the sign-in and its saving.
    Save(R"({"kind":"chime","id":"3","hidden":true})", R"(,"fcm":{"token":"f"})");

    ASSERT_TRUE(SaveLogin(home.World, "ME@x", *client));
    // The email's new spelling and the token r1 come from the sign-in; the hardware ID, the item
    // and the push credentials come from the file.
    const auto saved = Saved();
    EXPECT_EQ(Format("{} {} {} {} {}", saved.Email, saved.HardwareID, saved.Refresh,
                     saved.Items.size(), saved.FCM.value().Token),
              "ME@x hw r1 1 f");
}

TEST_F(Ring, AnExportedTokenKeepsPushCredentialsOnlyOfItsOwnInstallation) {
    // No -email is given below, so the address has to come from the profile.
    home.Web.Answer(fake::API + "/clients_api/profile", Reply(R"({"profile":{"email":"me@x"}})"));
    Save(R"({"kind":"chime","id":"3","hidden":true})", R"(,"fcm":{"token":"f"})");
    // The exported token is Base64 of a JSON object with the token and a hardware ID. That ID
    // equals the saved "hw", so the push credentials still fit.
    EXPECT_EQ(home.Run({"login", "-token"}, EncodeBase64(AsBytes(R"({"rt":"r0","hid":"hw"})"))),
              std::string("Ring refresh token: Logged in to Ring as me@x with the refresh token.\n"
                          "  chime           Hall\nsaved 1") +
                  restartHint);
    EXPECT_TRUE(Saved().FCM);

    // A bare token names no hardware ID. The account gets a new one, and the push credentials of
    // the old one must go.
    home.Run({"login", "-token"}, LastToken());
    EXPECT_FALSE(Saved().FCM);
    EXPECT_NE(Saved().HardwareID, "hw");
    EXPECT_EQ(Saved().Refresh, LastToken());
    // The choice to hide the chime survives both logins.
    EXPECT_EQ(home.Run({"list"}), "me@x\n  chime           Hall (not in Home)\n");
}

TEST_F(Ring, ClientsOfOneLoginPickUpEachOthersTokens) {
    Save("");
    const auto bridge = SharedClient(home.World, "me@x").value();
    EXPECT_EQ(Ask(*bridge), "ok");
    // Blanks and case in the email don't lead to a second client for the same login.
    EXPECT_EQ(SharedClient(home.World, " ME@x ").value(), bridge);

    // This client rotates the saved token on its own, so the shared one no longer holds the
    // latest. The next `SharedClient` call therefore gives a new client.
    const auto command = OwnClient(home.World, Saved());
    EXPECT_EQ(Ask(*command), "ok");
    const auto page = SharedClient(home.World, "me@x").value();
    EXPECT_NE(page, bridge);

    // The clients take turns, so each must pick up the token that the one before it saved. The
    // bridge comes twice in a row at the end to cover a client that follows itself.
    for (auto* client : {bridge.get(), page.get(), command.get(), bridge.get(), bridge.get()}) {
        EXPECT_EQ(Ask(*client), "ok");
        EXPECT_EQ(Saved().Refresh, LastToken());
    }
    EXPECT_EQ(home.Log.Text(), "");
}

TEST_F(Ring, ATokenIsSavedOnceTheFileIsReadableAgain) {
    Save("");
    const auto bridge = SharedClient(home.World, "me@x").value();
    // Repeated, because each round must start from the token that the last one saved.
    for (int time = 0; time < 3; time++) {
        const auto whole = home.AccountsText();
        // The added comma makes the file invalid JSON. The client must keep working with tokens
        // that it can't save yet, through two rotations.
        home.SetAccounts(whole + ",");
        EXPECT_EQ(Ask(*bridge), "ok");
        EXPECT_EQ(Ask(*bridge), "ok");
        // Puts back a file whose token has been used up in the meantime. Only the bridge's client
        // has a valid one, so it must be returned instead of a new client built from the file.
        home.SetAccounts(whole);
        EXPECT_EQ(SharedClient(home.World, "me@x").value(), bridge) << "it has the latest token";
        (void)home.World.Shared.Of<driver::RenewedTokens>()->Flush(home.World);
        // After the flush the file has the token of the second request, not the one it was
        // restored with.
        EXPECT_EQ(Saved().Refresh, LastToken());
    }
}

TEST_F(Ring, AnOldClientLeavesANewerSignInAlone) {
    Save("");
    const auto bridge = SharedClient(home.World, "me@x").value();
    // Signs in anew while the bridge still holds the token of the earlier login.
    home.Run({"login", "-email", "me@x"}, "pw\n222222\n");
    const auto newer = LastToken();
    // The old login still works and gets another token, but that one mustn't replace the newer
    // sign-in's in the file.
    EXPECT_EQ(Ask(*bridge), "ok");
    EXPECT_EQ(Saved().Refresh, newer);

    // It doesn't use up the token of another installation either.
    Client usesUpItsToken(fake::Borrow(home.Web), "hw", LastToken());
    // `LastToken` is what the bridge was just granted. Spending it here leaves the bridge with a
    // used token, so it has to look into the file for another.
    EXPECT_EQ(Ask(usesUpItsToken), "ok");
    home.SetAccounts(R"({"ring":[{"email":"me@x","hardware_id":"other","refresh_token":")" + newer +
                     R"("}]})");
    // The file's token is unused but belongs to the hardware ID "other". The bridge must report
    // that it isn't logged in rather than take it.
    EXPECT_EQ(Ask(*bridge), ErrNotLoggedIn.Text);

    home.SetAccounts("{}");
    EXPECT_EQ(Said(SharedClient(home.World, "me@x")), "ring: account no longer saved");
}

TEST_F(Ring, InventoryKeepsChoicesAndAModeThatDidNotAnswer) {
    // Camera 10 brings the user's choices. The inventory has to fill in the rest around them.
    Save(
        R"({"kind":"camera","id":"10","save_battery":true,"hidden":true},{"kind":"chime","id":"3"})");
    // Some fields have odd types, such as a number for `device_id` and an object for
    // `firmware_version`; they mustn't lose the camera. The line break after "Gate" is trimmed,
    // and the device with id 6 isn't taken up. The LED and siren states of the yard camera each
    // add an accessory.
    home.Web.Answer(fake::ListingURL, Reply(R"({
        "doorbots":[],"chimes":[],
        "stickup_cams":[{"id":9,"description":"Yard","location_id":"L","led_status":"off",
                         "siren_status":{},"device_id":9,"firmware_version":{}}],
        "authorized_doorbots":[{"id":10,"description":"Door","location_id":"L","battery_life":0}],
        "other":[{"id":5,"description":"Gate\r\n","kind":"intercom_handset_video"},
                 {"id":6,"kind":"intercom_handset_audio2"}]})"));
    home.Web.Answer(fake::API + "/devices/v1/locations",
                    Reply(R"({"user_locations":[{"location_id":"L","name":"Cabin"}]})"));
    // Sets the mode's answer, takes the inventory by command and gives the saved names in order.
    const auto namesAfter = [&](const http::Response& mode) {
        home.Web.Answer(modeURL, mode);
        home.Run({"devices"});
        return JoinTexts(Saved().Items, ", ", &Item::Name);
    };
    const char* all = "Door, Yard, Gate, Yard Light, Cabin Mode, Yard Siren";
    EXPECT_EQ(namesAfter(Reply(R"({"mode":"away"})")), all);
    // An error says nothing about whether the location has modes, so the saved mode stays. Only
    // the answer "disabled" removes it.
    EXPECT_EQ(namesAfter(Reply("", 500)), all);
    EXPECT_EQ(namesAfter(Reply(R"({"mode":"disabled"})")),
              "Door, Yard, Gate, Yard Light, Yard Siren");
    // A `battery_life` of 0 still means that there is a battery. Both choices survive, while the
    // name, the location and the doorbell flag are new.
    EXPECT_EQ(json::Encode(Saved().Items[0]),
              R"({"kind":"camera","id":"10","name":"Door","location":"L","doorbell":true,)"
              R"("save_battery":true,"battery":true,"hidden":true})");
    // The yard camera has no `battery_life`, so it is recorded as wired rather than unknown.
    EXPECT_EQ(Saved().Items[1].Battery, false);
}

TEST_F(Ring, AnIncompleteAnswerRemovesNoSavedDevice) {
    // The complete answer; each case below spoils one part of one of the three answers.
    const std::string all = R"({
        "doorbots":[{"id":1,"description":"Door","location_id":"L"}],"authorized_doorbots":[],
        "stickup_cams":[{"id":2,"description":"Yard","location_id":"L","led_status":"off"}],
        "chimes":[{"id":3,"description":"Bell"}],"base_stations":[],"beams_bridges":[],
        "other":[{"id":4,"description":"Gate","kind":"intercom_handset_audio"}]})";
    const auto places = fake::API + "/devices/v1/locations";
    const std::string named = R"({"user_locations":[{"location_id":"L","name":"Cabin"}]})";
    // The cases cover a renamed or null list, an entry without its id, a blank name and missing
    // fields. None of these proves that a device is gone, so the saved ones must stay.
    const struct {
        std::string url;
        std::string part;  // this part of the whole answer is replaced by
        std::string odd;
    } cases[] = {
        {fake::ListingURL, R"("doorbots":[{)", R"("doorbells":[{)"},
        {fake::ListingURL, R"("chimes":[{"id":3,"description":"Bell"}])", R"("chimes":null)"},
        {fake::ListingURL, R"("other":[{"id":4,)", R"("other":[{)"},
        {fake::ListingURL, R"("id":2,)", ""},
        {fake::ListingURL, R"("description":"Yard",)", R"("description":"\u3000",)"},
        {fake::ListingURL, R"(,"led_status":"off")", ""},
        {modeURL, R"("mode")", R"("moods")"},
        {places, R"("name")", R"("names")"},
    };
    Save("");
    for (const auto& c : cases) {
        const auto names = [&](bool isOdd) {
            for (auto [url, answer] : {std::pair{std::string(fake::ListingURL), all},
                                       {modeURL, std::string(R"({"mode":"home"})")},
                                       {places, named}}) {
                // `replace` throws if the part isn't found, so a case that no longer matches the
                // answer can't pass unnoticed.
                if (isOdd && url == c.url)
                    answer.replace(answer.find(c.part), c.part.size(), c.odd);
                home.Web.Answer(url, Reply(answer));
            }
            home.Run({"devices"});
            return JoinTexts(Saved().Items, ", ", &Item::Name);
        };
        // The whole answer comes first in each round, so every case starts from the same six saved
        // items.
        EXPECT_EQ(names(false), "Door, Yard, Bell, Gate, Yard Light, Cabin Mode");
        EXPECT_EQ(names(true), "Door, Yard, Bell, Gate, Yard Light, Cabin Mode") << c.part;
    }
}

TEST_F(Ring, InventoryAsksTheHubs) {
    home.Web.Answer(fake::ListingURL, Reply(R"({"base_stations":[{"location_id":"L"}]})"));
    fake::Hub hub(home.Web, home.Clock);
    Client client(fake::Borrow(home.Web), "hw", "r0", hub.Dial());
    const auto discover = [&](const std::function<void()>& play) {
        std::string found;
        // `Discover` blocks until the hub has answered, so it runs on its own thread while the
        // test plays the hub.
        Thread asking("discover", [&] {
            const auto got = Discover(root, client);
            found = !got ? got.error().Text() : JoinTexts(got->Items, ", ", [](const Item& item) {
                return Format("{} {}{}", item.Kind, item.Label(),
                              item.Motion ? " with motion" : "");
            });
        });
        hub.Accept();
        hub.Next();
        play();
        // `found` is written by the other thread and may be read only after this.
        asking.Join();
        return found;
    };

    // A hub that hangs up and one that stays silent for 30 seconds are both errors, not an empty
    // inventory.
    EXPECT_EQ(discover([&] { hub.HangUp(); }), "ring location L: end of input");
    EXPECT_EQ(discover([&] { home.Clock.Advance(30s); }),
              "ring location L: no devices from its hub");
    const auto tellDevices = [&] {
        int zid = 0;
        // A sensor is a motion sensor if its name says so, in any case, and a contact otherwise.
        // The lock without a name is labelled with its device type. The disabled switch and the
        // `hub.redsky` device are left out. Beam B reports a motion status, but its sensor is
        // turned off, so it counts as one without motion.
        for (const char* fields : {
                 R"("deviceType":"sensor","name":"Hall MOTION")",
                 R"("deviceType":"sensor","name":"Window")",
                 R"("deviceType":"lock.zwave")",
                 R"("deviceType":"switch","status":"disabled")",
                 R"("deviceType":"hub.redsky")",
                 R"("deviceType":"switch.beams","name":"A","motionStatus":"clear")",
                 (R"("deviceType":"switch.beams","name":"B","motionStatus":"clear",)"
                  R"("motionSensorEnabled":false)"),
             }) {
            hub.Tell(fake::Hub::Update(std::to_string(++zid), fields));
        }
        hub.Tell(R"({"msg":{"msg":"DeviceInfoDocGetList","src":"hub","body":[)"
                 R"({"general":{"v2":{"zid":"0"}}}]}})");
        // Two seconds are enough to end the discovery once devices have come, against the 30 for a
        // hub that tells nothing.
        home.Clock.Advance(2s);
    };
    EXPECT_EQ(discover(tellDevices),
              "motion Hall MOTION, contact Window, lock lock.zwave, beam A with motion, beam B");
}

TEST_F(Ring, ASilentHubKeepsItsDevices) {
    // Three saved devices that this answer doesn't mention, each for a different reason: the
    // window belongs to a hub, the chime to the listing, and the lock to a location that is no
    // longer listed.
    Save(R"({"kind":"contact","id":"1","name":"Window","location":"L"},)"
         R"({"kind":"chime","id":"2","name":"Sold","location":"L"},)"
         R"({"kind":"lock","id":"3","name":"Gone","location":"M"})");
    home.Web.Answer(fake::ListingURL, Reply(R"({"base_stations":[],"chimes":[],)"
                                            R"("beams_bridges":[{"location_id":"L"}]})"));
    fake::Hub hub(home.Web, home.Clock);
    // The ticket names two hubs for the location, and only "hub" will answer.
    home.Web.Answer(fake::AppAPI + "/api/v1/clap/tickets",
                    Reply(R"({"host":"hubs.example","ticket":"t","assets":[)"
                          R"({"uuid":"hub","kind":"beams_bridge_v1"},)"
                          R"({"uuid":"dead","kind":"base_station_v1"}]})"));
    Client client(fake::Borrow(home.Web), "hw", "r0", hub.Dial());
    const Thread asking("devices",
                        [&] { EXPECT_TRUE(SaveInventory(root, home.World, "me@x", client)); });
    // Accepts the connection and takes two messages from the client before the one hub replies.
    hub.Accept();
    hub.Next();
    hub.Next();
    hub.Tell(R"({"msg":{"msg":"DeviceInfoDocGetList","src":"hub","body":[{"general":{"v2":)"
             R"({"zid":"9","deviceType":"switch.beams","name":"Path"}}}]}})");
    // Lets the wait for the silent hub run out.
    home.Clock.Advance(10s);
    // "Window" stays because the silent hub may still have it. "Sold" goes since the listing's
    // chimes are empty, and "Gone" since no hub is listed for location M. The saving happens on
    // the other thread, hence the wait.
    EXPECT_TRUE(kit::Eventually(
        [&] { return JoinTexts(Saved().Items, ", ", &Item::Name) == "Path, Window"; }));
}

TEST_F(Ring, EachDeviceBelongsToTheFirstAccountThatHasIt) {
    // Account a has no items, b hides the lock 1 and shows the switch 2, c has both of them and a
    // lock of its own, and d only hides the switch.
    home.SetAccounts(R"({"ring":[
        {"email":"a"},
        {"email":"b","items":[{"kind":"lock","id":"1","name":"Hidden","hidden":true},
                              {"kind":"switch","id":"2","name":"First"},
                              {"kind":"toaster","id":"3","name":"Odd"}]},
        {"email":"c","items":[{"kind":"lock","id":"1","name":"Hidden"},
                              {"kind":"switch","id":"2","name":"Second"},
                              {"kind":"lock","id":"4","name":" "}]},
        {"email":"d","items":[{"kind":"switch","id":"2","name":"Third","hidden":true}]}]})");
    ASSERT_EQ(home.Start(), "ok");

    // The lock 1 is missing although c would show it, as b hid it first. The switch stays under b
    // although d hides it. The unknown kind is logged and doesn't stop b's other devices.
    EXPECT_EQ(JoinTexts(home.Running.Accessories, "; ",
                        [](const auto& accessory) {
                            const auto text = kit::AccessoryText(*accessory);
                            return text.substr(0, text.find('\n'));
                        }),
              "2: First, Ring, switch, 2, 1.0.0; 3: lock, Ring, lock, 4, 1.0.0");
    for (const char* line : {"ring a: no devices saved; run tarnwel-server ring devices",
                             "ring Odd: unknown kind \"toaster\"",
                             "ring c: Second is also saved under b; keeping that one",
                             "ring d: every device is hidden from Home"}) {
        EXPECT_TRUE(home.Log.Has(line)) << line;
    }
    // Accounts a and d end before they get a health entry, so only b and c are listed.
    EXPECT_TRUE(kit::Eventually([&] {
        return JoinTexts(home.Health->List(), ", ", [](const health::Status& status) {
                   return Format("{} {}", status.Name, Text(status.State));
               }) == "Ring b failing, Ring c failing";  // neither is signed in
    }));
}

// Home drops its settings for an accessory whose services change.
TEST_F(Ring, LearnsBatteriesInTheBackgroundAndKeepsEachCamerasServices) {
    // Cameras 1 and 3 have no battery finding yet. Camera 2 is recorded as wired, although the
    // listing gives it a battery level.
    Save(R"({"kind":"camera","id":"1"},{"kind":"camera","id":"2","battery":false},)"
         R"({"kind":"camera","id":"3"})");
    home.Web.Answer(fake::ListingURL, Reply(R"({"doorbots":[{"id":1,"battery_life":5},)"
                                            R"({"id":2,"battery_life":5},{"id":3}]})"));
    // Starts the driver and gives each camera's configuration number, which HomeKit raises when an
    // accessory's services change.
    const auto listNumbers = [&] {
        EXPECT_EQ(home.Start(), "ok");
        return JoinTexts(home.Running.Cameras, " ", [](const driver::CamServer& camera) {
            return std::to_string(camera.Bridge->Server->ConfigNumber());
        });
    };
    EXPECT_EQ(listNumbers(), "1 1 1");
    // The findings are saved by a background thread. Camera 3 is the last in the list.
    ASSERT_TRUE(kit::Eventually([&] { return Saved().Items[2].Battery.has_value(); }));
    // Camera 2 stays wired: a finding that is already saved isn't replaced.
    EXPECT_EQ(JoinTexts(Saved().Items, " ",
                        [](const Item& item) { return *item.Battery ? "battery" : "wired"; }),
              "battery wired wired");
    // The second start reads the new findings, and the numbers must still be the same.
    EXPECT_EQ(listNumbers(), "1 1 1");
}

TEST_F(Ring, DevicePages) {
    Save(R"({"kind":"camera","id":"1","doorbell":true},{"kind":"camera","id":"2","battery":false},)"
         R"({"kind":"valve","id":"3","hidden":true})");
    const std::string noEvents = "off: set TARNWEL_RING_PUSH_KEY to turn them on";
    const auto pages = home.Row.Pages(home.World);
    // Puts a page into one line: its title, the facts, the keys of the form's fields and the
    // values that differ from the defaults.
    const auto shown = [&](const std::string& key) {
        const auto page = pages.Page(key).value();
        return Format(
            "{} [{}] [{}] {}", page.What, JoinTexts(page.Facts, "; ", &cards::Fact::Value),
            JoinTexts(page.Form->Fields, " ", &cards::Field::Key), json::Encode(page.Values));
    };
    EXPECT_EQ(JoinTexts(pages.List(), ", ", &cards::DeviceRef::Model),
              "Ring Doorbell, Ring Camera, valve");
    // A wired camera isn't offered the battery choice. Its values are empty because being shown is
    // the default.
    EXPECT_EQ(shown("ring:camera:2"), "Camera [me@x; no, it's wired; " + noEvents + "] [show] {}");
    EXPECT_EQ(shown("ring:valve:3"), R"(valve [me@x; no] [show] {"show":false})");

    const auto save = [&](const std::string& key, const char* values) {
        return Said(pages.Save(key, json::Parse(values).value()));
    };
    EXPECT_EQ(save("ring:camera:1", R"({"show":false,"save_battery":true})"), "ok");
    // The battery of camera 1 is unknown, which is enough to offer `save_battery`.
    EXPECT_EQ(shown("ring:camera:1"), "Doorbell [me@x; not known yet; " + noEvents +
                                          R"(; no] [show save_battery] )" +
                                          R"({"show":false,"save_battery":true})");
    // Camera 1 was hidden by the save above, so it drops out of the cameras.
    EXPECT_EQ(JoinTexts(home.Row.Cameras(home.Accounts()), " ", &driver::SavedCamera::Key),
              "ring:camera:2");
    // A missing "show" means the default, so the valve appears in Home again. `save_battery` isn't
    // a field of its form and is ignored.
    EXPECT_EQ(save("ring:valve:3", R"({"save_battery":true})"), "ok");
    EXPECT_FALSE(Saved().Items[2].Hidden || Saved().Items[2].SaveBattery);
    EXPECT_EQ(save("ring:valve:4", "{}"), "no Ring device ring:valve:4 in accounts.json");
    EXPECT_FALSE(pages.Page("ring:valve:3")->Camera);
}

TEST_F(Ring, ACamerasPageWritesOnlyWhatWasChangedOnIt) {
    const auto settings = fake::API + "/devices/v1/devices/1/settings";
    Save(R"({"kind":"camera","id":"1"})");
    home.Web.Answer(fake::ListingURL,
                    Reply(R"({"doorbots":[{"id":1,"led_status":null,"siren_status":{}}]})"));
    // The settings always read as true, whatever is written, so the change to motion detection
    // appears not to have been taken.
    home.Web.Answer(settings, Reply(R"({"motion_settings":{"motion_detection_enabled":true}})"));

    const auto page = home.Row.Pages(home.World).Page("ring:camera:1");
    const auto answer = page->Camera->Write(root, {{"motion", "0"}, {"siren", "1"}});
    // Only the two submitted settings are written, each by its own request; the third isn't
    // touched.
    EXPECT_EQ(fake::TakeWrites(home.Web),
              "PATCH " + settings + R"( {"motion_settings":{"motion_detection_enabled":false}})" +
                  "\nPUT " + fake::API + "/clients_api/doorbots/1/siren_on");
    // The answer has the values read back from Ring, not the ones asked for: motion is still 1 and
    // the siren 0.
    EXPECT_EQ(JoinTexts(answer.Settings, " ", &cards::CameraSetting::Value), "1 0 0");
    // The siren's URL has no answer in the fake web, which gives the 404. The motion write is
    // accepted, but reading it back shows the old value. One failure doesn't keep the other
    // setting from being tried.
    EXPECT_EQ(JoinTexts(answer.Problems, "; "),
              "Siren sounding: ring: HTTP 404 ; Motion detection: the camera kept its old value");
}

}  // namespace
}  // namespace tarnwel::ring
