/*
 * Sends requests straight to the API's handler, without a network, and compares the status and
 * body as one string. Each test gets a fresh simulated home with three timers, one alert and one
 * date range. Besides the answers, the tests check what the home recorded: a save, and the changed
 * attributes as endpoint:attribute. A refused request must leave that record empty.
 */
#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

// Shared by the tests below. Ask returns the status, a space and the trimmed body, so a success
// without a body reads "204 " with the space at its end.
struct Api : testing::Test {
    std::string Ask(const std::string& method, const std::string& target,
                    const std::string& body = "",
                    const std::string& authorization = " Bearer key ") {
        // The default authorization has spaces around it, so each call that relies on it also
        // shows that these are tolerated.
        const auto response =
            Handle(Context::Root(Home.Clock), {.Method = method,
                                               .Target = target,
                                               .Headers = {{"Authorization", authorization}},
                                               .Body = body});
        return Format("{} {}", response.Status, Trim(response.Body));
    }

    Trial Home{{.Timers = 3, .Alerts = 1, .Dates = 1}};
    // Must stay below Home: members are initialized in the order of their declaration, and the
    // handler refers to the helper inside Home.
    http::Handler Handle = Home.Own->Handler("key");
};

TEST_F(Api, AsksForItsToken) {
    // Covers a missing scheme, a missing token, a wrong token of the same length, a longer one
    // that begins with the right one, and another scheme.
    for (const char* wrong : {"", "key", "Bearer", "Bearer kex", "Bearer key2", "Basic key"}) {
        // The path doesn't exist, yet the answer is 401 and not 404, because the token is checked
        // before the routing.
        EXPECT_EQ(Ask("GET", "/v1/nothing", "", wrong), R"(401 {"error":"unauthorized"})") << wrong;
    }
    EXPECT_EQ(Ask("GET", "/v1/nothing").substr(0, 3), "404");
    // With an empty token configured, an equally empty one from the client must not count as a
    // match.
    Handle = Home.Own->Handler("");
    EXPECT_EQ(Ask("GET", "/v1/state", "", "Bearer "), R"(401 {"error":"unauthorized"})");
}

TEST_F(Api, ChangesSettings) {
    // The cases run in order on one home, so later ones see the settings that earlier ones left.
    // The second sends nothing but the seconds, and the saved state at the end still has the
    // label, random and repeat of the first.
    const struct {
        const char* target;
        std::string body;
        const char* want;
        const char* happened;
    } cases[] = {
        {"/v1/timers/1", R"({"seconds":60,"label":"Tea","random":5,"repeat":true})", "204 ",
         "saved, 102:0, 102:4, 102:6, 102:7"},
        {"/v1/timers/1", R"({"seconds":60})", "204 ", "saved, 102:0"},
        {"/v1/timers/1", R"({"seconds":60,"colour":1})", "400 ", ""},
        {"/v1/timers/1", R"({"label":"x"})",
         R"(400 {"error":"duration 0 s is out of range 1 to 604800"})", ""},
        {"/v1/timers/1", R"({"seconds":60,"random":-1})",
         R"(400 {"error":"random -1 s is out of range 0 to 604800"})", ""},
        {"/v1/timers/1", R"({"seconds":60,"label":")" + std::string(65, 'x') + R"("})",
         R"(400 {"error":"label is over 64 bytes"})", ""},
        {"/v1/timers/abc", R"({"seconds":60})", R"(400 {"error":"bad accessory number"})", ""},
        {"/v1/timers/99", R"({"seconds":60})", R"(400 {"error":"no timer 99"})", ""},
        {"/v1/timers/1", "", "400 ", ""},
        {"/v1/timers/1", R"({"seconds":60})" + std::string(4096, ' '),
         R"(400 {"error":"the body is over 4096 bytes"})", ""},
        {"/v1/alerts/1", R"({"message":"Hello"})", "204 ", "saved, 202:1"},
        {"/v1/alerts/2", R"({"message":"Hello"})", R"(400 {"error":"no alert 2"})", ""},
        {"/v1/alerts/1", R"({"message":")" + std::string(257, 'x') + R"("})",
         R"(400 {"error":"message is over 256 bytes"})", ""},
        {"/v1/dates/1", R"({"from":1001,"until":1031})", "204 ", "saved, 301:2, 301:3"},
        {"/v1/dates/1", R"({"from":1001})", R"(400 {"error":"1001 to 0 aren't days as MMDD"})", ""},
    };
    for (const auto& c : cases) {
        // Compares the beginning only, so a bare "400 " accepts whatever message the JSON decoder
        // gives.
        EXPECT_EQ(Ask("PUT", c.target, c.body).find(c.want), 0U) << c.target << " " << c.body;
        EXPECT_EQ(Home.Happened(), c.happened) << c.target << " " << c.body;
    }
    // Holds the accepted values alone. The home's date is October 17, which lies between 1001 and
    // 1031, so the range is already active.
    EXPECT_EQ(
        Home.Saved,
        R"({"timers":{"1":{"seconds":60,"random":5,"repeat":true,"label":"Tea"}},)"
        R"("alerts":{"1":{"message":"Hello"}},"dates":{"1":{"from":1001,"until":1031,"inRange":true,)"
        R"("since":"2026-10-17T19:41:48Z"}}})");
}

TEST_F(Api, ShowsTheState) {
    const std::string counts =
        R"("counts":{"Timers":3,"Alerts":1,"Dates":1,"Numbers":0,"Modes":0,"Counters":0,)"
        R"("Started":0,"Hooks":0,"Weather":0,"Compares":0,"Sensors":0})";
    // Settings that were never made are left out, but `inRange` lists each date range, even one
    // without days.
    EXPECT_EQ(Ask("GET", "/v1/state"), R"(200 {"timers":{},"alerts":{},"dates":{},)" + counts +
                                           R"(,"running":[],"showing":[],"inRange":{"1":false}})");

    Ask("PUT", "/v1/timers/2", R"({"seconds":60,"label":"Tea"})");
    Ask("PUT", "/v1/timers/1", R"({"seconds":90})");
    // Endpoints 102 and 104 are the switches of timers 1 and 2.
    Home.Switch(102, true);
    Home.Switch(104, true);
    Home.Switch(202, true);
    Home.Advance(5s);
    const auto state = *json::Parse(Ask("GET", "/v1/state").substr(4));
    // Timer 2 comes first although it was started second, because it ends sooner. After 5 s, 55 of
    // its 60 seconds are left, and 85 of timer 1's 90.
    EXPECT_EQ(
        json::Encode(state["running"]),
        R"([{"timer":2,"label":"Tea","seconds":60,"left":55,"deadline":"2026-10-17T19:42:48Z"},)"
        R"({"timer":1,"seconds":90,"left":85,"deadline":"2026-10-17T19:43:18Z"}])");
    EXPECT_EQ(json::Encode(state["showing"]), "[1]");

    const auto manifest = *json::Parse(Ask("GET", "/v1/manifest").substr(4));
    EXPECT_EQ(manifest[0]["type"].Text(), "bridge");
    EXPECT_EQ(manifest[1]["kind"].Text(), "timer");
}

TEST_F(Api, CancelsTimers) {
    Ask("PUT", "/v1/timers/1", R"({"seconds":60})");
    // A number out of range and one that can't be parsed get the same answer, while an existing
    // but idle timer gets 409.
    EXPECT_EQ(Ask("POST", "/v1/timers/0/cancel"), R"(404 {"error":"no such timer"})");
    EXPECT_EQ(Ask("POST", "/v1/timers/x/cancel"), R"(404 {"error":"no such timer"})");
    EXPECT_EQ(Ask("POST", "/v1/timers/1/cancel"), R"(409 {"error":"timer 1 isn't running"})");
    Home.Switch(102, true);
    EXPECT_EQ(Ask("POST", "/v1/timers/1/cancel"), "204 ");
    EXPECT_FALSE(Home.IsOn(102));
}

}  // namespace
}  // namespace tarnwel::helper
