#include "internal/drivers/ring/cloud/client.h"

#include <gtest/gtest.h>

#include <list>

#include "base/thread.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/cloud/fixture_test.h"
#include "tests/kit/clock.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using fake::Said;
using kit::Reply;

struct Cloud : testing::Test {
    // The last parts of the requested addresses: "token session ring_devices".
    std::string TakePaths() {
        return JoinTexts(web.TakeRequests(), " ", [](const http::ClientRequest& request) {
            return request.Url.substr(request.Url.rfind('/') + 1);
        });
    }

    kit::FakeClock clock;
    Scope context{Context::Root(clock)};
    kit::FakeClient web;
    fake::Tokens tokens{web};
    Client client{fake::Borrow(web), "hw-1", "r0"};
};

TEST_F(Cloud, AnswersToASignIn) {
    const struct {
        int status;
        const char* body;
        const char* want;
    } cases[] = {
        {412, R"({"tsv_state":"totp"})",
         "ring: verification code needed: the code from your authenticator app"},
        {412, R"({"tsv_state":"sms","phone":"+1xx12"})",
         "ring: verification code needed: the code sent to +1xx12 by sms"},
        {412, "<html>", "ring: verification code needed: the code sent to your text or email"},
        {400, R"({"error":"Verification Code is invalid"})", "ring: wrong verification code"},
        {400, R"({"error":"bad","error_description":"why\nmore"})", "ring: HTTP 400 bad why"},
        {429, R"({"error_description":"too many requests from dependency service"})",
         "ring: too many codes asked for; Ring allows 10 in 10 minutes"},
        {200, R"({"access_token":"a"})", "ring: token reply without tokens"},
        {200, R"({"access_token":"a","refresh_token":"r","expires_in":9000000000000000000})", "ok"},
    };
    for (const auto& c : cases) {
        web.Answer(fake::TokenURL, Reply(c.body, c.status));
        EXPECT_EQ(Said(client.Login(context, "me@x", "pw", "")), c.want);
    }
    const auto request = web.Requests().back();
    EXPECT_EQ(request.Body, R"({"grant_type":"password","username":"me@x","password":"pw",)"
                            R"("client_id":"ring_official_android","scope":"client"})");
    EXPECT_TRUE(request.Headers.Has("2fa-code"));
    EXPECT_EQ(request.Headers.Get("hardware_id"), "hw-1");
}

// A cloud may block an account if we retry an invalid sign-in at every poll.
TEST_F(Cloud, ARefusedSignInIsRarelyRetriedUntilANewerOneIsSaved) {
    std::string saved = "void";
    Client refused(fake::Borrow(web), "hw-1", "void");
    refused.KeepTokenWith({.Load = [&] { return saved; }});
    for (int poll = 0; poll < 24 * 180; poll++) {
        ASSERT_TRUE(Is(RingDevices(context, refused).error(), ErrNotLoggedIn));
        clock.Advance(20s);
    }
    EXPECT_LT(web.TakeRequests().size(), 20U) << "in a day";
    saved = "r0";
    (void)RingDevices(context, refused);
    EXPECT_EQ(tokens.Granted(), 1);
}

TEST_F(Cloud, TriesAgainOnceForEachReason) {
    const auto ask = [&](const std::string& address, int status, const std::string& body) {
        web.Answer(fake::API, Reply(body, status));
        const auto said = Said(client.Do(context, "GET", address));
        return TakePaths() + ": " + said;
    };
    EXPECT_EQ(ask(fake::ListingURL, 401, "no"),
              "token ring_devices token ring_devices: ring: HTTP 401 no");
    EXPECT_EQ(ask(fake::ListingURL, 404, "hw-1?"), "ring_devices session: ring: HTTP 404 hw-1?");

    int sessions = 0;
    client.OnSession([&] { sessions++; });
    web.Answer(fake::API + "/clients_api/session", Reply("", 201));
    EXPECT_EQ(ask(fake::ListingURL, 404, "hw-1?"),
              "ring_devices session ring_devices: ring: HTTP 404 hw-1?");
    EXPECT_EQ(ask(fake::ListingURL, 404, "gone"), "ring_devices: ring: HTTP 404 gone");
    EXPECT_EQ(ask(fake::API + "/devices/v1/x", 404, "hw-1?"), "x: ring: HTTP 404 hw-1?");
    EXPECT_EQ(sessions, 1);
    EXPECT_EQ(ask(fake::ListingURL, 503, " " + std::string(200, 'x')),
              "ring_devices: ring: HTTP 503 " + std::string(120, 'x'));
}

TEST_F(Cloud, RenewsAMinuteEarlyAndOnceForAll) {
    web.Answer(fake::API, Reply(R"({"doorbots":[]})"));
    EXPECT_EQ(Said(RingDevices(context, client)), "ok");
    clock.Advance(59min - 1s);
    EXPECT_EQ(Said(RingDevices(context, client)), "ok");
    EXPECT_EQ(tokens.Granted(), 1);

    clock.Advance(1s);
    std::list<Thread> callers;
    for (int i = 0; i < 8; i++) {
        callers.emplace_back("caller",
                             [&] { EXPECT_EQ(Said(RingDevices(context, client)), "ok"); });
    }
    callers.clear();
    EXPECT_EQ(tokens.Granted(), 2);
    EXPECT_EQ(web.Requests().back().Headers.Get("Authorization"), "Bearer a2");
}

TEST_F(Cloud, OnlyARefusedRefreshMeansSignedOut) {
    web.Answer(fake::TokenURL, Reply("{}", 500));
    EXPECT_EQ(HTTPStatusOf(RingDevices(context, client).error()), 500);
    web.Answer(fake::TokenURL, Reply("{}", 400));
    EXPECT_TRUE(Is(RingDevices(context, client).error(), ErrNotLoggedIn));
    EXPECT_EQ(client.RefreshToken(), "r0");
}

TEST_F(Cloud, AGrantOutlastsItsCallerSoThatTheNewTokenIsNotLost) {
    web.Handle(fake::TokenURL, [&](const Context& own, const auto&) -> Result<http::Response> {
        context.Cancel();
        if (own.Ended()) return own.Cause();
        clock.Advance(1s);
        EXPECT_TRUE(own.Ended()) << "it would delay a stop";
        return Reply(R"({"access_token":"a","refresh_token":"next"})");
    });
    EXPECT_EQ(Said(RingDevices(context, client)), "cancelled");
    EXPECT_EQ(client.RefreshToken(), "next");
}

TEST_F(Cloud, Pictures) {
    auto picture = Reply("JPEG");
    picture.Headers.Add("X-Time-Millis", "1700000000123");
    web.Answer("https://app-snaps.ring.com/", picture);
    web.Answer(fake::API, Reply("JPEG"));

    const auto first = Snapshot(context, client, 7, {}).value();
    EXPECT_EQ(AsText(first.JPEG), "JPEG");
    EXPECT_EQ(Said(Snapshot(context, client, 7, first.Taken)), "ok");
    EXPECT_EQ(SnapshotByUUID(context, client, "a&b:7").value().Taken, WallTime());
    EXPECT_EQ(TakePaths(),
              "token 7?extras=force&max-wait-ms=10000 "
              "7?after-ms=1700000000123&extras=force&max-wait-ms=10000 uuid?uuid=a%26b");
}

TEST_F(Cloud, EscapesRingsIdsInPaths) {
    (void)GetLocationMode(context, client, "../a?b");
    EXPECT_EQ(web.Requests().back().Url, fake::AppAPI + "/api/v1/mode/location/..%2Fa%3Fb");
}

TEST_F(Cloud, TheListingFailsWithAMistypedMemberOrWithoutAnyList) {
    for (const char* odd : {"", "{}", "null", R"({"doorbots":null})"}) {
        web.Answer(fake::ListingURL, Reply(odd));
        EXPECT_EQ(Said(RingDevices(context, client)), "ring: no devices in the reply") << odd;
    }
    web.Answer(fake::ListingURL, Reply(R"({"doorbots":[{"id":"7"}]})"));
    EXPECT_FALSE(RingDevices(context, client));
    web.Answer(fake::ListingURL, Reply(R"({"doorbots":[{"id":7,"alerts":null}],"chimes":null})"));
    EXPECT_EQ(Said(FindCamera(context, client, 7)), "ok");
    EXPECT_EQ(Said(FindCamera(context, client, 8)), "ring doesn't list camera 8");
}

}  // namespace
}  // namespace tarnwel::ring
