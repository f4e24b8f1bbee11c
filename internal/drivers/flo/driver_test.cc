#include "internal/drivers/flo/driver.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "internal/drivers/flo/account.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::flo {
namespace {

using namespace std::chrono_literals;
using kit::Reply;

const std::string api = "https://api-gw.meetflo.com/api/v2/";
const std::string legacy = "https://api.meetflo.com/";
const std::string tokens = "https://4j1gkf0vji.";
constexpr uint64_t active = 18;

class Flo : public testing::Test {
protected:
    Flo() {
        home.Web.Answer(api, Reply(""));
        home.Web.Answer(legacy, Reply("", 401));
        home.Web.Answer(tokens, Reply(R"({"access_token":"no","token":{"access_token":"new"}})"));
        home.Web.Answer(api + "users/me", Reply(R"({"id":"u"})"));
    }

    void tell(std::string_view members, const std::string& id = "d") {
        home.Web.Answer(api + "devices/" + id,
                        Reply(Format(R"({{"id":"{}","isConnected":true{}}})", id, members)));
    }

    void start(std::string_view type, std::string_view mode = "") {
        home.SetAccounts(Format(R"({{"flo":[{{"email":"e","password":"p","valve":"{}",
            "session":{{"token":"t","expires":"2030-01-01T00:00:00Z","user_id":"u"}},
            "devices":[{{"id":"d","type":"{}"}}]}}]}})",
                                mode, type));
        ASSERT_EQ(home.Start(), "ok");
        poll(0s);
    }

    std::string poll(Duration after = 60s) {
        home.Clock.Advance(after);
        EXPECT_TRUE(kit::Eventually([&] {
            const auto health = home.Health->List().at(0);
            return std::max(health.LastOK, health.LastFail) == home.Clock.Now().Wall;
        }));
        home.Clock.AwaitTimer(60s);
        home.Web.TakeRequests();
        return kit::ValuesText(accessory());
    }

    size_t asked(const std::string& start) const {
        const auto requests = home.Web.Requests();
        return static_cast<size_t>(std::ranges::count_if(
            requests, [&](const auto& request) { return request.Url.starts_with(start); }));
    }

    const hap::Accessory& accessory() const { return *home.Running.Accessories.at(0); }

    kit::DriverHome home{Driver()};
    const Context context = Context::Root(home.Clock);
};

TEST_F(Flo, OneRefreshServesAllCallers) {
    tell("");
    home.SetAccounts(R"({"flo":[{"email":"e","session":
        {"token":"old","refresh":"r","user_id":"u","sso":true}}]})");
    const auto account = Accounts.Load(home.World)->at(0);
    Client client(home.World,
                  driver::SavedAccess<Login>(home.World, Accounts, account, &Account::Key));
    std::vector<Thread> callers;
    for (int i = 0; i < 5; i++) {
        callers.emplace_back("caller", [&] { EXPECT_TRUE(client.Device(context, "d")); });
    }
    callers.clear();
    EXPECT_EQ(asked(tokens), 1);
    EXPECT_EQ(home.Web.Requests().back().Headers.Get("Authorization"), "Bearer new");
    const auto saved = Accounts.Load(home.World)->at(0).Session;
    EXPECT_EQ(saved.Refresh, "r");
    EXPECT_EQ(saved.Expires, home.Clock.Now().Wall + 59min);
}

TEST_F(Flo, ARefusedPasswordIsTriedLessAndLess) {
    Client client(home.World, Login());
    home.Web.Answer(tokens, Reply("", 500));
    EXPECT_EQ(client.Session(context).error().Text(),
              "flo: Moen SSO login: HTTP 500 (the legacy login: flo: login: HTTP 401)");

    home.Web.Answer(tokens, Reply("", 400));
    for (const auto pause : {15min, 30min, 60min, 120min, 240min, 240min}) {
        EXPECT_EQ(client.Session(context).error().Text(), "flo: Moen SSO login: HTTP 400");
        home.Web.TakeRequests();
        home.Clock.Advance(pause - 10min);
        EXPECT_TRUE(BadLogin(client.Device(context, "d").error()));
        EXPECT_EQ(asked(""), 0);
        home.Clock.Advance(10min);
    }
}

TEST_F(Flo, AfterTooManyTriesItPausesAsAfterARefusal) {
    const int cases[][2] = {{401, 429}, {429, 400}, {429, 503}};  // the older sign-in, the newer
    for (const auto& [older, newer] : cases) {
        Client client(home.World, Login());
        home.Web.Answer(legacy, Reply("", older));
        home.Web.Answer(tokens, Reply("", newer));
        const auto said = client.Session(context).error().Text();
        EXPECT_TRUE(said.ends_with("HTTP 429")) << said;
        home.Web.TakeRequests();
        home.Clock.Advance(14min);
        EXPECT_EQ(client.Device(context, "d").error().Text(), said);
        EXPECT_EQ(asked(""), 0) << older << " " << newer;
        home.Clock.Advance(1min);
        EXPECT_FALSE(client.Device(context, "d"));
        EXPECT_EQ(asked(""), 2);
    }
}

TEST_F(Flo, AVoidSessionIsLeftAloneUntilAPersonSignsInAgain) {
    home.Web.Handle(tokens, [&](const Context&, const http::ClientRequest& request) {
        const bool isNew = request.Body.find("new-word") != std::string::npos;
        return Reply(R"({"access_token":"a"})", isNew ? 200 : 400);
    });
    tell("");
    Login saved{"e", "old-word", {.Refresh = "void", .UserID = "u", .SSO = true}};
    Client client(home.World, {saved, [&] { return saved; }});
    for (int minute = 0; minute < 60; minute++, home.Clock.Advance(1min)) {
        EXPECT_TRUE(BadLogin(client.Device(context, "d").error()));
    }
    EXPECT_EQ(asked(tokens), 6);  // after 0, 15 and 45 minutes, the refresh token and the password
    saved.Password = "new-word";
    EXPECT_TRUE(client.Device(context, "d"));

    home.Clock.Advance(1h);
    home.Web.TakeRequests();
    saved.Session = {.Token = "b", .Expires = home.Clock.Now().Wall + 1h, .UserID = "u"};
    EXPECT_TRUE(client.Device(context, "d"));
    EXPECT_EQ(asked(tokens), 0) << "the session of the newer sign-in is still valid";
}

TEST_F(Flo, OnlyAValidDocumentEndsALeak) {
    tell(R"(,"fwProperties":{"telemetry_water":true},"battery":{"level":19.9},
            "telemetry":{"current":{"tempF":212,"humidity":104}})");
    start("puck_oem");
    const auto leaking = "18=1 19=0 34=0 35=1 50=100 51=0 65=19 66=2 67=1";
    EXPECT_EQ(poll(), leaking);
    home.Web.Answer(api + "devices/d", Reply(" "));
    EXPECT_EQ(poll(), leaking);
    tell(R"(,"fwProperties":{"telemetry_water":"true"})");
    EXPECT_EQ(poll(), leaking);
    EXPECT_TRUE(poll().starts_with("unreachable 18=1 19=1"));
    tell("");
    EXPECT_TRUE(poll().starts_with("18=1 19=0")) << "nothing is said of water";
    EXPECT_TRUE(home.Log.Has("Flo d: answering again"));
    home.Web.Answer(api + "devices/d", Reply(R"({"id":"d","isConnected":false})"));
    EXPECT_TRUE(poll().starts_with("unreachable 18=1 19=1"));
    tell(R"(,"fwProperties":{"telemetry_water":false})");
    EXPECT_TRUE(poll().starts_with("18=0 19=0"));
}

TEST_F(Flo, TheValveOnlyClosesUnlessMoreWasChosen) {
    tell("");
    start("flo_device_v2");
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), active, 1), "-70404");
    start("flo_device_v2", "nonsense");
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), active, 0), "-70404");
    home.Stop();
    EXPECT_EQ(asked(""), 0);
}

TEST_F(Flo, APollDoesNotUndoACommandThatOvertookIt) {
    const auto valve = [](std::string_view state) {
        return Reply(
            Format(R"({{"id":"d","isConnected":true,"valve":{{"target":"{}","lastKnown":"{}"}}}})",
                   state, state));
    };
    const auto shows = [&](const char* values) {
        return kit::ValuesText(accessory()).starts_with(values);
    };
    home.Web.Answer(api + "devices/d", valve("open"));
    start("flo_device_v2", "control");
    ASSERT_TRUE(shows("18=1 19=1"));

    bool written = false;
    const char* state = "open";
    home.Web.Handle(api + "devices/d", [&](const Context&, const http::ClientRequest& request) {
        if (request.Method == "POST") return valve("closed");
        if (!std::exchange(written, true)) {
            EXPECT_EQ(kit::WriteCharacteristic(accessory(), active, 0), "ok");
            EXPECT_TRUE(home.Web.AwaitRequests(3));
        }
        return valve(state);
    });
    kit::Events events(accessory());
    poll();
    home.Clock.AwaitTimer(10s);
    poll(10s);  // the cloud still reports the old state
    state = "closed";
    poll(20s);
    state = "open";  // changed by somebody else
    poll(30s);
    EXPECT_EQ(events.Take(), "18=0 19=0 18=1 19=1");
}

TEST_F(Flo, ACommandWhoseAnswerIsLostShowsNoOldState) {
    tell(R"(,"valve":{"target":"open","lastKnown":"open"})");
    start("flo_device_v2", "control");
    home.Web.Handle(api + "devices/d", [&](const auto&, const auto&) -> Result<http::Response> {
        tell(R"(,"valve":{"target":"closed","lastKnown":"closed"})");
        return Error("cut");
    });
    kit::Events events(accessory());
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), active, 0), "ok");
    ASSERT_TRUE(home.Log.Await("flo d: close the valve: flo: valve: cut"));
    home.Clock.AwaitTimer(10s);
    poll(10s);
    EXPECT_EQ(events.Take(), "18=0 19=0");
}

TEST_F(Flo, TheLastWishIsSentEvenAtTheStop) {
    tell("");
    start("flo_device_v2", "control");
    Signal answer;
    home.Web.Handle(api + "devices/d", [&](const Context& sending, const auto& request) {
        if (request.Body.find("open") != std::string::npos) EXPECT_TRUE(answer.Wait(sending));
        return Reply("");
    });
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), active, 1), "ok");
    ASSERT_TRUE(home.Web.AwaitRequests(1));
    for (const int wish : {0, 1, 0}) kit::WriteCharacteristic(accessory(), active, wish);
    home.Life->Cancel();
    answer.Set();
    home.Stop();

    const auto requests = home.Web.Requests();
    ASSERT_EQ(requests.size(), 2);
    EXPECT_EQ(requests[1].Body, R"({"valve":{"target":"closed"}})");
}

TEST_F(Flo, SigningInAgainKeepsWhatCannotBeRead) {
    home.SetAccounts(R"({"flo":[{"email":"E@x","valve":"read-only","devices":[
        {"id":"gone","type":"puck_oem"},{"id":"a","name":"Sink","type":"puck_oem"},
        {"id":"b","name":"Main","type":"flo_device_v2","model":"m","temperature":true},
        {"id":"d","name":"Loft","type":"puck_oem"}]}]})");
    home.Web.Answer(
        api + "users/u?expand=locations",
        Reply(R"({"locations":[{"devices":[{"id":"a"},{"id":"b"},{"id":"c"},{"id":"d"}]}]})"));
    tell(R"(,"deviceType":"flo_device_v2")", "b");  // an offline device has no readings
    tell("");                                       // and not even its type

    home.Run({"add", "-email", " e@X"}, "p\n");
    EXPECT_EQ(home.Run({"list"}),
              "e@X (valve read-only)\n  Sink  detector    a\n  Main  shutoff  m  b\n"
              "  Loft  detector    d\n");
    EXPECT_TRUE(Accounts.Load(home.World).value()[0].Devices[1].Temperature);
    EXPECT_EQ(home.Card("flo").Form().back().Value, "read-only");
    const auto shown = kit::CardFlow(home.Card("flo")).Submit({{"email", {"e@x"}}});
    EXPECT_NE(
        shown.find("note: skipped device a: flo: device: the answer names no device; skipped"),
        shown.npos)
        << shown;
    EXPECT_EQ(Accounts.Load(home.World).value()[0].Valve, "read-only");
}

TEST_F(Flo, AnUnreadableListOfHomesCostsNoDevice) {
    home.SetAccounts(R"({"flo":[{"email":"e","devices":[{"id":"a","type":"puck_oem"}]}]})");
    const auto before = home.AccountsText();
    for (const auto* answer :
         {"", "[]", "{}", R"({"locations":null})", R"({"locations":[{"id":"h"}]})",
          R"({"locations":"down"})", R"({"locations":[{"devices":{"id":"a"}}]})",
          R"({"locations":[{"devices":["a"]}]})", R"({"locations":[{"devices":[{}]}]})"}) {
        home.Web.Answer(api + "users/u?expand=locations", Reply(answer));
        const auto said = home.Run({"add", "-email", "e"}, "p\n");
        EXPECT_NE(said.find("couldn't list the Moen Flo account's homes"), said.npos) << answer;
        EXPECT_EQ(home.AccountsText(), before) << answer;
    }
}

}  // namespace
}  // namespace tarnwel::flo
