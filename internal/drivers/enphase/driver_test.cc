#include "internal/drivers/enphase/driver.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/base64.h"
#include "base/text.h"
#include "internal/drivers/enphase/device.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::enphase {
namespace {

using namespace std::chrono_literals;
using kit::Reply;

constexpr auto sunny = R"({"production":[{"type":"inverters","wNow":10.5,"whLifetime":2500}]})";

TEST(Production, ChoosesItsMeters) {
    const char* cases[][2] = {
        {R"({"production":[{"type":"eim","activeCount":0,"wNow":1},{"type":"inverters","wNow":2}]})",
         "2"},
        {R"({"production":[{"type":"eim","activeCount":1,"wNow":-4},{"type":"inverters","wNow":2}],
             "consumption":[{"measurementType":"total-consumption","activeCount":1,"wNow":-7},
                            {"measurementType":"net-consumption","activeCount":1,"wNow":9}]})",
         "0 -7"},
        {R"({"production":[{"type":"eim","activeCount":1,"wNow":350,"whLifetime":14}],"consumption":[
             {"measurementType":"total-consumption","activeCount":1,"wNow":-50,"whLifetime":6},
             {"measurementType":"net-consumption","activeCount":1,"wNow":-50,"whLifetime":6}]})",
         "350 300"},
        {"{}", "enphase: production.json has no production"},
    };
    for (const auto& [document, want] : cases) {
        const auto reading = ParseProduction(document);
        auto got = reading ? ShortestNumber(reading->Production.Watts) : reading.error().Text();
        if (reading && reading->Consumption)
            got += " " + ShortestNumber(reading->Consumption->Watts);
        EXPECT_EQ(got, want);
    }
}

TEST(Token, WithAnImpossibleExpiryHasNoRenewalTime) {
    const auto claims = EncodeBase64(AsBytes(R"({"exp":-9999999999,"iat":9999999999})"));
    EXPECT_FALSE(RenewalTime("a." + claims + ".b"));
}

TEST(Lux, IsNeverZero) {
    const double cases[][2] = {{-5, 0.0001}, {NAN, 0.0001}, {0.3, 0.0001}, {2.5, 3}, {25e4, 1e5}};
    for (const auto& [watts, want] : cases) EXPECT_EQ(Lux(watts), want) << watts;
}

class Enphase : public testing::Test {
protected:
    Enphase() {
        home.Web.Answer("https://g/", Reply(sunny));
        home.Web.Answer("https://enlighten.", Reply(R"({"session_id":"s"})"));
        home.Web.Answer("https://entrez.", Reply("n.e.w\n"));
    }

    Client holding(Duration left, Duration life = 365 * 24h) {
        const auto end = home.Clock.Now().Wall + left;
        const auto claims =
            Format(R"({{"exp":{},"iat":{}}})", UnixSeconds(end), UnixSeconds(end - life));
        return {home.World,
                {Access{.Host = "g",
                        .Pin = "00",
                        .Email = "e",
                        .Password = "p",
                        .Token = "old." + EncodeBase64(AsBytes(claims)) + ".x"},
                 [this] { return saved; }}};
    }

    // The hosts that were asked (for the gateway, the first letter of the token), then the failure.
    std::string read(Client& client) {
        const auto reading = client.Read(Context::Root(home.Clock));
        std::string said;
        for (const auto& request : home.Web.TakeRequests()) {
            const auto bearer = request.Headers.Get("Authorization");
            said += (bearer.empty() ? request.Url.substr(8, 3) : bearer.substr(7, 1)) + " ";
        }
        return said + (reading ? "ok" : reading.error().Text());
    }

    kit::DriverHome home{Driver()};
    Access saved;
};

TEST_F(Enphase, RenewsAheadOfTheEnd) {
    const std::pair<Duration, Duration> cases[] = {{365 * 24h, 7 * 24h}, {12h, 3h}};
    for (const auto& [life, lead] : cases) {
        auto client = holding(lead + 1s, life);
        EXPECT_EQ(read(client), "o ok");
        home.Clock.Advance(1s);
        EXPECT_EQ(read(client), "enl ent n ok");
        EXPECT_EQ(read(client), "n ok");
    }
}

TEST_F(Enphase, ATokenSurvivesAllBut401) {
    auto client = holding(1h);
    home.Web.Answer("https://enlighten.", Reply("", 401));
    EXPECT_EQ(read(client), "enl o ok");
    home.Web.Answer("https://g/", Reply("", 403));
    EXPECT_EQ(read(client), "o enphase: production.json: HTTP 403");
    home.Web.Answer("https://g/", Reply("", 401));
    EXPECT_EQ(read(client), "o enphase: Enlighten sign-in failed; trying again later");
    home.Clock.Advance(1h);
    EXPECT_EQ(read(client), "enl o enphase: Enlighten sign-in failed; trying again later");
    saved = {.Host = "g", .Pin = "00", .Email = "e", .Password = "changed", .Token = "again"};
    EXPECT_TRUE(client.WasAddedAgain());
    EXPECT_TRUE(read(client).starts_with("a enl enphase: Enlighten sign-in refused"));
}

TEST_F(Enphase, TwoStepSignInIsNoWrongPassword) {
    auto client = holding(1h);
    home.Web.Answer("https://enlighten.", Reply(R"({"success":true,"isBlocked":false})"));
    EXPECT_EQ(read(client), "enl o ok") << "the old token still counts";
    const auto why = client.FetchToken(Context::Root(home.Clock)).error().Text();
    EXPECT_NE(why.find("two-step sign-in"), why.npos) << why;
    home.Web.TakeRequests();
    EXPECT_EQ(read(client), "o ok") << "it asked within the hour";
}

TEST_F(Enphase, NoticesThatItWasAddedAgainDuringASignIn) {
    auto client = holding(1h);
    saved = {.Host = "g", .Pin = "00", .Email = "e", .Password = "changed", .Token = "again"};
    EXPECT_EQ(read(client), "enl ent n ok");
    EXPECT_TRUE(client.WasAddedAgain());
}

TEST_F(Enphase, OnlyAnAnsweredRefusalStartsTheHour) {
    auto client = holding(30 * 24h);
    home.Web.Answer("https://g/", Reply("", 401));
    for (const auto& failure : std::vector<Result<http::Response>>{ErrTimeout, Reply("", 503)}) {
        home.Web.Answer("https://enlighten.", failure);
        for (int i = 0; i < 2; i++) EXPECT_EQ(read(client).substr(0, 14), "o enl enphase:");
    }
    home.Web.Answer("https://enlighten.", Reply(R"({"session_id":"s"})"));
    EXPECT_EQ(read(client), "o enl ent n enphase: production.json: HTTP 401");
}

TEST_F(Enphase, OnlyOldFirmwareDoesWithoutHTTPS) {
    const auto add = [&](std::string_view software) {
        home.Web.Answer("http://127.0.0.1/", Reply(sunny));
        home.Web.Answer("http://127.0.0.1/info.xml",
                        Reply(Format("<i><device><sn> 12 </sn><software>{}</software></device></i>",
                                     software)));
        return home.Run({"add", "-host", "127.0.0.1", "-email", "e"}, "secret\n");
    };
    EXPECT_TRUE(add("D7.0.88").ends_with("runs firmware D7.0.88 but has no HTTPS"));
    add("D5.0.62");
    EXPECT_EQ(home.AccountsText(),
              R"({"enphase":[{"serial":"12","host":"127.0.0.1","firmware":"D5.0.62"}]})");

    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(kit::Eventually([&] {
        return kit::ValuesText(*home.Running.Accessories.at(0)) ==
               "18=11 19=0 20=10.5 21=2.5 34=1 35=0";
    }));

    home.Web.Answer("http://127.0.0.1/", Reply("<!DOCTYPE html>"));
    home.Web.Answer("http://127.0.0.1/api/v1/production",
                    Reply(R"({"wattHoursLifetime":7000,"wattsNow":321})"));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(kit::Eventually([&] {
        return kit::ValuesText(*home.Running.Accessories.at(0)) ==
               "18=321 19=0 20=321 21=7 34=1 35=0";
    })) << "firmware 3";

    home.SetAccounts(R"({"enphase":[{"serial":"13","host":"127.0.0.1"}]})");
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(
        kit::Eventually([&] { return home.Health->List()[0].Err.ends_with("12, not 13"); }));

    home.Web.Answer("http://127.0.0.1/info.xml", Reply("", 301));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(kit::Eventually(
        [&] { return home.Health->List()[0].Err.ends_with("email and password; add it again"); }));
}

}  // namespace
}  // namespace tarnwel::enphase
