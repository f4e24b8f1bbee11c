/*
 * Runs the whole driver against a fake controller behind a fake web, on a clock that moves only
 * when a test advances it. The fixture opens each sealed request, passes the command to the fake
 * and seals its reply. Tests write characteristics by number as Home would, then compare the shown
 * values, the log, the saved accounts and the commands that changed something. In those commands
 * 4B000105 starts zone 1 for 5 minutes, and 4200 ends the watering. As the driver works on other
 * threads, tests wait for a request, a log line or a timer before they move the clock.
 */
#include "internal/drivers/rainbird/driver.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "internal/drivers/rainbird/account.h"
#include "internal/drivers/rainbird/fake_controller_test.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

// Only the beginning of a record: each test adds its own fields and the closing brackets. The
// saved text is compared with it too, so the order of the fields matters.
const std::string record =
    R"({"rainbird":[{"serial":"0123456789ABCDEF","address":"10.0.0.7","password":"secret",)"
    R"("scheme":"http",)";

class RainBird : public testing::Test {
protected:
    RainBird() {
        home.Web.Answer("https://", Error("refused"));
        home.Web.Answer("http://", Error("refused"));
        connect("http://10.0.0.7");
    }

    void connect(const std::string& url) {
        home.Web.Handle(url, [this](const Context& context, const auto& request) {
            return answer(context, request.Body);
        });
    }

    static http::Response sealed(std::string_view text) {
        return kit::Reply(std::string(AsText(*Seal("secret", text, Bytes(16)))));
    }
    // Returns nothing if the request is encrypted with another password.
    static Bytes commandIn(std::string_view body) {
        // A request sealed with another password doesn't come out as JSON. The result is then
        // empty, and answer() replies with 403 as for a wrong password.
        const auto request = json::Parse(*Open("secret", AsBytes(body)));
        return request ? kit::FromHex((*request)["params"]["data"].Text()) : Bytes();
    }
    Result<http::Response> answer(const Context& context, std::string_view body) {
        const auto command = commandIn(body);
        if (command.empty()) return kit::Reply("", 403);
        TRY(const auto reply, fake.Sip(context, command));
        return sealed(R"({"result":{"data":")" + Hex(reply) + "\"}}");
    }

    // Starts the driver and waits for its first two polls. Zones 1 and 3 are the services 32 and
    // 48.
    void start() {
        // The fake reports zones 1 to 4, so the saved [1,2,3] makes the driver find and save a new
        // zone after each start.
        home.SetAccounts(record + R"("model":5,"zones":[1,2,3],"show_zones":[1,3]}]})");
        // Tests that call this in a loop have replaced the handler by then, so the working one is
        // put back.
        connect("http://10.0.0.7");
        // Forgets earlier requests, so that the 13 are counted from this start.
        home.Web.TakeRequests();
        ASSERT_EQ(home.Start(), "ok");
        ASSERT_TRUE(home.Web.AwaitRequests(13));
    }
    const hap::Accessory& accessory() { return *home.Running.Accessories.at(0); }
    std::string read(uint64_t iid) { return kit::ReadCharacteristic(accessory(), iid); }
    std::string write(uint64_t iid, int value) {
        return kit::WriteCharacteristic(accessory(), iid, value);
    }
    // Moves the clock in steps until the condition holds.
    bool passTime(Duration step, const std::function<bool()>& until) {
        // The condition is tested before each step, so the clock stays where it is once the
        // condition holds.
        return kit::Eventually([&] {
            if (until()) return true;
            home.Clock.Advance(step);
            return false;
        });
    }

    // Declared before `home` and so destroyed after it, because the web handler in `home` still
    // uses it.
    fakeController fake;
    kit::DriverHome home{Driver()};
};

TEST_F(RainBird, IsProbedAndAddedByItsCommand) {
    fake.Answer("4C", "CC0E1E0F1977EA000000010064025803");
    EXPECT_EQ(home.Run({"probe", "-addr", "10.0.0.7"}, "secret\n"),
              "Rain Bird controller password: "
              "Model:       ESP-TM2 (0005, protocol 2.9)\n"
              "Firmware:    1.2.300\n"
              "Serial:      0123456789ABCDEF\n"
              "Zones:       [1 2 3 4]\n"
              "Supports:    4B 4C 0B\n"
              "Transport:   http\n"
              "Certificate: none (plain HTTP)\n"
              "Watering:    on; rain sensor dry; delay 0 days\n"
              "Running:     zone 3, 600 s left\n");
    EXPECT_EQ(home.AccountsText(), "");

    home.Run({"add", "-addr", "10.0.0.7:80", "-name", "Lawn", "-zones", "3, 1,3"}, "secret\n");
    fake.Answer("04", "000400");
    fake.Answer("044C", "000400");
    fake.Answer("36", "003600");
    // Without -name and -zones the second add keeps the saved choices. The three changed replies
    // cost it only the rain delay, which it reports as unknown.
    const auto again = home.Run({"add", "-addr", "10.0.0.7"}, "secret\n");
    EXPECT_NE(again.find("delay unknown\n"), again.npos) << again;
    EXPECT_NE(again.find("accounts.json, showing zones [1 3]."), again.npos) << again;
    EXPECT_EQ(home.AccountsText(),
              record + R"("name":"Lawn","model":5,"zones":[1,2,3,4],"show_zones":[1,3]}]})");
}

TEST_F(RainBird, ItsCommandSavesNothingAfterAnError) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"add"}, "-addr is needed"},
        {{"add", "-addr", "me@10.0.0.7"}, "\"me@10.0.0.7\" isn't an IP address or a host name"},
        {{"dig", "-scheme", "ftp"}, "-scheme is http or https"},
        {{"add", "-zones", "1,,2"}, "-zones: \"\" is not a zone number"},
        {{"probe", "-zones", "1"}, "-zones goes with rainbird add"},
        {{"add", "-addr", "10.0.0.7", "-zones", "5"}, "has no zone 5; it has [1 2 3 4]"},
        {{"repin"}, "no such Rain Bird; pass -serial"},
        {{"dig"}, "\"rainbird dig\": bridge pin, rainbird probe, rainbird add, rainbird repin"},
    };
    for (const auto& [words, want] : cases) {
        // Only the end is compared, since the output can begin with the password prompt.
        const auto said = home.Run(words, "secret\n");
        EXPECT_TRUE(said.ends_with(want)) << said;
    }
    EXPECT_EQ(home.AccountsText(), "");
}

TEST_F(RainBird, IsRepinnedOnlyUnderItsOwnSerial) {
    // The saved certificate can't match, as this controller has none over plain HTTP.
    home.SetAccounts(record + R"("cert_sha256":"00"}]})");
    fake.Answer("05", "8500000000000000FF");
    // No -serial is needed while only one account is saved.
    EXPECT_EQ(home.Run({"repin"}),
              "error: 10.0.0.7 is serial 00000000000000FF, not 0123456789ABCDEF");
    fake.Answer("05", "850123456789ABCDEF");
    EXPECT_EQ(home.Run({"repin"}),
              "Rain Bird 0123456789ABCDEF: certificate none (plain HTTP) trusted.\n");
    EXPECT_EQ(home.AccountsText().find("cert_sha256"), std::string::npos);
}

// The ESP-RZXe has no serial number and reports zeros. An older record contains only the zeros.
TEST_F(RainBird, ThoseWithoutASerialNumberStayApart) {
    home.SetAccounts(R"({"rainbird":[{"serial":"0000000000000000","address":"10.0.0.7",)"
                     R"("password":"old","name":"Front","zones":[1,2]}]})");
    // Both addresses lead to the same fake, so two controllers report the same zeros.
    connect("http://10.0.0.8");
    fake.Answer("05", "850000000000000000");
    // The older record is found by its address and updated in place: it keeps its serial and name,
    // and gets the new password, scheme, model and zones. The second controller gets its address
    // appended to the zeros.
    home.Run({"add", "-addr", "10.0.0.7"}, "secret\n");
    home.Run({"add", "-addr", "10.0.0.8", "-name", "Back"}, "secret\n");
    kit::CardFlow again(home.Card("rainbird"));
    EXPECT_EQ(again.Submit({{"addr", "10.0.0.8"}, {"password", "secret"}}),
              "prompt: Found a Rain Bird ESP-TM2 with 4 zones. | fields: [name=Back zones]");

    EXPECT_EQ(
        home.AccountsText(),
        R"({"rainbird":[{"serial":"0000000000000000","address":"10.0.0.7",)"
        R"("password":"secret","scheme":"http","name":"Front","model":5,"zones":[1,2,3,4]},)"
        R"({"serial":"0000000000000000-10.0.0.8","address":"10.0.0.8",)"
        R"("password":"secret","scheme":"http","name":"Back","model":5,"zones":[1,2,3,4]}]})");

    ASSERT_EQ(home.Start(), "ok");
    for (const auto& accessory : home.Running.Accessories) {
        // update() sets this value only after a poll, so both accessories must have reached their
        // controllers, although one saved serial differs from the zeros it reports.
        const auto active = accessory->Services[1]->Char(hap::characteristic::Active);
        EXPECT_TRUE(kit::Eventually([&] { return active->Value() == 1; })) << home.Log.Text();
    }
}

TEST_F(RainBird, IsAddedByItsCard) {
    kit::CardFlow flow(home.Card("rainbird"));
    const auto look = [&](const char* address, const char* password) {
        // The messages go on after this, so only their first 42 characters are compared.
        return flow.Submit({{"addr", address}, {"password", password}}).substr(0, 42);
    };
    EXPECT_EQ(look("10.0.0.7/", "secret"), "error: type the controller's address, such");
    EXPECT_EQ(look("10.0.0.8", "secret"), "error: no Rain Bird answered at that addre");
    EXPECT_EQ(look("10.0.0.7", "wrong"), "error: the controller refused the password");
    EXPECT_EQ(look("10.0.0.7", "secret"), "prompt: Found a Rain Bird ESP-TM2 with 4 z");
    // An error leaves the flow at the choice of zones, so the next Submit can correct it.
    EXPECT_EQ(flow.Submit({{"zones", "5"}}), "error: the controller has no zone \"5\"");
    EXPECT_EQ(flow.Submit({}), "error: pick at least one zone to show in the Home app");
    EXPECT_EQ(flow.Submit({{"zones", "3"}, {"zones", "1"}}),
              "found: [Sprinkler, zone 1 Sprinkler, zone 3]");

    // The password and the certificate have changed, and this time the controller reports no zones.
    home.SetAccounts(R"({"rainbird":[{"serial":"0123456789ABCDEF","address":"10.0.0.6",)"
                     R"("password":"old","cert_sha256":"00","name":"Lawn","zones":[1,2,3,4],)"
                     R"("show_zones":[1,3]}]})");
    // With no zones reported, the four saved ones are offered instead.
    fake.Answer("03", "830000000000");
    kit::CardFlow again(home.Card("rainbird"));
    EXPECT_EQ(again.Submit({{"addr", "10.0.0.7"}, {"password", "secret"}}),
              "prompt: Found a Rain Bird ESP-TM2 with 4 zones. | fields: [name=Lawn zones]");
    EXPECT_EQ(again.Submit({{"name", "Lawn"}, {"zones", "1"}, {"zones", "3"}}),
              "found: [Lawn, zone 1 Lawn, zone 3]");
    EXPECT_EQ(home.AccountsText(),
              record + R"("name":"Lawn","model":5,"zones":[1,2,3,4],"show_zones":[1,3]}]})");
    fake.Answer("03", "83000F000000");

    // This page is opened before the command below changes the name and the zones, and is
    // submitted after it.
    kit::CardFlow older(home.Card("rainbird"));
    older.Submit({{"addr", "10.0.0.7"}, {"password", "secret"}});
    home.Run({"add", "-addr", "10.0.0.7", "-name", "Beds", "-zones", "2"}, "secret\n");
    EXPECT_EQ(older.Submit({{"name", "Lawn"}, {"zones", "1"}, {"zones", "3"}}),
              "found: [Beds, zone 2]")
        << "an older page doesn't overwrite newer choices";

    home.SetAccounts("{}");
    kit::CardFlow all(home.Card("rainbird"));
    all.Submit({{"addr", "10.0.0.7"}, {"password", "secret"}});
    // When every zone is picked, no show_zones is saved.
    all.Submit({{"zones", "1"}, {"zones", "2"}, {"zones", "3"}, {"zones", "4"}});
    EXPECT_EQ(home.AccountsText(), record + R"("model":5,"zones":[1,2,3,4]}]})");
}

TEST_F(RainBird, ShowsItsValvesAndSavesNewZones) {
    fake.Water(3);
    // Above the longest run of 15300 s, which is what characteristic 53 must show. Zone 1 has no
    // setting and shows the default 300 as 37.
    ASSERT_TRUE(home.IDs.SetSetting("rainbird:0123456789ABCDEF:zone:3:duration", 20000));
    start();
    ASSERT_TRUE(kit::Eventually([&] { return read(54) == "600"; }));
    // 18 to 22 belong to the irrigation system: active, program mode, in use, remaining and fault.
    // A valve has eight after its name, so for zone 3 these are 50 active, 51 in use, 52 type, 53
    // duration, 54 remaining, 55 configured, 56 index and 57 fault. For zone 1 each number is 16
    // lower.
    EXPECT_EQ(kit::ValuesText(accessory()),
              "18=1 19=1 20=1 21=600 22=0 "
              "34=0 35=0 36=1 37=300 38=0 39=1 40=1 41=0 "
              "50=1 51=1 52=1 53=15300 54=600 55=1 56=3 57=0");
    EXPECT_EQ(home.Log.Text(),
              "rainbird 0123456789ABCDEF: zones are now [1 2 3 4]; restart to show them in Home\n");
    EXPECT_EQ(home.Row.Accounts(home.Accounts())[0].Detail, "10.0.0.7, zones 1, 3");

    // Accepted without a command; the refusal timer puts the true value back after 100 ms.
    EXPECT_EQ(write(18, 0), "ok");
    home.Clock.Advance(100ms);
    EXPECT_EQ(read(18), "1");

    // Watering is now off at the controller: each valve shows a fault, and a start fails as busy
    // with -70403.
    fake.Water(0, false);
    ASSERT_TRUE(passTime(10s, [&] { return read(41) == "1"; }));
    EXPECT_EQ(write(34, 1), "-70403");
    // A reply that can't be understood puts the controller in fault, and then even a stop is
    // refused, with -70402.
    fake.Answer("4C", "00");
    ASSERT_TRUE(passTime(10s, [&] { return home.Log.Has("No Response"); }));
    EXPECT_EQ(write(34, 0), "-70402");
    // None of the three writes may have reached the controller.
    EXPECT_EQ(fake.TakeChanges(), "");
}

// Behind another router, its hardware address can't be seen.
TEST_F(RainBird, OneThatIsAddedAgainElsewhereNeedsNoRestart) {
    connect("http://10.9.0.8");
    // The old address fails in two ways: nothing is reachable there, or a different controller
    // answers.
    const Result<http::Response> old[] = {
        Error("no route", http::ErrNotSent),
        sealed(R"({"result":{"data":"8500000000000000FF"}})"),  // another controller's serial
    };
    for (const auto& answer : old) {
        start();
        // forgetAccess() has blanked the access in this record, so it must stay the same although
        // the address is new.
        const auto record = [&] { return home.Row.Saved(home.Accounts()).at(0).Record; };
        const auto before = record();
        home.Web.Answer("http://10.0.0.7", answer);
        home.Run({"add", "-addr", "10.9.0.8"}, "secret\n");
        EXPECT_EQ(record(), before) << "a page would ask for a restart";

        fake.TakeCommands();
        // The old commands are dropped first, so a new one shows that the running driver has found
        // the other address by itself.
        ASSERT_TRUE(passTime(1s, [&] { return !fake.TakeCommands().empty(); }));
        ASSERT_TRUE(passTime(1s, [&] { return write(34, 1) == "ok"; }));
        EXPECT_TRUE(passTime(20ms, [&] { return fake.TakeChanges() == "4B000105"; }));
    }
}

TEST_F(RainBird, AValveFallsBackWhenItsStartFails) {
    // The refusal is a proper answer and isn't repeated. send() erases the standing wish, and the
    // valve shows the polled state again.
    fake.Answer("4B0001", "004B02");
    start();
    EXPECT_EQ(write(34, 1), "ok");
    ASSERT_TRUE(home.Log.Await("rainbird: zone 1: rainbird: command 4B refused"));
    EXPECT_TRUE(kit::Eventually([&] { return read(34) == "0"; }));
}

TEST_F(RainBird, AStartIsRepeatedWhileTheModuleTakesNothing) {
    const struct {
        Result<http::Response> refusal;
        const char* refused;  // commands that start with this are refused for 3 s
        const char* want;
    } cases[] = {
        {kit::Reply("", 503), "", "4B000105"},
        {sealed(R"({"error":{"code":-32002}})"), "4B", "4B000105"},
        {Error("no route"), "", "4B000105"},
        {Error("cut"), "4B", ""},  // the controller may have carried it out
        {kit::Reply("", 403), "", ""},
    };
    for (const auto& c : cases) {
        start();
        // The tries are 2 s apart, so those at 0 and 2 s fall within the refusals and one at 4 s
        // can get through.
        const auto over = home.Clock.Now().Mono + 3s;
        home.Web.Handle("http://10.0.0.7", [=, this](const Context& context, const auto& request) {
            const bool isMeant = HexUpper(commandIn(request.Body)).starts_with(c.refused);
            const bool isOver = home.Clock.Now().Mono >= over;
            return isMeant && !isOver ? c.refusal : answer(context, request.Body);
        });
        EXPECT_EQ(write(34, 1), "ok");
        // Where no start may arrive, the failure is awaited first. Otherwise the comparison below
        // would hold before anything was sent.
        if (*c.want == '\0') ASSERT_TRUE(home.Log.Await("rainbird: zone 1: "));
        auto sent = fake.TakeChanges();
        for (int second = 0; second < 20 && sent != c.want; second++) {
            // Moving the clock before the timer is set would lose that second, since the pause
            // would only begin afterwards.
            home.Clock.AwaitTimer(2s);  // the pause before the next attempt
            home.Clock.Advance(1s);
            sent = fake.TakeChanges();
        }
        EXPECT_EQ(sent, c.want);
        // Keeps the next case from finding this one's failure in the log.
        home.Log.Take();
    }
}

TEST_F(RainBird, AValveFallsBackWhenNoPollShowsItsStart) {
    start();
    EXPECT_EQ(write(53, 61), "ok");
    EXPECT_EQ(home.IDs.Setting("rainbird:0123456789ABCDEF:zone:3:duration", 0), 61);
    EXPECT_EQ(write(50, 1), "ok");
    std::string sent;
    // 61 s are sent as 2 minutes, rounded up. The commands are collected, as TakeChanges() hands
    // out each one once.
    ASSERT_TRUE(
        kit::Eventually([&] { return (sent += fake.TakeChanges()).ends_with("4B000302"); }));
    home.Clock.AwaitTimer(1s);  // the pause after an answered command
    // The fake never shows zone 3 as watering, so only the limit of 120 s ends the wish. One
    // second before it, the valve must still be on.
    home.Clock.Advance(119s);
    EXPECT_EQ(read(50), "1");
    EXPECT_TRUE(passTime(1s, [&] { return read(50) == "0"; }));
}

TEST_F(RainBird, AStartUsesTheDurationWrittenInTheSameRequest) {
    start();
    const auto valve = [&](size_t service, hap::TypeCode type) {
        return accessory().Services[service]->Char(type);
    };
    const auto active = valve(2, hap::characteristic::Active);
    const auto duration = valve(2, hap::characteristic::SetDuration);
    // The duration is in the request, but its own OnWrite is never called. So the 1200 s can come
    // only from the session: 20 minutes, or 14 in hexadecimal.
    const hap::Session phone{.Request = {{active.get(), 1}, {duration.get(), 1200}}};
    EXPECT_TRUE(active->OnWrite(1, phone));
    // This session has no duration, so zone 3 uses its default of 300 s, which is 5 minutes.
    EXPECT_TRUE(valve(3, hap::characteristic::Active)->OnWrite(1, {}));
    home.Clock.AwaitTimer(1s);  // the pause after the first command
    EXPECT_EQ(fake.TakeChanges(), "4B000114");
    home.Clock.Advance(1s);
    EXPECT_TRUE(kit::Eventually([&] { return fake.TakeChanges() == "4B000305"; }));
}

TEST_F(RainBird, AStopWhoseAnswerIsLostIsRepeatedWithoutAnEvent) {
    fake.Water(1);
    start();
    ASSERT_TRUE(kit::Eventually([&] { return read(35) == "1"; }));
    // Begins after the valve is shown as watering, so that this first change isn't among the
    // events.
    kit::Events events(accessory());
    fake.Answer("4C", "00");
    EXPECT_EQ(write(34, 0), "ok");
    ASSERT_TRUE(home.Log.Await("rainbird: zone 1: rainbird: unexpected reply 00"));
    fake.Water(1);
    EXPECT_TRUE(passTime(100ms, [&] { return fake.TakeChanges() == "4200"; }));
    EXPECT_TRUE(kit::Eventually([&] { return read(35) == "0"; }));
    // The valve was already on, so 34=1 would mean that it jumped back during the repeats and
    // could trigger an automation.
    EXPECT_EQ(events.Take().find("34=1"), std::string::npos);
}

TEST_F(RainBird, AQueuedZoneThatIsSwitchedOffNeverOpens) {
    // With this reply, starts go out as 39 instead of 4B, and a zone asked for while another
    // waters is queued by the driver.
    fake.Answer("044B", "844B00");
    // Lets the fake follow its commands: a start waters the zone in the third byte, and an advance
    // ends the watering.
    fake.Wire = [this](ByteView command, const auto& carryOut) -> Result<Bytes> {
        if (command[0] == sip::RunZone) fake.Water(command[2]);
        if (command[0] == sip::Advance) fake.Water(0);
        return carryOut();
    };
    start();
    const auto passPause = [&] {  // after an answered command
        home.Clock.AwaitTimer(1s);
        home.Clock.Advance(1s);
    };
    EXPECT_EQ(write(34, 1), "ok");
    passPause();
    ASSERT_TRUE(kit::Eventually([&] { return read(35) == "1"; }));
    EXPECT_EQ(write(50, 1), "ok");
    ASSERT_TRUE(home.Log.Await("Home queued zone 3"));

    home.Web.TakeRequests();
    // Zone 1 is stopped first, which makes room for the queued zone 3. The stop of zone 3 must
    // take it out of the queue before it gets its turn.
    for (const uint64_t valve : {34, 50}) EXPECT_EQ(write(valve, 0), "ok");
    passPause();
    ASSERT_TRUE(home.Web.AwaitRequests(7));  // a stop, a poll, and the other stop
    // 39000305 would mean that zone 3 had opened.
    EXPECT_EQ(fake.TakeChanges(), "39000105 4200");
}

TEST_F(RainBird, ItsQueueOutlivesARestart) {
    fake.Answer("044B", "844B00");
    fake.Water(2);
    start();
    // Zone 3 comes before zone 1, so that an order by number would be noticed. The second between
    // them matters because the time is saved in whole seconds.
    for (const int zone : {3, 1}) {
        EXPECT_EQ(write(zone == 3 ? 50 : 34, 1), "ok");
        ASSERT_TRUE(home.Log.Await(Format("Home queued zone {}", zone)));
        home.Clock.Advance(1s);
    }
    home.Stop();
    // The running zone has ended meanwhile, so the restored queue can begin.
    fake.Water(0);
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(kit::Eventually([&] { return read(34) + read(50) == "11"; }));
    std::string sent;
    EXPECT_TRUE(kit::Eventually([&] { return (sent += fake.TakeChanges()) == "39000305"; }));

    home.Stop();
    // An age of exactly 12 h is already too old, so zone 1, which still waited, isn't restored.
    home.Clock.Advance(12h);
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(read(34) + read(50), "00") << "zone 1 would water half a day late";
}

// The program may be killed before the controller has had its turn.
TEST_F(RainBird, AStoppedZoneIsOutOfTheSavedQueueAtOnce) {
    fake.Answer("044B", "844B00");
    // Zone 2 isn't shown in Home, but while it waters a start of zone 3 has to wait in the queue.
    fake.Water(2);
    start();
    const auto saved = [&] {
        return home.IDs.Setting("rainbird:0123456789ABCDEF:zone:3:queued", 0) != 0;
    };
    EXPECT_EQ(write(50, 1), "ok");
    ASSERT_TRUE(kit::Eventually(saved));
    Scope silence(Context::Root(home.Clock));
    // Holds back each answer until `silence` is cancelled, so the setting can't have been cleared
    // by a finished stop: write() itself must have done it.
    home.Web.Handle("http://10.0.0.7", [&](const Context& context, const auto& request) {
        (void)Signal().Wait(silence);
        return answer(context, request.Body);
    });
    EXPECT_EQ(write(50, 0), "ok");
    EXPECT_FALSE(saved());
    // Releases the waiting handlers. Stop() follows while `silence`, which they use by reference,
    // still exists.
    silence.Cancel();
    home.Stop();
}

TEST_F(RainBird, AnAcceptedWriteIsStillSentWhenTheProgramStops) {
    fake.Water(1);
    start();
    ASSERT_TRUE(kit::Eventually([&] { return read(35) == "1"; }));
    // Cancelled before the write, so the stop depends on the detached context of the worker and
    // has 5 s to be sent.
    home.Life->Cancel();
    EXPECT_EQ(write(34, 0), "ok");
    home.Stop();
    EXPECT_EQ(fake.TakeChanges(), "4200");
}

TEST_F(RainBird, ASilentControllerDelaysTheStopByOnlySeconds) {
    start();
    home.Web.TakeRequests();
    // Never answers: the request ends only with its context.
    home.Web.Handle("http://10.0.0.7", [](const Context& context, const auto&) {
        (void)Signal().Wait(context);
        return context.Cause();
    });
    for (const uint64_t valve : {34, 50}) EXPECT_EQ(write(valve, 1), "ok");
    ASSERT_TRUE(home.Web.AwaitRequests(1));
    home.Life->Cancel();
    // The clock moves no further than this. If each of the two wishes had its own 5 s, Stop()
    // would wait for the second one forever.
    home.Clock.Advance(5s);
    home.Stop();
}

TEST(Neighbors, GiveTheAddressOfAControllerThatMoved) {
    // The flags 0x0 mark an incomplete entry, which must not count although it has the right
    // hardware address.
    const auto table = net::ParseARP(
        "10.0.0.7 0x1 0x0 cc:7b:5c:00:00:01 * eth0\n"
        "10.0.0.8 0x1 0x2 cc:7b:5c:00:00:01 * eth0\n"
        "10.0.0.9 0x1 0x2 cc:7b:5c:00:00:01 * eth0\n");
    EXPECT_EQ(IPForMAC(table, "CC:7B:5C:00:00:01", "10.0.0.7"), "10.0.0.8");
    EXPECT_EQ(IPForMAC(table, "cc:7b:5c:00:00:01", "10.0.0.9"), "10.0.0.9");
    EXPECT_EQ(IPForMAC(table, "cc:7b:5c:00:00:02", "10.0.0.7"), "");
}

}  // namespace
}  // namespace tarnwel::rainbird
