/*
 * Runs the camera setup against a fake camera, a fake web client and a fake clock. A `world` holds
 * all three, and its `logins` script decides how each new connection's login ends. Tests compare a
 * one-line result, the web commands in order and the number of requests over the camera's own
 * protocol. The two sides report different names, \"Door\" over the own protocol and \"Yard\" over
 * the web, so the result shows which path Run took.
 */
#include "internal/drivers/reolink/setup/setup.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"
#include "tests/kit/http.h"

namespace tarnwel::reolink::setup {
namespace {

using namespace std::chrono_literals;
using protocol::FakeCamera;
namespace command = protocol::command;
namespace status = protocol::status;

const net::Address address = *net::Address::Parse("192.168.1.9");
const std::string uid = "95270000ABCDEFGH";
const std::string httpsLogin = "https://192.168.1.9/api.cgi?cmd=Login";
const std::string password(FakeCamera::Password);
// Looked for in a login's document to tell whether that login used `password`.
constexpr std::string_view hashOfPassword = "D36532135613201615A99E2A924C928";

// A camera with Wi-Fi that is still on its cable. `logins` has the status of each connection's
// login.
struct world {
    // Sets up a camera on which everything succeeds. Tests then replace single answers before they
    // call `run`.
    explicit world(std::deque<uint16_t> statuses) : logins(std::move(statuses)) {
        for (const auto each : {command::Logout, command::SetPort, command::SetUser}) {
            camera.Answer(each, status::Ok);
        }
        // The fake knows the key of only one password.
        camera.On[command::Version] = [this](const FakeCamera::Request& to) {
            const auto text = FakeCamera::Document(
                "<name>Door</name><type>E1</type><serialNumber>7</serialNumber>");
            // The latest login counts, since Run may have tried another password before. There
            // must have been a login, because back() needs a non-empty list.
            const auto login = camera.Requests(command::Login).back().Document;
            // Run asks a camera that took a non-empty password to prove that it knows it. With
            // `knowsPassword` false the answer is never sealed, which is how the fake plays a
            // device that accepts any login.
            const bool sealed = knowsPassword && login.find(hashOfPassword) != std::string::npos;
            camera.Send(to.Command, to.ID, status::Ok,
                        sealed ? FakeCamera::Sealed(text) : Copy(AsBytes(text)));
        };
        answer("", "{}");
        answer("Login", R"({"Token":{"name":"t"}})");
        // The empty model must not replace the \"E1\" from the camera's own protocol, while the
        // name replaces \"Door\". Hence \"Yard E1\" in the results.
        answer("GetDevInfo", R"({"DevInfo":{"model":"","name":"Yard","wifi":1}})");
        // A radio together with an active link that isn't Wi-Fi is what makes Run send SetWifi.
        answer("GetLocalLink", R"({"LocalLink":{"activeLink":"LAN"}})");
    }

    // Registers the answer under both schemes, so a test of plain HTTP gets the same replies. A
    // `code` other than 0 makes it a refusal.
    void answer(const std::string& name, std::string_view value, int code = 0) {
        for (const std::string scheme : {"https", "http"}) {
            web.Answer(scheme + "://192.168.1.9/api.cgi?cmd=" + name,
                       kit::Reply(Format(R"([{{"code":{},"value":{}}}])", code, value)));
        }
    }

    // Passes State::New in every case, so Run tries the empty password first. A camera that
    // already has its password therefore needs Unauthorized and then Ok at the front of `logins`.
    std::string run() {
        const auto set =
            Run(context, {address}, State::New, password, {"Haus", "geheim 12"}, network);
        if (!set) return set.error().Text();
        // Without a web API the scheme is empty, and the text ends in \"over \" with a trailing
        // space.
        return Format("{} {} over {}{}{}", set->Name, set->Model, set->Scheme,
                      set->WiFiSet ? ", Wi-Fi set" : "", set->Unproven ? "nothing, unproven" : "");
    }

    std::string webCommands() const {
        std::string names;
        for (const auto& request : web.Requests()) {
            names += Format("{} ", Split(Split(request.Url, '=').at(1), '&').at(0));
        }
        return std::string(Trim(names));
    }

    // Must be declared before `context`, which is built from it.
    kit::FakeClock clock;
    Scope context{Context::Root(clock)};
    std::deque<uint16_t> logins;
    FakeCamera camera;
    bool knowsPassword = true;  // false: it accepts any
    kit::FakeClient web;
    // The functions in here and in `camera` capture `this`, so a world must stay where it was
    // made.
    const Network network{
        .Dial = [this](const Context&, const Target&) -> Result<std::unique_ptr<Stream>> {
            // An unexpected connection fails with an error that isn't a password refusal, so
            // SignIn stops there and the test notices. Statuses left over go unnoticed.
            if (logins.empty()) return Error("one connection too many");
            camera.LoginStatus = logins.front();
            logins.pop_front();
            return camera.Connect();
        },
        .HTTP = &web,
    };
};

TEST(Probe, FindsHowFarACameraIsSetUp) {
    const struct {
        std::deque<uint16_t> logins;
        Passwords tried;
        State want;
        const char* name;
        // Makes the camera offer a newer login. A refusal then means Account instead of Locked,
        // but a later password that works still gives Password.
        bool newer = false;
    } cases[] = {
        {{status::Ok}, {"", password}, State::New, "Door"},
        {{status::Unauthorized, status::Ok}, {"", password}, State::Password, "Door"},
        {{status::Unauthorized, status::Refused}, {"", password}, State::Locked, ""},
        {{status::Unauthorized}, {""}, State::Locked, ""},
        {{406}, {"", password}, State::NoLogin, ""},
        {{status::Unauthorized, status::Ok}, {"", password}, State::Password, "Door", true},
        {{status::Unauthorized, status::Unauthorized}, {"", password}, State::Account, "", true},
    };
    for (const auto& c : cases) {
        // The world takes a copy of the script, so using it up leaves the table unchanged.
        world w(c.logins);
        if (c.newer) w.camera.Offer += "<sigVer>v3</sigVer>";
        const auto found = Probe(w.context, {address}, c.tried, w.network);
        ASSERT_TRUE(found) << found.error();
        EXPECT_EQ(found->State, c.want);
        EXPECT_EQ(found->Name, c.name);
        // Only a successful sign-in is logged out, and the name is empty exactly in the cases
        // without one.
        EXPECT_EQ(w.camera.Requests(command::Logout).size(), found->Name.empty() ? 0U : 1U);
    }
}

TEST(Run, GivesANewCameraItsPasswordAndWiFi) {
    // One status is enough, because the password is set over the web and no second connection
    // follows.
    world w({status::Ok});
    EXPECT_EQ(w.run(), "Yard E1 over https, Wi-Fi set");
    // One request each for HTTPS, HTTP, RTSP and ONVIF.
    EXPECT_EQ(w.camera.Requests(command::SetPort).size(), 4U);
    std::string bodies;
    for (const auto& request : w.web.Requests()) bodies += request.Body + '\n';
    // The order matters: sign in with the empty password, change it, prove the new one with
    // another login, and read the details before deciding on the Wi-Fi.
    EXPECT_EQ(
        bodies,
        R"([{"action":0,"cmd":"Login","param":{"User":{"Version":"0","password":"","userName":"admin"}}}]
[{"action":0,"cmd":"ModifyUser","param":{"User":{"newPassword":"secret12","oldPassword":"","userName":"admin"}}}]
[{"action":0,"cmd":"Login","param":{"User":{"Version":"0","password":"secret12","userName":"admin"}}}]
[{"action":0,"cmd":"GetDevInfo","param":{}}]
[{"action":0,"cmd":"GetLocalLink","param":{}}]
[{"action":0,"cmd":"SetWifi","param":{"Wifi":{"password":"geheim 12","ssid":"Haus"}}}]
[{"action":0,"cmd":"Logout","param":{}}]
)");
}

// The camera already has the password from an earlier run, so ModifyUser appears in none of the
// cases. A wrong certificate ends the run after one login, while a refused SetPort is ignored.
TEST(Run, ContinuesAFailedRun) {
    const struct {
        std::function<void(world&)> prepare;
        const char* want;
        const char* commands;
    } cases[] = {
        {[](world& w) { w.answer("GetLocalLink", R"({"LocalLink":{"activeLink":"WiFi"}})"); },
         "Yard E1 over https", "Login GetDevInfo GetLocalLink Logout"},
        {[](world& w) { w.web.Answer(httpsLogin, tls::ErrCertificate); },
         "reolink: the camera's web API: reolink: Login: couldn't reach the camera", "Login"},
        {[](world& w) { w.answer("SetWifi", "null", 1); },
         "reolink: giving the camera the Wi-Fi: reolink: SetWifi: camera refused the request (0)",
         "Login GetDevInfo GetLocalLink SetWifi Logout"},
        {[](world& w) {
             w.web.Handle("https://192.168.1.9/api.cgi?cmd=GetDevInfo", [&](auto&&...) {
                 // Cancels in the middle of reading the details. Run must then report the
                 // cancellation and not take the camera for one without Wi-Fi, and it still logs
                 // out.
                 w.context.Cancel();
                 return Result<http::Response>(ErrCancelled);
             });
         },
         "cancelled", "Login GetDevInfo Logout"},
        {[](world& w) { w.camera.Answer(command::SetPort, 500); }, "Yard E1 over https, Wi-Fi set",
         "Login GetDevInfo GetLocalLink SetWifi Logout"},
    };
    for (const auto& c : cases) {
        world w({status::Unauthorized, status::Ok});
        c.prepare(w);
        EXPECT_EQ(w.run(), c.want);
        EXPECT_EQ(w.webCommands(), c.commands) << c.want;
        // This is the logout over the camera's own protocol, which comes before the web steps and
        // so happens even if they fail.
        EXPECT_EQ(w.camera.Requests(command::Logout).size(), 1U) << c.want;
    }
}

TEST(Run, GoesOnWithoutAWebAPIThatRefusesThePassword) {
    const struct {
        const char* name;
        // In the first case the three logins are the empty password, the same again after the web
        // refused it, and the new password as proof. In the second, the web had already changed
        // the password, so the second login is made with the new one and nothing is left to set.
        std::deque<uint16_t> logins;
        std::string refusedLogin;  // the password in the web request
        const char* commands;
        size_t changes;  // of the password, over the camera's own protocol
        bool knowsPassword = true;
    } cases[] = {
        {"always", {status::Ok, status::Ok, status::Ok}, "", "Login", 1},
        {"the new one", {status::Ok, status::Ok}, password, "Login ModifyUser Login", 0},
        {"of a camera set up before",
         {status::Unauthorized, status::Ok, status::Ok},
         password,
         "Login",
         0},
        {"and gives it to nobody who accepts any login",
         {status::Unauthorized, status::Ok},
         "",
         "",
         0,
         false},
    };
    for (const auto& c : cases) {
        world w(c.logins);
        w.knowsPassword = c.knowsPassword;
        w.web.Handle(httpsLogin, [&](const Context&, const http::ClientRequest& request) {
            // The quotes make the match exact. Without them, an empty `refusedLogin` would be
            // found in every body.
            const bool refused = request.Body.find(Format("\"password\":\"{}\"", c.refusedLogin)) !=
                                 std::string::npos;
            return Result<http::Response>(kit::Reply(
                refused ? R"([{"code":1}])" : R"([{"code":0,"value":{"Token":{"name":"t"}}}])"));
        });
        EXPECT_EQ(w.run(), c.knowsPassword ? "Door E1 over " : "Door E1 over nothing, unproven")
            << c.name;
        EXPECT_EQ(w.webCommands(), c.commands) << c.name;
        // Counts only changes over the camera's own protocol; a ModifyUser over the web isn't
        // among them.
        EXPECT_EQ(w.camera.Requests(command::SetUser).size(), c.changes) << c.name;
    }
}

// A device that refuses HTTPS for a moment mustn't get the passwords over plain HTTP.
TEST(Run, TriesTheWebPortsEightTimesAndPlainHTTPOnlyInTheLastTwo) {
    const struct {
        std::function<void(world&)> prepare;
        const char* want;
        const char* commands;
        // Run pauses after each failed pass but the last. Passes 1 to 6 make one login each, and
        // passes 7 and 8 make two, which gives 10 logins and 7 pauses. If plain HTTP works in pass
        // 7, that is 8 logins and 6 pauses. Three timeouts end it after 2 pauses.
        size_t pauses;
        bool isNew = false;
    } cases[] = {
        // A camera without a web API.
        {[](world& w) { w.answer("Login", "{}"); }, "Door E1 over ",
         "Login Login Login Login Login Login Login Login Login Login", 7},
        {[](world& w) { w.answer("Login", "{}"); }, "Door E1 over ",
         "Login Login Login Login Login Login Login Login Login Login", 7, true},
        {[](world& w) { w.web.Answer(httpsLogin, Error("refused")); },
         "Yard E1 over http, Wi-Fi set",
         "Login Login Login Login Login Login Login Login GetDevInfo GetLocalLink SetWifi Logout",
         6},
        // HTTPS that takes requests but never answers.
        {[](world& w) { w.web.Answer(httpsLogin, ErrTimeout); }, "Door E1 over ",
         "Login Login Login", 2, true},
    };
    for (const auto& c : cases) {
        // The third status is for the sign-in after the web API was given up, with the proof of a
        // new password taking the last one. The case where plain HTTP works leaves it unused.
        world w({c.isNew ? status::Ok : status::Unauthorized, status::Ok, status::Ok});
        c.prepare(w);
        // Run blocks this thread while it sleeps, so another one has to move the clock.
        const Thread time("time", [&] {
            for (size_t pass = 1; pass <= c.pauses; pass++) {
                ASSERT_TRUE(w.web.AwaitRequests(pass));
                // The timer must exist before the clock moves, or the advance would be lost and
                // Run would sleep on.
                w.clock.AwaitTimer(2s);
                w.clock.Advance(2s);
            }
        });
        EXPECT_EQ(w.run(), c.want);
        EXPECT_EQ(w.webCommands(), c.commands);
        EXPECT_EQ(w.camera.Requests(command::SetUser).size(), c.isNew ? 1U : 0U);
    }
}

TEST(Run, ChecksABatteryCamerasNewPasswordWithALogin) {
    const struct {
        std::deque<uint16_t> logins;
        const char* at;
        const char* want;
        size_t changes;
    } cases[] = {
        {{status::Ok, status::Ok}, "192.168.1.9", "Door", 1},
        {{status::Unauthorized, status::Ok}, "169.254.1.9", "Door", 0},
        {{status::Ok, status::Unauthorized},
         "192.168.1.9",
         "reolink: the camera didn't take the new password: reolink: the camera already has a "
         "password",
         1},
        {{}, "8.8.8.8", "reolink: choose a camera on the home network", 0},
    };
    for (const auto& c : cases) {
        world w(c.logins);
        // The UID makes this a battery camera, so Run stays with the camera's own protocol and
        // never uses the web client.
        const auto set = setup::Run(w.context, {*net::Address::Parse(c.at), uid}, State::New,
                                    password, {}, w.network);
        EXPECT_EQ(set ? set->Name : set.error().Text(), c.want);
        EXPECT_EQ(w.camera.Requests(command::SetUser).size(), c.changes);
        // The public address is rejected before any connection is made, so there is no last login
        // to look at below.
        if (c.logins.empty()) continue;
        // The last login must have used the new password, whether it was the proof after a change
        // or the sign-in that found it already set.
        EXPECT_NE(w.camera.Requests(command::Login).back().Document.find(hashOfPassword),
                  std::string::npos);
    }
}

}  // namespace
}  // namespace tarnwel::reolink::setup
