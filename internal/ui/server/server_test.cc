#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/ui/look/assets.h"
#include "internal/ui/server/routes.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::server {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::MatchesRegex;

// "303 /login"
std::string outcome(const http::Response& answer) {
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
    site all(page.Config);
    for (const auto& route : routes(all)) {
        if (open.contains(route.Pattern)) continue;
        const auto words = Words(route.Pattern);
        const bool forApps = words[1].starts_with("/v1/");
        http::Request request{.Method = std::string(words[0]),
                              .Target = std::string(words[1] == "/{$}" ? "/" : words[1])};
        // Neither kind of proof counts for the other's routes.
        request.Headers = {forApps ? page.Cookie()
                                   : http::Header{"Authorization", "Bearer " + token}};
        request.FetchBody = [&](size_t) -> Result<std::string> {
            ADD_FAILURE() << route.Pattern << " read a stranger's body";
            return "";
        };
        EXPECT_THAT(outcome(page.Send(request)), MatchesRegex(forApps ? "401" : "303 /login.*"))
            << route.Pattern;
    }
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
        EXPECT_THAT(answer.Headers.All("Cache-Control"), testing::ElementsAre(c.caching));
        EXPECT_THAT(answer.Headers.Get("Content-Security-Policy"), HasSubstr("script-src 'self';"));
    }
}

}  // namespace
}  // namespace tarnwel::ui::server
