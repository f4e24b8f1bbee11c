/*
 * Sends the app's requests to a whole page and checks the answers and what is left in memory, on
 * the disk and in the log. Pair gets a token, which later requests carry in their Authorization
 * header, and Visit tries the cookie that a sign-in gave. Send also notes whether the page fetched
 * the body, which shows if a refusal came before that.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "internal/ui/history/recorder.h"
#include "platform/files/files.h"
#include "platform/json/value.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* aHome = R"({"version":1,"rooms":[{"id":"r","name":"Hall"}],"accessories":[
    {"id":"a","name":"Lamp","room":"r","controls":[{"id":"c","kind":"brightness","value":5}]}]})";
// The first change fits aHome. The second names an accessory that isn't in it, so the answer
// counts 1.
constexpr const char* aChange =
    R"({"version":1,"changes":[{"accessory":"a","control":"c","value":7},{"accessory":"x","reachable":true}]})";

struct CompanionApp : testing::Test {
    CompanionApp() { Page.Config.PairCodes = &Codes; }

    // Declared before Page, whose Config points to it, so it is destroyed after Page.
    home::Codes Codes;
    kit::WebPage Page;
    bool BodyRead = false;  // of the last request

    // The page calls FetchBody when it wants the body, so BodyRead stays false if it refuses
    // sooner. FetchBody ignores the size it is given, so a body that is too long comes back whole.
    http::Response Send(std::string method, std::string target, std::string authorization,
                        const std::string& body = "") {
        BodyRead = false;
        return Page.Send({.Method = std::move(method),
                          .Target = std::move(target),
                          .Headers = {{"Authorization", std::move(authorization)}},
                          .FetchBody = [&](size_t) -> Result<std::string> {
                              BodyRead = true;
                              return body;
                          }});
    }
    static std::string Show(const http::Response& answer) {
        return Format("{} {}", answer.Status, Trim(answer.Body));
    }
    std::string AskToPair(const std::string& body) {
        return Show(Send("POST", "/v1/home/pair", "", body));
    }

    // Gives the app's Authorization header.
    std::string Pair(std::string_view name) {
        const auto answer = Send("POST", "/v1/home/pair", "",
                                 Format(R"({{"password":"correct horse","name":"{}"}})", name));
        return "Bearer " +
               json::Decode<std::map<std::string, json::Value>>(answer.Body)->at("token").Text();
    }
    // Passes a Set-Cookie value back unchanged. 200 means that the session holds, 303 that it
    // doesn't.
    http::Response Visit(const std::string& cookie) {
        return Page.Send({.Target = "/logs", .Headers = {{"Cookie", cookie}}});
    }
    // This looks in memory and FileHoldsHome on the disk; forgetting a home has to clear both.
    bool HoldsHome() { return Page.Home.Latest("a", "c").has_value(); }
    bool FileHoldsHome() {
        return history::ReadGraphs(Page.Folder / "graphs.json.gz").value().Home.has_value();
    }
};

TEST_F(CompanionApp, PairsOnlyWithAProofAndAName) {
    const auto named = [](const std::string& name) {
        return R"({"password":"correct horse","name":")" + name + R"("})";
    };
    // Spaces after the JSON bring the body to an exact size without changing what it says. `size`
    // must be at least that of named("a"), or the subtraction wraps around.
    const auto padded = [&](size_t size) {
        return named("a") + std::string(size - named("a").size(), ' ');
    };
    const std::string badName = R"(400 {"error":"the name must be 1 to 64 bytes on one line"})";
    const std::string badCode = R"(401 {"error":"that isn't the code written over Matter)";
    // The order matters at the end: CODE uses up the one code offered, so the same code fails in
    // the last case. The three wrong proofs stay under the five that block a client in the next
    // test.
    const struct {
        std::string body;
        std::string want;
    } cases[] = {
        {named(std::string(64, 'n')), R"(200 {"id":")"},
        {named(std::string(65, 'n')), badName},
        {named(R"(a\nb)"), badName},
        {padded(4096), "200"},
        {padded(4097), R"(413 {"error":"over 4096 bytes"})"},
        {"{", R"(400 {"error":")"},
        {R"({"password":"wrong"})", R"(401 {"error":"that isn't the web page's password"})"},
        {R"({"code":"wrong","password":"correct horse"})", badCode},
        {R"({"CODE":"from the home","name":"  ","more":1})", "200"},
        {R"({"code":"from the home"})", badCode},
    };
    Codes.Offer("from the home", Page.Clock.Now().Mono);
    for (const auto& c : cases) EXPECT_THAT(AskToPair(c.body), StartsWith(c.want)) << c.body;
    EXPECT_THAT(
        Page.Logged(),
        HasSubstr(
            R"(ui: paired "Pendrake app" from 192.168.1.50 to send the home, with a code from the home)"));
}

// {} is an empty password, so five of them are five wrong attempts. After that even the right
// password is refused, and a minute later 841 seconds of the wait remain.
TEST_F(CompanionApp, RefusesToPairBeforeItReadsTheBody) {
    for (int i = 0; i < 5; i++) EXPECT_THAT(AskToPair("{}"), StartsWith("401"));
    Page.Clock.Advance(60s);
    const auto blocked = Send("POST", "/v1/home/pair", "", R"({"password":"correct horse"})");
    EXPECT_EQ(Show(blocked), R"(429 {"error":"too many wrong passwords; try again later"})");
    EXPECT_EQ(blocked.Headers.Get("Retry-After"), "841");
    EXPECT_FALSE(BodyRead);

    // Without a password the 409 comes before the limiter is asked, so a client that is still
    // blocked sees this and not 429.
    ASSERT_TRUE(Reset(Page.Folder / StoreFile));
    EXPECT_EQ(AskToPair("{}"), R"(409 {"error":"set the web page's password first"})");
    EXPECT_FALSE(BodyRead);
}

TEST_F(CompanionApp, TakesAHomeOnlyWithItsExactToken) {
    const auto bearer = Pair("Phone");
    const auto token = bearer.substr(7);
    // No header, the token alone, the scheme in lower case and one letter too many: each is
    // refused before the body is read.
    for (const auto& wrong : {std::string(), token, "bearer " + token, bearer + "x"}) {
        EXPECT_EQ(Show(Send("PUT", "/v1/home", wrong, aHome)),
                  R"(401 {"error":"unauthorized: pair again"})");
        EXPECT_FALSE(BodyRead);
    }
    EXPECT_EQ(Send("PUT", "/v1/home", bearer, aHome).Status, 204);
    EXPECT_THAT(Page.Logged(),
                HasSubstr(R"(the home from "Phone": 1 room, 1 accessory, 1 KB of 2048)"));
    // A refused home doesn't replace the one that is held.
    EXPECT_EQ(Send("PUT", "/v1/home", bearer, R"({"version":2})").Status, 400);
    EXPECT_TRUE(HoldsHome());
}

// Being paired isn't enough: the phone is refused before it has sent a home, and the Mac while the
// phone's is held. The accepted change takes the value from 5 to 7.
TEST_F(CompanionApp, ChangesCountOnlyFromTheAppWhoseHomeIsHeld) {
    const auto phone = Pair("Phone");
    const auto mac = Pair("Mac");
    const std::string notYours = R"x(409 {"error":"send the whole home first (PUT /v1/home)"})x";
    EXPECT_EQ(Show(Send("POST", "/v1/home/changes", phone, aChange)), notYours);
    Send("PUT", "/v1/home", phone, aHome);
    EXPECT_EQ(Show(Send("POST", "/v1/home/changes", mac, aChange)), notYours);
    EXPECT_EQ(Show(Send("POST", "/v1/home/changes", phone, aChange)), R"(200 {"applied":1})");
    EXPECT_EQ(Page.Home.Latest("a", "c")->Number, 7);
}

// However a pairing ends, its token, its browser sessions and its home must go with it. Pairing
// again under the same name replaces the old pairing, eight more pairings push it out, and setting
// a password ends it even if the password is the same as before.
TEST_F(CompanionApp, LosesItsHomeAndItsBrowserSessionWithThePairing) {
    const struct {
        const char* name;
        std::function<void(const std::string& bearer)> end;
    } cases[] = {
        {"unpaired",
         [&](const auto& bearer) {
             EXPECT_EQ(Send("DELETE", "/v1/home/pair", bearer).Status, 204);
         }},
        {"replaced", [&](const auto&) { Pair("Phone"); }},
        {"pushed out",
         [&](const auto&) {
             for (int i = 0; i < 8; i++) Pair(std::to_string(i));
         }},
        {"a new password",
         [&](const auto&) {
             Page.Post("/account", {{"action", "password"},
                                    {"current", "correct horse"},
                                    {"password", "correct horse"},
                                    {"confirm", "correct horse"}});
         }},
    };
    for (const auto& c : cases) {
        const auto bearer = Pair("Phone");
        Send("PUT", "/v1/home", bearer, aHome);
        const auto opened = Send("GET", "/v1/home/signin", bearer).Headers.Get("Set-Cookie");
        // The answer to this visit may carry a renewed cookie, which must end with the pairing
        // too.
        const auto visited = Visit(opened);
        // Another app comes and goes first, which must not touch the phone's home or session.
        Send("DELETE", "/v1/home/pair", Pair("Mac"));
        // Without this, the checks after c.end could pass because nothing had been held at all.
        ASSERT_TRUE(HoldsHome() && FileHoldsHome()) << c.name;
        ASSERT_EQ(Visit(opened).Status, 200) << c.name;
        c.end(bearer);
        EXPECT_EQ(Visit(opened).Status, 303) << c.name;
        EXPECT_EQ(Visit(visited.Headers.Get("Set-Cookie")).Status, 303) << c.name << ", renewed";
        EXPECT_FALSE(HoldsHome()) << c.name;
        EXPECT_FALSE(FileHoldsHome()) << c.name;
        EXPECT_EQ(Send("PUT", "/v1/home", bearer, aHome).Status, 401) << c.name;
    }
}

TEST_F(CompanionApp, CanUnpairButNotPairWithoutADisk) {
    const auto phone = Pair("Phone");
    const auto mac = Pair("Mac");
    const auto macID = Page.Store->Senders().back().ID;
    // From here on no pairing can be saved, but homes are still taken.
    ASSERT_TRUE(files::RemoveTree(Page.Folder.Path()));
    const std::string unsaved = R"(500 {"error":"couldn't save"})";
    EXPECT_EQ(AskToPair(R"({"password":"correct horse"})"), unsaved);

    ASSERT_EQ(Send("PUT", "/v1/home", phone, aHome).Status, 204);
    // The app is told that the save failed, yet its pairing and its home are gone.
    EXPECT_EQ(Show(Send("DELETE", "/v1/home/pair", phone)), unsaved);
    EXPECT_FALSE(HoldsHome());

    ASSERT_EQ(Send("PUT", "/v1/home", mac, aHome).Status, 204);
    EXPECT_EQ(Show(Page.Post("/home/apps/" + macID + "/unpair")), "500 couldn't save");
    EXPECT_FALSE(HoldsHome());
    EXPECT_THAT(Page.Store->Senders(), testing::IsEmpty());
}

TEST_F(CompanionApp, OpensThePageSignedIn) {
    const auto bearer = Pair("Phone");
    // A `next` that leads to another host becomes /, with or without a good token. A bad token
    // leads to the login page, which gets the escaped target.
    const struct {
        std::string authorization;
        std::string next;
        const char* want;
        bool signedIn;
    } cases[] = {
        {bearer, "%2Flogs%3Fq%3Da", "/logs?q=a", true},
        {bearer, "//evil.example", "/", true},
        {"Bearer wrong", "/logs", "/login?next=%2Flogs", false},
        {"", "https://evil.example", "/login?next=%2F", false},
    };
    for (const auto& c : cases) {
        const auto answer = Send("GET", "/v1/home/signin?next=" + c.next, c.authorization);
        EXPECT_EQ(answer.Headers.Get("Location"), c.want);
        EXPECT_EQ(Visit(answer.Headers.Get("Set-Cookie")).Status == 200, c.signedIn) << c.next;
    }
}

TEST_F(CompanionApp, GetsNoSessionIfThePasswordChangesMeanwhile) {
    // AppSignIn logs this line after it has found the pairing and before it makes the session, so
    // the password changes just between the two. If the line moved, this test would no longer
    // cover that gap.
    Page.Config.Logf = [&](const std::string& line) {
        if (line.find("opened") != line.npos) (void)Page.Store->SetPassword("another password");
    };
    const auto cookie = Send("GET", "/v1/home/signin", Pair("Phone")).Headers.Get("Set-Cookie");
    EXPECT_EQ(Visit(cookie).Status, 303);
}

}  // namespace
}  // namespace tarnwel::ui::pages
