/*
 * Sends requests through a whole test page and checks the rules that apply across routes: who is
 * let in, where others are sent, how long a session lasts and which headers come back. Each test
 * builds its own kit::WebPage, so a changed password, clock or file doesn't reach the next one.
 * The first test walks the real table from routes(), so it covers a new route as soon as that is
 * added.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/server/routes.h"
#include "platform/files/files.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::server {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

// "303 /login"
std::string outcome(const http::Response& answer) {
    // A redirect has its target in Location, or in HX-Redirect when htmx asked, as in "204
    // /login". Without either, the bare status is left, such as "401".
    const auto target = answer.Headers.Get("Location") + answer.Headers.Get("HX-Redirect");
    return Format("{}{}{}", answer.Status, target.empty() ? "" : " ", target);
}

TEST(Server, LetsNoStrangerPastAnyRouteThatIsNotMeantToBeOpen) {
    const std::set<std::string_view> open = {
        "GET /static/{name}", "GET /healthz",       "GET /setup",
        "POST /setup",        "GET /login",         "POST /login",
        "POST /hook/{token}", "POST /v1/home/pair", "GET /v1/home/signin",
    };
    kit::WebPage page;
    const auto token = page.Store->AddSender("phone", page.Config.Now())->Token;
    for (const auto& route : routes()) {
        if (open.contains(route.Pattern)) continue;
        const auto words = Words(route.Pattern);
        const bool forApps = words[1].starts_with("/v1/");
        // Placeholders stay in the target as they are: "/timers/{n}/cancel" matches its own
        // pattern, with "{n}" as the value. "/{$}" is replaced because it stands for the bare
        // root.
        http::Request request{.Method = std::string(words[0]),
                              .Target = std::string(words[1] == "/{$}" ? "/" : words[1])};
        // A session doesn't open the apps' routes, nor an app's token the owner's.
        request.Headers = {forApps ? page.Cookie()
                                   : http::Header{"Authorization", "Bearer " + token}};
        // admit has to refuse before it calls ReadBody, so a call to this fails the test whatever
        // the answer is.
        request.FetchBody = [&](size_t) -> Result<std::string> {
            ADD_FAILURE() << route.Pattern << " read a stranger's body";
            return "";
        };
        EXPECT_THAT(outcome(page.Send(request)), MatchesRegex(forApps ? "401" : "303 /login.*"))
            << route.Pattern;
    }
}

TEST(Server, SendsVisitorsWithoutASessionWhereTheyCanGetOne) {
    const http::Header htmx{"HX-Request", "true"};
    // The first target already has "%20", and escaping it again gives "%2520", so one round of
    // unescaping restores the address. In the third, Referer names the page with the form, and its
    // path and query alone are kept. The polls get no "next".
    const struct {
        http::Request request;
        const char* want;
    } cases[] = {
        {{"GET", "/settings?a=b%20c&d"}, "303 /login?next=%2Fsettings%3Fa%3Db%2520c%26d"},
        {{"POST", "/settings"}, "303 /login"},
        {{"POST", "/timers/2/cancel", {{"Referer", "https://box:8750/?range=1"}}},
         "303 /login?unsaved=1&next=%2F%3Frange%3D1"},
        {{"GET", "/part/logs", {htmx}}, "204 /login"},
        {{"GET", "/part/logs", {htmx, {"HX-Boosted", "true"}}}, "303 /login"},
        {{"GET", "/part/logs", {htmx, {"HX-History-Restore-Request", "true"}}}, "303 /login"},
    };
    kit::WebPage page;
    for (const auto& c : cases) EXPECT_EQ(outcome(page.Send(c.request)), c.want);

    EXPECT_THAT(kit::TextOf(page.Get("/login?unsaved=1")), HasSubstr("nothing was saved"));

    // refusal asks NeedsPassword before it looks at the cookie, as there is nothing to sign in to
    // yet. "/login" is open and skips refusal, so its handler has to redirect by itself.
    kit::WebPage fresh(kit::WebPage::State::New);
    EXPECT_EQ(outcome(fresh.Get("/settings")), "303 /setup") << "even with a valid cookie";
    EXPECT_EQ(outcome(fresh.Get("/login")), "303 /setup");
}

TEST(Server, PagesKeepASessionAliveAndPollsDoNot) {
    kit::WebPage page;
    auto cookie = page.Cookie();
    const auto visitAfter = [&](Duration time, const char* target) {
        page.Clock.Advance(time);
        const auto answer = page.Send({.Target = target, .Headers = {cookie}});
        const auto set = answer.Headers.Get("Set-Cookie");
        if (!set.empty()) cookie.Value = set.substr(0, set.find(';'));
        return answer.Status;
    };
    // The first visit renews the session at minute 50. The two polls at minute 100 are answered
    // but renew nothing, even with the "p" written as "%70", so at minute 110 the session is 60
    // minutes old and has ended. Had either poll renewed it, the last visit would get 200.
    EXPECT_EQ(visitAfter(50min, "/settings"), 200);
    EXPECT_EQ(visitAfter(50min, "/part/logs"), 200);
    EXPECT_EQ(visitAfter(0min, "/%70art/logs"), 200);
    EXPECT_EQ(visitAfter(10min, "/settings"), 303);
}

TEST(Server, AVisitorWhoIsShutOutDuringAnUploadChangesNothing) {
    kit::WebPage page;
    const auto token = page.Store->AddSender("phone", page.Config.Now())->Token;
    const auto slowly = [&](http::Request request) {
        // Runs inside ReadBody, after admit's first check has passed. The new password ends the
        // token and the session, so the second check is the one that must refuse. The body is
        // copied into the lambda because the request is moved away below.
        request.FetchBody = [&, body = request.Body](size_t) -> Result<std::string> {
            TRY(page.Store->SetPassword("another password"));
            return body;
        };
        return page.Send(std::move(request));
    };

    const auto home =
        slowly({"PUT", "/v1/home", {{"Authorization", "Bearer " + token}}, R"({"version":1})"});
    EXPECT_EQ(outcome(home), "401");
    EXPECT_EQ(page.Home.View(page.Config.Now()).SenderID, "");

    const http::Header form{"Content-Type", std::string(http::FormContentType)};
    const auto settings = slowly({"POST",
                                  "/settings",
                                  {page.Cookie(), form},
                                  "name=Mine&timers=1&alerts=1&dates=1&bridge-port=1"});
    EXPECT_EQ(outcome(settings), "303 /login");
    // admit makes the renewed cookie before its second check, so a refused answer must not hand it
    // out.
    EXPECT_FALSE(settings.Headers.Has("Set-Cookie"));
    EXPECT_FALSE(files::Exists(page.Folder / SettingsFile));
}

TEST(Server, TellsOfANewerVersionUnlessTheDailyCheckIsOff) {
    constexpr auto banner = "Version 1.1 of the helper is out. This is 1.0.";
    kit::WebPage page;
    page.Config.Update = [] {
        return UpdateInfo{.Current = "1.0", .Latest = "1.1", .Newer = true};
    };
    EXPECT_THAT(kit::TextOf(page.Get("/account")), HasSubstr(banner));
    EXPECT_THAT(kit::TextOf(page.Get("/login")), Not(HasSubstr(banner)));
    EXPECT_THAT(kit::TextOf(page.Get("/settings")), Not(HasSubstr(banner)));
    page.Folder.Write(SettingsFile, R"({"check_updates":false})");
    EXPECT_THAT(kit::TextOf(page.Get("/account")), Not(HasSubstr(banner)));
}

TEST(Server, SendsSecurityHeadersWithEveryAnswerAndLetsOnlyStaticFilesBeKept) {
    const struct {
        std::string target;
        int status;
        const char* type;
        const char* caching;
    } cases[] = {
        {look::AssetAddress("app.css"), 200, "text/css; charset=utf-8", "max-age=3600"},
        {"/static/htmx.min.js", 200, "text/javascript; charset=utf-8", "max-age=3600"},
        {"/static/..%2Fui.json", 404, "text/plain; charset=utf-8", "no-store"},
        {"/healthz", 200, "text/plain; charset=utf-8", "no-store"},
        {"/login", 200, "text/html; charset=utf-8", "no-store"},
        {"/nothing", 404, "text/plain; charset=utf-8", "no-store"},
    };
    kit::WebPage page;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.target);
        const auto answer = page.Send({.Target = c.target});
        EXPECT_EQ(answer.Status, c.status);
        EXPECT_EQ(answer.Headers.Get("Content-Type"), c.type);
        // Exactly one value: a page's own Cache-Control takes the place of the default and doesn't
        // join it.
        EXPECT_THAT(answer.Headers.All("Cache-Control"), testing::ElementsAre(c.caching));
        EXPECT_THAT(answer.Headers.Get("Content-Security-Policy"), HasSubstr("script-src 'self';"));
    }
}

}  // namespace
}  // namespace tarnwel::ui::server
