/*
 * Tests the driver against scripted web answers and a clock that is moved by hand. In Protect,
 * signsInWith and tell script a console at c with one doorbell, A; start launches the driver, and
 * poll, which needs start first, advances the clock and returns the events of one poll. In these
 * events, 17 is motion, 18 whether the camera is active, 19 a fault and 33 a press of the bell.
 */
#include "internal/drivers/unifiprotect/driver.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "internal/drivers/unifiprotect/account.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::unifiprotect {
namespace {

using namespace std::chrono_literals;
using kit::Reply;

// Consoles as text: the address and the letters of the cameras, "x:AB y:C".
std::vector<Account> consoles(std::string_view text) {
    std::vector<Account> accounts;
    for (const auto word : Words(text)) {
        accounts.emplace_back().Address = word[0];
        for (const char id : word.substr(2)) accounts.back().Cameras.push_back({.ID = {id}});
    }
    return accounts;
}

std::string text(const std::vector<Account>& accounts) {
    return JoinTexts(accounts, " ", [](const Account& account) {
        return account.Address + ':' + JoinTexts(account.Cameras, "", &Device::ID);
    });
}

TEST(Client, TrustsAnotherCertificateOnceItIsSaved) {
    kit::DriverHome home(Driver());
    auto world = home.World;
    tls::Trust trust;
    // The handler below checks a certificate with the Trust that the client was given, so it is
    // caught here.
    world.NewClient = [&](const http::ClientOptions& options) {
        trust = options.Trust;
        return home.World.NewClient(options);
    };
    home.Web.Handle("https://", [&](const auto&, const auto&) -> Result<http::Response> {
        TRY(trust.Check({Copy(AsBytes("abc"))}));
        return Reply("", 403);
    });
    Access saved{.Address = "c", .Pin = "00"};
    Client client(world, {saved, [&] { return saved; }});
    const auto outcome = [&] { return client.Bootstrap(Context::Root(home.Clock)).error().Text(); };
    EXPECT_EQ(outcome(), ErrCertificate.Text);
    // This is the fingerprint of the certificate abc, so the same client now gets as far as the
    // 403. It picks up the new pin itself, through takeNewerAccess.
    saved.Pin = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    EXPECT_EQ(outcome(), ErrRefused.Text);
}

// The found console goes to the end and replaces those with which it shares an address or a
// camera. Their other cameras follow its own: w:AB takes over F from z and E from x. The last case
// finds no cameras, so x keeps AB.
TEST(Consoles, Merge) {
    const char* cases[][3] = {
        {"x:AB", "y:C", "x:AB y:C"},
        {"x:AB y:C", "X:BD", "y:C X:BDA"},
        {"x:AE y:C z:BF", "w:AB", "y:C w:ABFE"},
        {"x:AB y:BC", "x:", "y:BC x:AB"},
    };
    for (const auto& [before, found, want] : cases) {
        auto saved = consoles(before);
        Merge(saved, consoles(found)[0]);
        EXPECT_EQ(text(saved), want);
    }
    // The last console to list a camera keeps it, so A and C go to z. The second B of y is
    // dropped.
    EXPECT_EQ(text(OnePerCamera(consoles("x:A y:BCB z:CA"))), "x: y:B z:CA");
}

class Protect : public testing::Test {
protected:
    Protect() {
        signsInWith({"TOKEN=old; Path=/", "other=1", "TOKEN=t; HttpOnly"});
        tell("");
    }

    void signsInWith(const std::vector<std::string>& cookies) {
        auto answer = Reply("");
        for (const auto& cookie : cookies) answer.Headers.Add("Set-Cookie", cookie);
        home.Web.Answer("https://", answer);
    }

    void tell(std::string_view members, int status = 200) {
        // The members follow the id, so they must begin with a comma, and a second id overrides A.
        // The member x is one that ParseBootstrap has to skip.
        const auto camera = Format(R"({{"id":"A","type":"G4 DoorBell","x":[{{}}]{}}})", members);
        home.Web.Answer("https://c/proxy/", Reply(R"({"cameras":[)" + camera + "]}", status));
    }

    // The default address has a space, a scheme and a slash, as if saved by hand. The camera
    // without an ID must give no accessory.
    void start(std::string_view address = " https://c/") {
        home.SetAccounts(Format(R"({{"unifiprotect":[{{"address":"{}","username":"u",
            "password":"p","cameras":[{{"id":"A","doorbell":true}},{{"id":""}}]}}]}})",
                                address));
        ASSERT_EQ(home.Start(), "ok");
        ASSERT_EQ(home.Running.Accessories.size(), 1);
        poll(0s);
        events.emplace(*home.Running.Accessories[0]);
    }

    // Runs one poll, and returns the events from it.
    std::string poll(Duration after = 3s) {
        home.Web.TakeRequests();
        home.Clock.Advance(after);
        EXPECT_TRUE(kit::Eventually([&] {
            const auto health = home.Health->List().at(0);
            return std::max(health.LastOK, health.LastFail) == home.Clock.Now().Wall;
        }));
        // The poller must be waiting again before the clock is next moved, or the next poll could
        // be missed.
        home.Clock.AwaitTimer(3s);
        return events ? events->Take() : "";
    }

    std::string asked() {
        return JoinTexts(home.Web.Requests(), ", ", [](const http::ClientRequest& request) {
            return request.Method + request.Headers.Get("Cookie");
        });
    }

    kit::DriverHome home{Driver()};
    std::optional<kit::Events> events;
};

TEST_F(Protect, NewTimestampsAreMotionAndRings) {
    tell(R"(,"isConnected":true,"lastMotion":5,"lastRing":5)");
    start();
    EXPECT_EQ(poll(), "");
    // Both values grew since the poll before: 5 to 6 is motion, 5 to 9 a ring. The poll after that
    // has the same values, so motion ends.
    tell(R"(,"isConnected":true,"lastMotion":6,"lastRing":9)");
    EXPECT_EQ(poll(), "17=true 33=0");
    EXPECT_EQ(poll(), "17=false");

    tell(R"(,"id":"B")");
    EXPECT_EQ(poll(), "19=1 18=false");
    tell(R"(,"isConnected":true,"lastMotion":6,"lastRing":9)");
    EXPECT_EQ(poll(), "19=0 18=true");
}

TEST_F(Protect, RingsDuringAnOutageAreNotReportedLater) {
    tell(R"(,"isConnected":true,"lastMotion":5,"lastRing":5)");
    start();
    tell("", 502);
    poll();
    tell(R"(,"isConnected":true,"lastMotion":5,"lastRing":6)");
    EXPECT_EQ(poll(), "33=0");  // only one poll was missed
    tell("", 502);
    // These five failures make the gap 18 s, over maxSilence, so the motion and the ring at 7 stay
    // silent.
    for (int i = 0; i < 5; i++) poll();
    tell(R"(,"isConnected":true,"lastMotion":7,"lastRing":7)");
    EXPECT_EQ(poll(), "19=0");
}

// A console allows about five sign-ins a minute.
TEST_F(Protect, TooManySignInsAreFollowedByAPause) {
    home.Web.Answer("https://", Reply("", 429));
    start();
    // The refusal at 0 s starts a pause of 15 s, so the polls at 3, 6, 9 and 12 s ask nothing. The
    // next one may.
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(poll(), "") << i;
        EXPECT_EQ(asked(), "") << i;
    }
    signsInWith({"UOS_TOKEN=t"});
    poll();
    EXPECT_EQ(asked(), "POST, GETUOS_TOKEN=t");
}

TEST_F(Protect, ARefusedPasswordIsLeftAloneUntilTheConsoleIsAddedAgain) {
    home.Web.Answer("https://", Reply("", 401));
    start("c");
    size_t asked = 0;
    // The loop covers 300 s. The pause that starts at 225 s lasts 240 s, so there is no fifth
    // attempt.
    for (int i = 0; i < 100; i++) {
        poll();
        asked += home.Web.Requests().size();
    }
    EXPECT_EQ(asked, 4);  // after 15, 45, 105 and 225 s
    EXPECT_EQ(home.Log.Count("the console refused the username or password"), 1);

    signsInWith({"TOKEN=t"});
    // Adding the console again makes its access a newer one, which ends the pause: one sign-in and
    // one read follow.
    home.Run({"add", "-address", "c", "-username", "u"}, "p\n");  // the same password
    poll();
    EXPECT_EQ(home.Web.Requests().size(), 2);
}

TEST_F(Protect, AConsoleThatIsAddedAgainAtAnotherAddressIsPolledThere) {
    start("c");
    home.Web.Answer("https://c/proxy/", ErrTimeout);
    home.Web.Answer("https://d/proxy/", Reply(R"({"cameras":[{"id":"A","isConnected":true}]})"));
    home.Run({"add", "-address", "d", "-username", "u"}, "p\n");
    // One poll is enough: c fails, the new address is found by camera A, and d is asked.
    EXPECT_EQ(poll(), "19=0 18=true");
    EXPECT_EQ(text(Accounts.Load(home.World).value()), "d:A");
}

// A file that was edited by hand may list a camera under two consoles.
TEST_F(Protect, AConsoleThatFailsDoesNotBecomeAnEarlierOneWithTheSameCamera) {
    start("c");
    // Both consoles list A, but OnePerCamera leaves it with c, so the client has no reason to turn
    // to b.
    home.SetAccounts(R"({"unifiprotect":[{"address":"b","cameras":[{"id":"A"}]},
        {"address":"c","username":"u","password":"p","cameras":[{"id":"A"}]}]})");
    home.Web.Answer("https://c/proxy/", ErrTimeout);
    poll();
    home.Web.Answer("https://c/proxy/", Reply(R"({"cameras":[{"id":"A","isConnected":true}]})"));
    EXPECT_EQ(poll(), "19=0 18=true");
}

// A console also lists the cameras of a neighbour and of other makers.
TEST_F(Protect, OnlyItsOwnCamerasAreSaved) {
    home.SetAccounts(R"({"unifiprotect":[{"address":"c","username":"u","password":"p",
        "cameras":[{"id":"A"},{"id":"B"},{"id":"C"}]}]})");
    // D has no flags and counts as adopted, B and E aren't the console's own, and C stays saved
    // although the answer lacks it.
    home.Web.Answer("https://c/proxy/", Reply(R"({"cameras":[
        {"id":"A","isAdopted":true,"isAdoptedByOther":false},{"id":"D"},
        {"id":"B","isAdopted":false},{"id":"E","isAdopted":true,"isAdoptedByOther":true}]})"));
    home.Run({"add", "-address", "c", "-username", "u"}, "p\n");
    EXPECT_EQ(text(Accounts.Load(home.World).value()), "c:ADC");
}

TEST_F(Protect, SignsInAgainOnlyFor401) {
    tell(R"(,"isConnected":true)");
    start();
    tell("", 401);
    EXPECT_EQ(poll(), "");
    // The new session gets a 401 as well, and that ends the poll.
    EXPECT_EQ(asked(), "GETTOKEN=t, POST, GETTOKEN=t");
    tell("", 403);
    EXPECT_EQ(poll(), "");
    EXPECT_EQ(asked(), "GETTOKEN=t");
    // The fault shows only at the third failed poll in a row.
    EXPECT_EQ(poll(), "19=1");
}

TEST_F(Protect, ThePasswordGoesOnlyToAHost) {
    // An empty second text means that no request may be sent: such an address holds more than a
    // host and port, or no host.
    const char* cases[][2] = {
        {" http://c/protect/x ", "https://c/api/auth/login"},
        {"https://c:8443", "https://c:8443/api/auth/login"},
        {"fd00::1", "https://[fd00::1]/api/auth/login"},
        {"https://[fd00::1]:8443/", "https://[fd00::1]:8443/api/auth/login"},
        {"c?x=", ""},
        {"user@other", ""},
        {"c:80@other", ""},
        {"https://", ""},
    };
    for (const auto& [typed, want] : cases) {
        home.Run({"add", "-address", typed, "-username", "u"}, "p\n");
        const auto requests = home.Web.TakeRequests();
        EXPECT_EQ(requests.empty() ? "" : requests[0].Url, want) << typed;
    }
}

TEST_F(Protect, NamesForgeNoLogLines) {
    home.Web.Answer("https://c/proxy/", Reply(R"({"nvr":{"name":"N\nforged"},
        "cameras":[{"id":"A","name":"a\u001b[2J","type":"G\r4"}]})"));
    home.Run({"add", "-address", "c", "-username", "u"}, "p\n");
    EXPECT_EQ(home.Run({"list"}), "N forged (c, user u)\n  a [2J  Camera  G 4  A\n");
}

TEST_F(Protect, SavesNothingWithoutASession) {
    // The empty TOKEN comes last and cancels the first.
    signsInWith({"TOKEN=t", "TOKEN="});
    const auto said = home.Run({"add", "-address", "c", "-username", "u"}, "p\n");
    EXPECT_TRUE(said.ends_with("sent no session; is it a UniFi OS console?")) << said;
    EXPECT_EQ(home.AccountsText(), "");
}

}  // namespace
}  // namespace tarnwel::unifiprotect
