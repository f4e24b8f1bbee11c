#include "internal/drivers/simplisafe/driver.h"

#include "internal/drivers/simplisafe/account.h"
#include "internal/drivers/simplisafe/cloud_test.h"
#include "platform/http/form.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::simplisafe {
namespace {

const std::string pasted = "Failed to launch 'app://h/callback?code=abc.DEF_123-xyz&state=1'\n";

// A saved system with every choice that a user can make.
const std::string chosen =
    R"([{"sid":5,"serial":"B0001234","name":"SimpliSafe 1234","sensors":[)"
    R"({"serial":"e","type":5,"name":"Door","hidden":true},{"serial":"l","type":16}],"cameras":[)"
    R"({"uuid":"c","model":"SSOBCM4","battery":true,"hidden":true,"save_battery":true},)"
    R"({"uuid":"d","name":"Porch","doorbell":true}]}])";

struct Driving : testing::Test {
    Driving() {
        home.Web.Answer(tokenUrl, kit::Reply(R"({"access_token":"a1","refresh_token":"r1",)"
                                             R"("expires_in":3600})"));
        home.Web.Answer(apiUrl + "api/authCheck", kit::Reply(R"({"userId":7})"));
        home.Web.Answer(apiUrl + "users/7/", kit::Reply(R"({"subscriptions":[
            {"sid":4,"sStatus":20,"location":{"account":"a","system":{"serial":"old","version":2}}},
            {"sid":5,"sStatus":20,"location":{"account":"b","system":{
                "serial":"B0001234","version":3,"cameras":[{"uuid":"c","model":"SSOBCM4"},
                {"uuid":"d","cameraSettings":{"cameraName":"Porch"},
                 "supportedFeatures":{"doorbell":true}}]}}}]})"));
        home.Web.Answer(apiUrl + "ss3/subscriptions/5/sensors", kit::Reply(R"({"sensors":[
            {"serial":"e","type":5,"name":"Door"},{"serial":"k","type":1},
            {"serial":"l","type":16}]})"));
    }
    void save(const std::string& control) const {
        home.SetAccounts(
            R"({"simplisafe":[{"user_id":7,"token":{"refresh_token":"r0"},"control":")" + control +
            R"(","systems":)" + chosen + "}]}");
    }
    Account saved() const { return Accounts.Load(home.World).value().at(0); }

    kit::DriverHome home{Driver()};
};

TEST_F(Driving, TheCommandSignsInWithTheVerifierFromItsAddress) {
    const auto said = home.Run({"add", "-control", "arm-only"}, pasted);
    const auto address = std::string(Split(said, '\n').at(2));
    ASSERT_TRUE(address.starts_with("https://auth.simplisafe.com/authorize?audience="));
    const auto grant = json::Parse(home.Web.Requests().at(0).Body).value();
    EXPECT_EQ(grant["code"].Text(), "abc.DEF_123-xyz");
    EXPECT_EQ(http::Form::Parse(address)->Get("code_challenge"),
              Challenge(grant["code_verifier"].Text()));

    EXPECT_EQ(said.substr(said.find("skipped")),
              "skipped system old: only SimpliSafe 3 systems work with the helper\n"
              "Entry Sensor Door\nSmart Lock l\ncamera c\ncamera Porch\n"
              "saved 1 SimpliSafe systems (arm-only); restart tarnwel-server -bridge to show them "
              "in Home\n");
    EXPECT_EQ(json::Encode(saved().Token),
              R"({"access_token":"a1","refresh_token":"r1","expires":"2026-10-17T20:41:48Z",)"
              R"("user_id":7})");
    EXPECT_EQ(home.Run({"list"}),
              "user 7 (arm-only)\n  SimpliSafe 1234  B0001234\n"
              "    Door  Entry Sensor  e\n    -  Smart Lock  l\n");
}

TEST_F(Driving, ANewSignInKeepsWhatWasChosen) {
    for (const bool sensorsAnswer : {true, false}) {
        if (!sensorsAnswer)
            home.Web.Answer(apiUrl + "ss3/subscriptions/5/sensors", kit::Reply("<"));
        save("read-only");
        home.Run({"add"}, pasted);
        EXPECT_EQ(saved().Token.Refresh + " " + saved().Control, "r1 read-only");
        EXPECT_EQ(json::Encode(saved().Systems), chosen);
    }
}

TEST_F(Driving, ASecondUserOfTheSystemKeepsWhatTheFirstHasHidden) {
    home.SetAccounts(R"({"simplisafe":[{"user_id":9,"systems":)" + chosen + "}]}");
    home.Run({"add"}, pasted);
    EXPECT_EQ(json::Encode(Accounts.Load(home.World).value().at(1).Systems), chosen);
}

TEST_F(Driving, AnAnswerWithoutTheListDeletesNothing) {
    const std::string sensors = apiUrl + "ss3/subscriptions/5/sensors";
    const std::string systems = apiUrl + "users/7/";
    const auto subscription = [](const std::string& base) {
        return R"({"subscriptions":[{"sid":5,"sStatus":20,"location":{"system":)" + base + "}}]}";
    };
    const std::pair<std::string, std::string> answers[] = {
        {sensors, ""},
        {sensors, "{}"},
        {sensors, R"({"sensors":null})"},
        {sensors, R"({"sensors":[{"serial":"e","name":" "},{"type":16}]})"},
        {systems, subscription(R"({"serial":"B0001234","version":3,"cameras":[{"uuid":"d"},{}]})")},
        {systems, R"({"subscriptions":[null]})"},
        {systems, subscription("null")},
        {systems, subscription(R"({"serial":"B0001234","version":3})")},
        {systems, ""},
        {systems, R"({"subscriptions":null})"},
    };
    for (const auto& [url, answer] : answers) {
        save("control");
        home.Web.Answer(url, kit::Reply(answer));
        home.Run({"add"}, pasted);
        for (const char* device : {R"({"serial":"e","type":5,"name":"Door","hidden":true})",
                                   R"({"serial":"l","type":16})", R"("uuid":"c")",
                                   R"({"uuid":"d","name":"Porch","doorbell":true})"}) {
            EXPECT_PRED_FORMAT2(testing::IsSubstring, device, json::Encode(saved().Systems.at(0)))
                << answer;
        }
    }
}

TEST_F(Driving, ATokenThatCouldNotBeSavedIsNotGivenUpForAnOlderOne) {
    const auto root = Context::Root(home.Clock);
    save("control");
    const auto client = Resume(root, home.World, saved());
    const auto whole = home.AccountsText();
    home.SetAccounts(whole + ",");
    EXPECT_TRUE(api::Sensors(root, *client, 5));
    home.SetAccounts(whole);
    home.Web.Answer(tokenUrl, kit::Reply("", 429));
    for (int time = 0; time < 2; time++) {
        home.Clock.Advance(2h);
        EXPECT_FALSE(api::Sensors(root, *client, 5));
    }
    EXPECT_EQ(client->Token().Refresh, "r1");
}

TEST_F(Driving, ARunningClientLeavesANewerSignInAlone) {
    save("control");
    const auto client = Resume(Context::Root(home.Clock), home.World, saved());
    home.SetAccounts(R"({"simplisafe":[{"user_id":7,"token":{"refresh_token":"newer"}}]})");
    EXPECT_TRUE(api::Sensors(Context::Root(home.Clock), *client, 5));
    EXPECT_EQ(client->Token().Refresh, "r1");
    EXPECT_EQ(saved().Token.Refresh, "newer");
}

TEST_F(Driving, TheCardAsksAgainAfterAFailure) {
    const auto card = home.Card("simplisafe");
    save("read-only");
    EXPECT_EQ(card.Form().at(0).Value, "read-only");
    home.SetAccounts("{}");
    EXPECT_EQ(card.Form().at(0).Value, "control");
    kit::CardFlow flow(card);
    EXPECT_EQ(flow.Submit({{"control", "all"}}), "error: pick what the Home app may do");
    EXPECT_TRUE(flow.Submit({{"control", "arm-only"}}).starts_with("prompt: "));
    EXPECT_EQ(flow.Submit({{"pasted", "what?"}}),
              "error: that doesn't hold a SimpliSafe sign-in code; copy the whole line again");
    EXPECT_EQ(flow.Submit({{"pasted", pasted}}),
              "found: [SimpliSafe 1234 (alarm) Door (Entry Sensor) Smart Lock (Smart Lock) "
              "SimpliSafe Camera (camera) Porch (camera)] | pair: [SimpliSafe Camera Porch]");
    EXPECT_EQ(saved().Control, "arm-only");
    kit::CardFlow again(card);
    again.Submit({});
    again.Submit({{"pasted", pasted}});
    EXPECT_EQ(saved().Control, "arm-only") << "nothing was chosen";
    EXPECT_TRUE(card.Status().starts_with("Already set up: 1 account linked, with 3 devices. "));

    home.Web.Answer(tokenUrl, kit::Reply("", 403));
    EXPECT_TRUE(home.Run({"add"}, pasted)
                    .ends_with("error: SimpliSafe didn't take that sign-in; it may have been used "
                               "already. Start again for a fresh one"));
}

TEST_F(Driving, Pages) {
    save("arm-only");
    const auto pages = home.Row.Pages(home.World);
    std::string text;
    for (const auto& ref : pages.List()) {
        const auto page = pages.Page(ref.Key).value();
        text += Format("{} {} ({}): {};", ref.Key, page.Name, ref.Model, page.What);
        for (const auto& fact : page.Facts) text += " " + fact.Value.substr(0, 12) + ";";
        text += Format(" {} fields\n", page.Form ? page.Form->Fields.size() : 0);
    }
    EXPECT_EQ(text,
              "simplisafe:B0001234 SimpliSafe 1234 (SimpliSafe 3): Alarm (the base station); "
              "B0001234; arm and lock; always, as i; 0 fields\n"
              "simplisafe:B0001234:e Door (Entry Sensor): Door or window sensor; SimpliSafe 1; e; "
              "no; 1 fields\n"
              "simplisafe:B0001234:l Smart Lock (Smart Lock): Lock; SimpliSafe 1; l; arm and lock; "
              "1 fields\n"
              "simplisafe:B0001234:camera:c SimpliSafe Camera (SimpliCam SSOBCM4): Outdoor camera; "
              "SimpliSafe 1; yes; no; 2 fields\n"
              "simplisafe:B0001234:camera:d Porch (Video Doorbell Pro): Video doorbell; "
              "SimpliSafe 1; no, it's wir; 1 fields\n");

    const auto submit = [&](const std::string& device, std::string_view values) {
        return kit::Show(pages.Save("simplisafe:B0001234" + device, json::Parse(values).value()));
    };
    EXPECT_EQ(submit("", "{}"), "the SimpliSafe alarm B0001234 has no choices to save");
    EXPECT_EQ(submit(":k", "{}"), "no SimpliSafe device simplisafe:B0001234:k in accounts.json");
    EXPECT_EQ(submit(":e", "{}"), "ok");
    EXPECT_EQ(submit(":camera:d", R"({"show":false,"save_battery":true})"), "ok");
    const auto system = saved().Systems.at(0);
    EXPECT_FALSE(system.Sensors[0].Hidden);
    EXPECT_EQ(json::Encode(system.Cameras[1]),
              R"({"uuid":"d","name":"Porch","doorbell":true,"hidden":true})");
}

TEST_F(Driving, TheStartLeavesOutWhatIsHiddenAndSavesNewTokens) {
    setenv("TARNWEL_SIMPLISAFE_EVENTS", "ws://127.0.0.1:1", 1);
    save("everything");
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(home.Log.Has("want control, arm-only or read-only; using read-only"));
    ASSERT_EQ(home.Running.Accessories.size(), 2);
    EXPECT_EQ(home.Running.Accessories[1]->AID, home.IDs.AID("simplisafe:B0001234:l"));
    EXPECT_EQ(kit::WriteCharacteristic(*home.Running.Accessories[1], 19, 0), "-70404");
    ASSERT_EQ(home.Running.Cameras.size(), 1);
    EXPECT_EQ(home.Running.Cameras[0].Key, "simplisafe:B0001234:camera:d");
    EXPECT_EQ(home.Health->List().at(0).Name, "SimpliSafe 1234 B0001234");

    EXPECT_TRUE(kit::Eventually([&] { return saved().Token.UserID == 7; }));
    EXPECT_EQ(saved().Token.Refresh, "r1");
    EXPECT_EQ(json::Encode(saved().Systems), chosen);
}

}  // namespace
}  // namespace tarnwel::simplisafe
