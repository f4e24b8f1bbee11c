#include <atomic>
#include <list>

#include "base/thread.h"
#include "internal/drivers/simplisafe/api.h"
#include "internal/drivers/simplisafe/cloud_test.h"

namespace tarnwel::simplisafe {
namespace {

using Cloud = CloudTest;

TEST(SignIn, ChallengeOfRFC7636) {
    EXPECT_EQ(Challenge("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
              "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
}

TEST(SignIn, CodeFrom) {
    constexpr const char* none = "simplisafe: no sign-in code in that";
    const std::pair<const char*, const char*> cases[] = {
        {"Failed to launch 'app://host/callback?code=abc.DEF_123-xyz&state=1' because",
         "abc.DEF_123-xyz"},
        {"app://host/callback?errorcode=1&code=&code=a~b'", "a~b"},
        {" 0123456789abcdef\r\n", "0123456789abcdef"},
        {"0123456789abcde", none},
        {"code=0123456789abcdef", none},
        {"", none},
    };
    for (const auto& [pasted, want] : cases) EXPECT_EQ(kit::Show(CodeFrom(pasted)), want) << pasted;
}

TEST_F(Cloud, Renewal) {
    constexpr const char* renewed =
        R"({"access_token":"a1","refresh_token":"r1","expires_in":3600})";
    const struct {
        const char* name;
        Duration life;
        std::string takes;  // the API answers 401 to any other token
        http::Response grant;
        const char* want;  // tokens of the requests, saved tokens, outcome
    } cases[] = {
        {"fresh", 61s, "a0", {}, "a0 | ok"},
        {"about to expire", 59s, "a1", kit::Reply(renewed), "r0 saved(a1 r1 3600) a1 | ok"},
        {"refused", 1h, "a1", kit::Reply(renewed), "a0 r0 saved(a1 r1 3600) a1 | ok"},
        {"refused twice", 1h, "", kit::Reply(renewed),
         "a0 r0 saved(a1 r1 3600) a1 | simplisafe: sensors: HTTP 401"},
        {"no new refresh token, no end", 0s, "a1",
         kit::Reply(R"({"access_token":"a1","expires_in":9223372036854775807})"),
         "r0 saved(a1 r0 31536000) a1 | ok"},
        {"no token", 0s, "", kit::Reply(" "), "r0 | simplisafe: refresh: no token in the reply"},
        {"signed out", 0s, "", kit::Reply("", 403),
         "r0 | simplisafe: sign-in refresh: HTTP 403 (bad login)"},
    };
    for (const auto& c : cases) {
        std::string story;
        web->Handle(tokenUrl, [&](const Context&, const http::ClientRequest& request) {
            EXPECT_TRUE(request.Headers.Has("Auth0-Client") &&
                        !request.Headers.Has("Authorization"));
            story += json::Parse(request.Body).value()["refresh_token"].Text() + " ";
            return c.grant;
        });
        web->Handle(apiUrl, [&](const Context&, const http::ClientRequest& request) {
            const auto access = request.Headers.Get("Authorization").substr(sizeof "Bearer");
            story += access + " ";
            return kit::Reply(R"({"sensors":[]})", access == c.takes ? 200 : 401);
        });
        const auto save = [&](const Token& token) {
            story += Format("saved({} {} {}) ", token.Access, token.Refresh,
                            (token.Expires - clock.Now().Wall) / 1s);
        };
        Client resumed(root, web, tokenFor(c.life), {.Save = save});
        const auto got = api::Sensors(root, resumed, 1);
        story += "| " + (got ? "ok" : got.error().Text());
        if (!got && BadLogin(got.error())) story += " (bad login)";
        EXPECT_EQ(story, c.want) << c.name;
        EXPECT_FALSE(!got && RateLimited(got.error())) << c.name;
    }
}

TEST_F(Cloud, OneRenewalServesAllCallers) {
    std::atomic<int> renewals = 0;
    web->Handle(tokenUrl, [&](const Context&, const auto&) {
        renewals++;
        return kit::Reply(R"({"access_token":"a1","expires_in":3600})");
    });
    web->Answer(apiUrl, kit::Reply(R"({"sensors":[]})"));
    Client expired(root, web, tokenFor(0s));
    std::list<Thread> callers;
    for (int i = 0; i < 8; i++) {
        callers.emplace_back("caller", [&] { EXPECT_TRUE(api::Sensors(root, expired, 1)); });
    }
    callers.clear();
    EXPECT_EQ(renewals, 1);
}

TEST_F(Cloud, ARefusedSignInIsNotRetriedUntilAPersonSignsInAgain) {
    web->Handle(tokenUrl, [&](const Context&, const http::ClientRequest& request) {
        const bool isNew = request.Body.find("r1") != std::string::npos;
        return kit::Reply(R"({"access_token":"a1","expires_in":3600})", isNew ? 200 : 403);
    });
    web->Answer(apiUrl, kit::Reply(R"({"sensors":[]})"));
    Token saved = tokenFor(0s);
    Client client(root, web, saved, {.Load = [&] { return saved; }});
    for (const Duration end = 24h; clock.Now().Mono < MonoTime(1h) + end; clock.Advance(20s)) {
        EXPECT_TRUE(BadLogin(api::Sensors(root, client, 1).error()));
    }
    EXPECT_EQ(web->TakeRequests().size(), 13);
    saved.Refresh = "r1";
    EXPECT_TRUE(api::Sensors(root, client, 1));
}

TEST_F(Cloud, ACancelledCallerLosesNoRotatedToken) {
    Scope viewer(root);
    web->Handle(tokenUrl, [&](const Context& context, const auto&) -> Result<http::Response> {
        viewer.Cancel();
        if (context.Ended()) return context.Cause();
        return kit::Reply(R"({"access_token":"a1","refresh_token":"r1","expires_in":3600})");
    });
    Client expired(root, web, tokenFor(0s));
    EXPECT_FALSE(api::Sensors(viewer, expired, 1));
    EXPECT_EQ(expired.Token().Refresh, "r1");
}

TEST_F(Cloud, AStopWaitsOneSecondForARefresh) {
    Scope life(root);
    web->Handle(tokenUrl, [&](const Context& context, const auto&) -> Result<http::Response> {
        life.Cancel();
        clock.Advance(1s);
        return context.Ended() ? context.Cause() : Error("still waiting");
    });
    Client expired(life, web, tokenFor(0s));
    EXPECT_TRUE(Is(api::Sensors(root, expired, 1).error(), ErrCancelled));
}

TEST_F(Cloud, OnlySubscriptionsInServiceAreListed) {
    web->Answer(apiUrl + "users/7/subscriptions?activeOnly=false", kit::Reply(R"({"subscriptions":[
        {"sid":1,"sStatus":20,"activated":0,"location":{"account":"twice"}},
        {"sid":2,"sStatus":10,"activated":5,"location":{"account":"twice"}},
        {"sid":3,"sStatus":5,"activated":5,"location":{"account":"once"}},
        {"sid":4,"sStatus":7,"activated":0,"location":{"account":"once"}}]})"));
    const auto listed = api::Subscriptions(root, client).value();
    std::string sids;
    for (const auto& subscription : listed) sids += std::to_string(subscription.SID);
    EXPECT_EQ(sids, "24");
}

TEST_F(Cloud, FindsTheFirstPictureWhereverChunksEnd) {
    const auto picture = [&](const std::string& body) {
        web->Answer("https://media.simplisafe.com/v1/a%2Fb/mjpg?x=1280&fr=1", kit::Reply(body));
        return kit::Show(api::Picture(root, client, "a/b", 1280));
    };
    const auto two = kit::FromHex("ffd9 ff ffd8 01ff00 ffd9 ffd8 02 ffd9");
    for (size_t inFirstChunk = 0; inFirstChunk <= two.size(); inFirstChunk++) {
        const std::string before((32 << 10) - inFirstChunk, '-');
        EXPECT_EQ(picture(before + std::string(AsText(two))), "ffd801ff00ffd9") << inFirstChunk;
    }
    constexpr const char* none = "simplisafe: snapshot: no picture in the reply";
    EXPECT_EQ(picture("\xff\xd8 cut off"), none);
    EXPECT_EQ(picture("\xff\xd8" + std::string(4 << 20, '-') + "\xff\xd9"), none);
}

}  // namespace
}  // namespace tarnwel::simplisafe
