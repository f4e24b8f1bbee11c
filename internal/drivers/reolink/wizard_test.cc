/*
 * Runs the Reolink setup wizard form by form against fake camera operations, and checks the text
 * of the cards and the account that gets saved. Tests script the cameras through the fixture's
 * fields: `cameras`, `ran`, `sent`, `hooked` and `mailed` are what the fakes answer, while
 * `given`, `tried` and `told` record what the wizard passed to them. `begin` must come before
 * `post`, as it creates the visit that later forms go to. A new visit keeps the same home, so
 * accounts saved earlier in a test are still there.
 */
#include "internal/drivers/reolink/wizard.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "internal/drivers/reolink/alerts.h"
#include "internal/drivers/reolink/bluetooth/send.h"
#include "internal/drivers/reolink/driver.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::reolink {
namespace {

using setup::State;
using testing::AllOf;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

// Answers the step that waits for the camera to be connected. An empty form there gets "plug the
// camera in" instead.
const cards::Submitted ready{{"ready", "yes"}};

// A camera in state Password reports "secret12", the password that `begin` types, so it looks like
// one that already accepts it. In other states it reports none. The address must be valid, because
// the parse result is used unchecked.
setup::Found at(const char* address, const char* serial, State state) {
    return {{.Addr = *net::Address::Parse(address), .Model = "E1", .Serial = serial},
            state,
            state == State::Password ? "secret12" : ""};
}

class ReolinkWizard : public testing::Test {
protected:
    // The fakes read the fields when they are called, so a test can change the answers between two
    // posts without starting a new visit.
    WizardOperations operations() {
        return {
            .Look =
                [this](const Context&) {
                    // Makes each scan include an address that times out, which the wizard has to
                    // get past.
                    std::vector addresses{*net::Address::Parse("10.0.0.1")};  // no camera
                    for (const auto& camera : cameras) addresses.push_back(camera.Addr);
                    return addresses;
                },
            .Probe = [this](const Context&, const auto& target,
                            const auto& passwords) -> Result<setup::Found> {
                const auto found = std::ranges::find(cameras, target.Addr, &setup::Found::Addr);
                // Returns before recording, so `tried` lists just the addresses that have a
                // camera.
                if (found == cameras.end()) return ErrTimeout;
                const MutexLock lock(mutex);
                // Each probe replaces the entry, so a test sees the passwords of the latest search
                // and can compare two searches in turn.
                tried[target.Addr.Text()] = ListText(passwords);
                return *found;
            },
            .FindUDP = [this](const auto&...) -> Result<setup::Found> {
                // Ignores the UID asked for and returns the first camera, so a test that searches
                // by UID puts its camera at index 0.
                if (cameras.empty()) return ErrTimeout;
                return cameras[0];
            },
            .Run =
                [this](const Context&, const auto& target, State, const auto& password,
                       const auto& wifi) {
                    given += Format("{}{} {} {}/{};", target.Addr.Text(),
                                    target.UID.empty() ? "" : " " + target.UID, password, wifi.SSID,
                                    wifi.Password);
                    return ran;
                },
            .Bluetooth =
                [this](const Context&, const auto& uid, const auto& wifi) {
                    // Has no address and no camera password, which tells a Bluetooth entry from
                    // one made by Run.
                    given += Format("{} {}/{};", uid, wifi.SSID, wifi.Password);
                    return sent;
                },
            .ArmHook =
                [this](const Context&, const Account& camera) {
                    // Recorded even when `hooked` is an error, so tests can see which hook a
                    // refusing camera was offered.
                    told = camera;
                    return hooked;
                },
            .ArmMail =
                [this](const Context&, const Account& camera) {
                    EXPECT_THAT(camera.Mail, MatchesRegex("cam-[0-9a-f]{16}"));
                    // Checked during the call, because afterwards a save that came too late would
                    // look the same as one in time.
                    EXPECT_EQ(saved().Mail, camera.Mail) << "the test mail would be refused";
                    return mailed;
                },
        };
    }

    // Posts the first form of a new visit. The fields in `typed` override the usual ones.
    std::string begin(http::Form typed = {}) {
        // Added after the test's own fields, which keep precedence: a typed "A&B" is used as the
        // network name instead of "Haus".
        typed.Add("ssid", "Haus");
        typed.Add("password", "geheim 12");
        typed.Add("camera", "secret12");
        // Replaces the previous visit and its state, but not the accounts in `home`.
        flow.emplace(Wizard(home.World, operations()));
        return post(cards::Submitted(typed));
    }
    std::string post(const cards::Submitted& form) { return flow->Submit(form); }
    // Tests that use this expect exactly one account, so it also catches a camera saved twice.
    // With an empty list it returns a blank account after noting the failure, and the test can go
    // on.
    Account saved() {
        const auto list = Accounts.Load(home.World).value();
        EXPECT_EQ(list.size(), 1U);
        return list.empty() ? Account() : list[0];
    }

    kit::DriverHome home{Driver()};
    std::optional<kit::CardFlow> flow;

    std::vector<setup::Found> cameras;
    // As it stands, this is a camera without Wi-Fi that stays on its cable. Tests that need the
    // unplugging step replace it with other flags.
    Result<setup::Camera> ran = setup::Camera{{.Model = "E1"}, false, false, false, "https"};
    // Starts as success, like `hooked` below, so a test sets it just to make that step fail.
    Result<void> sent;
    Result<void> hooked;
    // True means the test mail arrived, and false that the camera took the settings but no mail
    // has come yet. An error means arming failed.
    Result<bool> mailed = true;

    Mutex mutex;
    std::map<std::string, std::string> tried GUARDED_BY(mutex);  // passwords, by address

    std::string given;  // passwords and Wi-Fi given to cameras
    Account told;
};

// Each case is a fresh visit. A network name with "&" gets no QR code, so the advice is a cable,
// or Bluetooth once a UID is typed. "secret1" is one character short of the minimum of 8.
// "secret&12" is refused just when there is a UID. The name with a leading space passes because
// the space isn't counted: 64 letters fit and 65 don't.
TEST_F(ReolinkWizard, FirstForm) {
    const std::string uid = "95270000ABCDEFGH";
    const struct {
        http::Form typed;
        const char* want;
    } cases[] = {
        {{}, "fields: [ready last4 bt] | qr: <QR><S>Haus</S><P>geheim 12</P></QR>"},
        {{{"ssid", "A&B"}},
         "so use a cable. Then press Continue and the helper looks for the "
         "camera. | fields: [ready bt]"},
        {{{"ssid", "A&B"}, {"uid", uid}}, "over Bluetooth below."},
        {{{"password", "a<b>c&d 12"}, {"uid", uid}}, "over Bluetooth below."},
        {{{"uid", " uid "}}, "prompt: Now connect"},
        {{{"uid", "9527-0000"}}, "error: That doesn't look like the camera's UID"},
        {{{"camera", "secret1"}}, "error: the camera's password needs 8 to 31"},
        {{{"camera", "secret&12"}}, "prompt: Now connect"},
        {{{"camera", "secret&12"}, {"uid", uid}}, "error: the camera's password can't have < >"},
        {{{"name", " " + std::string(64, 'n')}}, "prompt: Now connect"},
        {{{"name", std::string(65, 'n')}}, "error: choose a name of at most 64 characters"},
    };
    for (const auto& c : cases) EXPECT_THAT(begin(c.typed), HasSubstr(c.want));
    // None of these forms may save anything, as no camera has been found yet.
    EXPECT_EQ(home.AccountsText(), "");
}

TEST_F(ReolinkWizard, BatteryCameraGetsTheWiFiAndIsFoundByItsUID) {
    // The UID is typed with a prefix, spaces and small letters, and must reach the camera as
    // 95270000ABCDEFGH. The spaces around the name must go as well.
    begin({{"uid", "uid: 9527 0000 abcd efgh"}, {"name", " Gate "}});
    EXPECT_THAT(post({}), StartsWith("error: plug the camera in"));
    EXPECT_THAT(post({{"last4", "12"}}), StartsWith("error: Type just the 4 digits"));
    EXPECT_THAT(post({{"last4", " 1234"}}),
                AllOf(StartsWith("prompt: Here's a new code"), ContainsRegex("qr: .*1234")));

    // Not hearing the camera is an error the user must solve first. A missing reply may still mean
    // the camera got the Wi-Fi, so that case moves on to the search by UID.
    sent = bluetooth::ErrNoCamera;
    EXPECT_THAT(post({{"bt", "yes"}}), StartsWith("error: The helper can't hear the camera"));
    sent = bluetooth::ErrNoReply;
    // The failed attempt above was recorded too, and would spoil the comparison below.
    given.clear();
    EXPECT_THAT(post({{"bt", "yes"}}),
                EndsWith("by its UID. If it can't find it, the Wi-Fi name or password may be "
                         "wrong. | fields: [ready]"));
    EXPECT_EQ(std::exchange(given, ""), "95270000ABCDEFGH Haus/geheim 12;");

    // A form with both answers searches and doesn't send the Wi-Fi over Bluetooth again, which the
    // empty `given` below confirms.
    EXPECT_THAT(post({{"ready", "yes"}, {"bt", "yes"}}), HasSubstr("can't find a camera with"));
    const std::pair<State, const char*> unusable[] = {
        {State::Locked, "The helper found the camera, but it already has another password"},
        {State::Account, "or it only signs in through a Reolink account"},
        {State::NoLogin, "The helper found the camera, but it can't be signed in to"},
    };
    for (const auto& [state, want] : unusable) {
        cameras = {at("10.0.0.7", "", state)};
        EXPECT_THAT(post(ready), HasSubstr(want));
    }
    // Finding a camera that can't be used must neither change it nor save it.
    EXPECT_EQ(given + home.AccountsText(), "");

    cameras[0].State = State::New;
    // Already on the Wi-Fi, so the visit ends here without asking to unplug a cable.
    ran->OnWiFi = true;
    EXPECT_THAT(post(ready), AllOf(StartsWith("found: [Gate: password set and on your Wi-Fi.]"),
                                   EndsWith("Allow Recording. | pair: [Gate]")));
    EXPECT_EQ(given, "10.0.0.7 95270000ABCDEFGH secret12 Haus/geheim 12;");
    EXPECT_THAT(told.Hook, MatchesRegex("[0-9a-f]{32}"));
    // Compares the whole text, so it also shows what is left out: the empty serial number, and a
    // mailbox, since the webhook worked.
    EXPECT_EQ(json::Encode(saved()),
              R"({"uid":"95270000ABCDEFGH","address":"10.0.0.7","name":"Gate","model":"E1",)"
              R"("password":"secret12","hook":")" +
                  told.Hook + "\"}");
    EXPECT_THAT(home.Card("reolink").Done(), StartsWith("1 Reolink camera set up. Only for"));
}

TEST_F(ReolinkWizard, ChosenCameraLeavesItsCable) {
    begin();
    // Without a usable camera the wizard searches again, and mentions the locked one it saw.
    cameras = {at("10.0.0.5", "", State::Locked)};
    EXPECT_THAT(post(ready), HasSubstr("look again. It found a Reolink camera that already has"));

    cameras.push_back(at("10.0.0.6", "SN6", State::Password));
    cameras.push_back(at("10.0.0.7", "SN7", State::New));
    EXPECT_THAT(post(ready),
                AllOf(StartsWith("prompt: Which camera"), EndsWith("fields: [cam=10.0.0.7]")));
    // The first is a real camera but locked, the second merely starts with a valid choice, and the
    // third is no address. None may reach a camera.
    for (const char* other : {"10.0.0.5", "10.0.0.70", "camera"}) {
        EXPECT_EQ(post({{"cam", other}}), "error: choose one of the cameras");
    }
    EXPECT_EQ(given, "");

    // A failed run leaves the visit at the same step, so the same choice can be posted again
    // below.
    ran = Error("reolink: no");
    EXPECT_EQ(post({{"cam", "10.0.0.7"}}), "error: reolink: no. Press Continue to try again");
    EXPECT_EQ(given, "10.0.0.7 secret12 Haus/geheim 12;");
    ran = setup::Camera{{}, true, false, true};
    EXPECT_THAT(post({{"cam", "10.0.0.7"}}), EndsWith("fields: [unplugged]"));

    // Neither its cable's address nor another camera with the same password will do.
    cameras[2].State = State::Password;
    EXPECT_THAT(post({}), StartsWith("error: unplug the camera's network cable"));
    EXPECT_THAT(post({{"unplugged", "yes"}}), HasSubstr("can't see the camera on your Wi-Fi yet"));
    EXPECT_EQ(home.AccountsText(), "");

    // The serial number ties this address to the chosen camera. The account must get the Wi-Fi
    // address, not the cable's 10.0.0.7.
    cameras.push_back(at("10.0.0.8", "SN7", State::Password));
    EXPECT_THAT(post({{"unplugged", "yes"}}), StartsWith("found: [E1: password set and on your"));
    EXPECT_EQ(saved().Access.Address + " " + saved().Serial, "10.0.0.8 SN7");
}

// Real cameras refuse everything after more than three wrong passwords.
TEST_F(ReolinkWizard, SavedCamerasGetTheirOwnPasswordFirst) {
    // SN5 has another password than the one typed in `begin`, while SN6 has the same one. That
    // shows both the order and the removal of duplicates.
    home.SetAccounts(R"({"reolink":[{"serial":"SN5","address":"10.0.0.5","password":"hallpass1"},)"
                     R"({"serial":"SN6","address":"10.0.0.6","password":"secret12"}]})");
    cameras = {at("10.0.0.5", "SN5", State::Password), at("10.0.0.6", "SN6", State::Password),
               at("10.0.0.7", "SN7", State::New)};
    cameras[0].Password = "hallpass1";
    begin();
    ran = setup::Camera{{.Serial = "SN7"}, true, false, true};
    EXPECT_THAT(post(ready), EndsWith("fields: [cam=10.0.0.7]"));
    EXPECT_THAT(post({{"cam", "10.0.0.7"}}), EndsWith("fields: [unplugged]"));
    EXPECT_EQ(given, "10.0.0.7 secret12 Haus/geheim 12;");
    {
        // The lock must be released before the next post, whose probes take the same mutex and
        // would otherwise wait forever.
        const MutexLock lock(mutex);
        // Two spaces in a row mean an empty password between them, the one of a new camera. So
        // this camera gets three tries: saved, empty, typed. For SN6 the typed password equals the
        // saved one and isn't repeated, and SN7 has no saved one.
        EXPECT_EQ(tried["10.0.0.5"], "[hallpass1  secret12]");
        EXPECT_EQ(tried["10.0.0.6"], "[secret12 ]");
        EXPECT_EQ(tried["10.0.0.7"], "[ secret12]");
    }
    EXPECT_THAT(post({{"unplugged", "yes"}}), HasSubstr("can't see the camera on your Wi-Fi yet"));
    const MutexLock lock(mutex);
    // By now the chosen camera has its password, so the empty one is no longer tried.
    EXPECT_EQ(tried["10.0.0.5"], "[hallpass1 secret12]");
    EXPECT_EQ(tried["10.0.0.6"], "[secret12]");
}

TEST_F(ReolinkWizard, ASavedCameraIsSetUpAgainWhileANewOneWaits) {
    ASSERT_TRUE(Put(home.World, {.Serial = "SN7", .Access = {"10.0.0.7", "secret12"}}));
    cameras = {at("10.0.0.6", "SN6", State::New), at("10.0.0.7", "SN7", State::Password)};
    begin({{"name", "Porch"}});
    // The new camera is preselected, but the saved one can still be chosen, as the next post does.
    EXPECT_THAT(post(ready), EndsWith("fields: [cam=10.0.0.6]"));
    EXPECT_THAT(post({{"cam", "10.0.0.7"}}), StartsWith("found: [Porch: password set"));
    EXPECT_EQ(given, "10.0.0.7 secret12 Haus/geheim 12;");
    // `saved` also expects a single account, so the old entry must have been updated and not
    // joined by a second.
    EXPECT_EQ(saved().Serial, "SN7");
}

// Its hardware address on the Wi-Fi is another than on the cable.
TEST_F(ReolinkWizard, ACameraWithoutASerialNumberIsFoundAgainOnTheWiFi) {
    const auto other = at("10.0.0.6", "ec:71:db:00:00:06", State::Password);
    cameras = {other, at("10.0.0.7", "ec:71:db:00:00:07", State::New)};
    begin();
    post(ready);
    ran = setup::Camera{{.Serial = "ec:71:db:00:00:07"}, true, false, true};
    EXPECT_THAT(post({{"cam", "10.0.0.7"}}), EndsWith("fields: [unplugged]"));
    // The other camera was there before the cable was pulled, so it must not be mistaken for the
    // chosen one, although it accepts the same password.
    cameras = {other};
    EXPECT_THAT(post({{"unplugged", "yes"}}), HasSubstr("can't see the camera on your Wi-Fi yet"));
    cameras.push_back(at("10.0.0.8", "ec:71:db:00:00:08", State::Password));
    EXPECT_THAT(post({{"unplugged", "yes"}}), StartsWith("found: [E1: password set and on your"));
    // The serial number saved is the one seen on the Wi-Fi, ending in 08, not the cable's 07.
    EXPECT_EQ(saved().Access.Address + " " + saved().Serial, "10.0.0.8 ec:71:db:00:00:08");
}

TEST_F(ReolinkWizard, WiredCameraNeedsASerialNumber) {
    cameras = {at("10.0.0.7", "", State::New)};
    begin();
    EXPECT_THAT(post(ready), StartsWith("error: The camera didn't say its serial number"));
    EXPECT_EQ(home.AccountsText(), "");
    // Now the camera tells its serial number after signing in, and the same visit goes through on
    // a second try.
    ran->Serial = "SN7";
    EXPECT_THAT(post(ready), HasSubstr("this model has no Wi-Fi, so leave the cable in."));
    begin();
    // Changes to `ran` outlast `begin`, so the last case below runs with both the empty scheme and
    // the unproven flag.
    ran->Scheme.clear();
    EXPECT_THAT(post(ready), HasSubstr("takes no Wi-Fi from the helper, so leave its cable in if"));
    begin();
    ran->Unproven = true;
    EXPECT_THAT(post(ready),
                ContainsRegex("set. If it isn't on your Wi-Fi yet, .*with its reset button first"));
}

TEST_F(ReolinkWizard, SettingUpAgainKeepsWhatStillWorks) {
    const std::string hook = "00112233445566778899aabbccddeeff";
    const std::string mail = "cam-0011223344556677";
    const Account before{.Serial = "SN7",
                         .Access = {"10.0.0.2"},
                         .Hook = hook,
                         .Mail = mail,
                         .Views = {{3, "Drive"}}};
    // `kept` is the saved hook followed by the saved mailbox. A timeout on the webhook keeps both
    // and never gets to mail, so `mailed` has no effect there. A refused webhook drops the hook,
    // and a refused mailbox drops that too, which leaves "".
    const struct {
        Result<void> hooked;
        Result<bool> mailed;
        const char* want;
        std::string kept;
    } cases[] = {
        {{}, ErrTimeout, "Home can record it when it sees motion", hook + mail},
        {ErrTimeout, true, "fell asleep", hook + mail},
        {protocol::ErrNoWebhook, true, "while the camera wakes. | pair", mail},
        {ErrHookTaken, false, "didn't get the camera's test email yet", mail},
        {ErrHookTaken, ErrTimeout, "fell asleep", mail},
        {ErrHookTaken, ErrMailTaken, "leaves that alone. It also sends its email alerts", ""},
        {protocol::ErrNoWebhook, Detailed(protocol::ErrNoEmail, "no motion alerts"),
         "while it sleeps. The helper can keep it awake", ""},
    };
    cameras = {at("10.0.0.7", "SN7", State::New)};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.want);
        // Puts the old account back, because the previous case may have cleared its hook or
        // mailbox.
        ASSERT_TRUE(Put(home.World, before));
        hooked = c.hooked;
        mailed = c.mailed;
        begin();
        EXPECT_THAT(post(ready), HasSubstr(c.want));
        // Holds for refusals too: the camera is offered its old hook, not a new one.
        EXPECT_EQ(told.Hook, hook);
        EXPECT_EQ(saved().Hook + saved().Mail, c.kept);
        EXPECT_EQ(saved().Access.Address, "10.0.0.7");
        // The views are the user's own and must survive, while the address above is replaced by
        // the new one.
        EXPECT_EQ(saved().Views, before.Views);
    }
}

TEST_F(ReolinkWizard, KeepingAwakeIsTheUsersChoice) {
    cameras = {at("10.0.0.7", "SN7", State::New)};
    hooked = protocol::ErrNoWebhook;
    mailed = protocol::ErrNoEmail;
    // "awake" comes first, so the second round starts from an account that is kept awake and shows
    // that "off" undoes it.
    for (const std::string choice : {"awake", "off"}) {
        begin();
        EXPECT_THAT(post(ready), EndsWith("fields: [record=off]"));
        // A wrong value changes nothing and leaves the question open for the next post.
        EXPECT_EQ(post({{"record", "yes"}}), "error: choose one");
        // In the second round this also shows that the earlier "awake" doesn't carry over before
        // the user has answered again.
        EXPECT_FALSE(saved().Records());
        EXPECT_THAT(post({{"record", choice}}),
                    AllOf(StartsWith("found: [E1: password set, on its cable"),
                          HasSubstr(choice == "off" ? "It isn't recorded" : "It's kept awake")));
        EXPECT_EQ(saved().KeepAwake, choice == "awake");
        EXPECT_EQ(saved().Access.Password, "secret12");
    }
}

}  // namespace
}  // namespace tarnwel::reolink
