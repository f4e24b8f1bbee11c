/*
 * Runs a Tunnel against simulated web answers and a fake clock, so that neither a controller nor
 * real waiting is needed. The tests set what HTTP and HTTPS answer, send commands through Sip, and
 * then look at the result, the requests that went out and the access that the tunnel has learned.
 * Answers are sealed with the same Seal that is under test, so a mistake made alike in Seal and
 * Open would go unnoticed; one fixed ciphertext guards the format against that.
 */
#include "internal/drivers/rainbird/tunnel.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "base/thread.h"
#include "internal/drivers/rainbird/driver.h"
#include "platform/system/error.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

// Fixed, so that the same text and password give the same bytes each time.
const Bytes iv = kit::FromHex("000102030405060708090a0b0c0d0e0f");

// The default password is the one that the tunnels here use; another one makes an answer that they
// can't decrypt.
http::Response sealed(std::string_view text, std::string_view password = "secret") {
    return kit::Reply(std::string(AsText(*Seal(password, text, iv))));
}

const char* const acknowledged = R"({"id":1,"result":{"data":"0140","length":2}})";

TEST(Tunnel, SealsAKnownRequest) {
    EXPECT_EQ(
        kit::Show(Seal(
            "secret",
            R"({"id":1,"jsonrpc":"2.0","method":"tunnelSip","params":{"data":"4C","length":1}})",
            iv)),
        "23707dff5859161d20d9c15bf2b9676ce90c6106933f73e524c574e843b24402"
        "000102030405060708090a0b0c0d0e0f"
        "c713132fb13aff7208e0ca11cb86b26a24d6e7b1873c6536de1acc977db2a79d9bca8aede9c7776a6069a379"
        "25c290a305e87c61b6aee970b1a55aa916e36cb64c9ab523f0edcdf90f8073ccf387f154");
    // Text that fills its last block gets no extra block of padding: 32 bytes of hash, 16 of IV
    // and 32 of text make 80.
    EXPECT_EQ(Seal("secret", std::string(32, 'x'), iv)->size(), 80U);
}

TEST(Tunnel, ReadsAnswersAndLearnsOnlyFromEncryptedOnes) {
    // A scheme is learned from any answer that decrypts, even if it reports an error, because that
    // proves the password. Plain HTTP statuses prove nothing. Of the malformed bodies, 48 bytes
    // hold just the hash and the IV, and 65 leave 17 after them, which is no multiple of the
    // 16-byte block.
    const struct {
        Result<http::Response> https;
        std::string_view want;
        const char* learned;
    } cases[] = {
        {sealed(acknowledged + std::string("\n\x10\x10")), "0140", "https"},
        {sealed(R"({"error":{"code":-32002}})"), ErrBusy.Text, "https"},
        {sealed(R"({"error":{"code":-32001}})"), ErrRefused.Text, "https"},
        {sealed(R"({"error":{"code":7}})"), "rainbird: controller error 7", "https"},
        {sealed(R"({"result":{"data":"0"}})"), "rainbird: tunnelSip data \"0\"", "https"},
        {sealed(acknowledged, "other"), ErrUndecipherable.Text, ""},
        {kit::Reply(std::string(48, 'x')), ErrNotEncrypted.Text, ""},
        {kit::Reply(std::string(65, 'x')), ErrNotEncrypted.Text, ""},
        {kit::Reply("", 403), ErrRefused.Text, ""},
        {kit::Reply("", 503), ErrBusy.Text, ""},
        {kit::Reply("", 500), "rainbird: HTTP 500", ""},
        {Error("refused"), "0140", "http"},
        {ErrCertChanged, ErrCertChanged.Text, ""},
    };
    for (const auto& c : cases) {
        kit::DriverHome home(Driver());
        home.Web.Answer("https://[fd00::7]/stick", c.https);
        // HTTP would succeed in every case, so a fallback that must not happen shows up as a wrong
        // result and a second request.
        home.Web.Answer("http://[fd00::7]/stick", sealed(acknowledged));
        Tunnel tunnel(home.World, Access{.Address = "fd00::7", .Password = "secret"});
        EXPECT_EQ(kit::Show(tunnel.Sip(Context::Root(home.Clock), Bytes{0x40})), c.want);
        const auto& learned = tunnel.Current().Scheme;
        EXPECT_EQ(learned, c.learned) << c.want;
        // The second request is the fallback to HTTP; any answer over HTTPS, or a changed
        // certificate, must rule it out.
        EXPECT_EQ(home.Web.Requests().size(), learned == "http" ? 2U : 1U) << c.want;
    }
}

// Returns the schemes that were tried.
std::string schemesOf(const std::vector<http::ClientRequest>& requests) {
    return JoinTexts(requests, " ", [](const http::ClientRequest& request) {
        return request.Url.substr(0, request.Url.find(':'));
    });
}

// A failed read over HTTP is tried again over HTTPS, even if the connection was cut, since reading
// twice does no harm. A RunZone that was cut isn't, because it may have been carried out. A 503 is
// an answer, so there is no reason to switch. A saved pin without a scheme shows that HTTPS has
// worked before, which forbids HTTP.
TEST(Tunnel, FollowsAnUpdateFromHttpToHttpsButNeverBack) {
    const Error refused("refused", http::ErrNotSent);
    const Error cut("cut");
    const struct {
        Access saved;
        uint8_t command;
        Result<http::Response> http, https;
        const char* tried;
        const char* now;
    } cases[] = {
        {{.Scheme = "http"}, sip::Model, refused, sealed(acknowledged), "http https", "https"},
        {{.Scheme = "http"}, sip::Model, cut, sealed(acknowledged), "http https", "https"},
        {{.Scheme = "http"}, sip::Model, refused, refused, "http https", "http"},
        {{.Scheme = "http"}, sip::Model, kit::Reply("", 503), cut, "http", "http"},
        {{.Scheme = "http"}, sip::RunZone, cut, sealed(acknowledged), "http", "http"},
        {{.Scheme = "https"}, sip::Model, sealed(acknowledged), refused, "https", "https"},
        {{.Pin = "00"}, sip::Model, sealed(acknowledged), refused, "https", ""},
    };
    for (const auto& c : cases) {
        kit::DriverHome home(Driver());
        home.Web.Answer("http://", c.http);
        home.Web.Answer("https://", c.https);
        auto access = c.saved;
        access.Address = "10.0.0.7";
        access.Password = "secret";
        Tunnel tunnel(home.World, access);
        (void)tunnel.Sip(Context::Root(home.Clock), Bytes{c.command});
        // Compares the tries and the outcome in one text: "http https > http" means that HTTPS was
        // tried too, but failed and wasn't learned.
        EXPECT_EQ(schemesOf(home.Web.Requests()) + " > " + tunnel.Current().Scheme,
                  Format("{} > {}", c.tried, c.now));
    }
}

TEST(Tunnel, PinsTheFirstCertificateAndNeverFallsBackFromHttps) {
    kit::DriverHome home(Driver());
    const auto context = Context::Root(home.Clock);
    auto world = home.World;
    tls::Trust trust;
    world.NewClient = [&](const http::ClientOptions& options) {
        // Keeps the trust that the tunnel gives to its client, so that the handler below can apply
        // it to a certificate as a TLS handshake would.
        trust = options.Trust;
        return home.World.NewClient(options);
    };
    std::string certificate = "abc";
    home.Web.Handle("https://", [&](const auto&, const auto&) -> Result<http::Response> {
        if (certificate.empty()) return system::Failed("connect", ECONNREFUSED);
        TRY(trust.Check({Copy(AsBytes(certificate))}));
        return sealed(acknowledged);
    });
    Access saved{.Address = "10.0.0.7", .Password = "secret"};
    // The function lets the tunnel read the saved access again, so the later change of saved.Pin
    // reaches it without a new tunnel.
    Tunnel tunnel(world, {saved, [&] { return saved; }});
    EXPECT_TRUE(tunnel.Sip(context, Bytes{2}));
    EXPECT_TRUE(trust.Legacy);
    EXPECT_EQ(tunnel.Current().Pin,
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    certificate = "another";
    EXPECT_EQ(kit::Show(tunnel.Sip(context, Bytes{2})), ErrCertChanged.Text);
    // The pin of the second certificate. The same call that just failed must now pass.
    saved.Pin = "ae448ac86c4e8e4dec645729708ef41873ae79c6dff84eff73360989487f08e5";
    EXPECT_TRUE(tunnel.Sip(context, Bytes{2})) << "it was added again";
    // Makes the handler refuse connections. With HTTPS already learned, that has to end in an
    // error and not in a try over HTTP.
    certificate = "";
    EXPECT_EQ(kit::Show(tunnel.Sip(context, Bytes{2})),
              "rainbird: 10.0.0.7 no longer takes HTTPS; if that lasts, add the controller again");
    // Four calls made five requests, so just one of them was sent twice. A fallback to HTTP would
    // raise the count.
    EXPECT_EQ(home.Web.Requests().size(), 5U);
}

TEST(Tunnel, PausesAfterAChangeAndSendsAStartOnANewConnection) {
    kit::DriverHome home(Driver());
    const auto context = Context::Root(home.Clock);
    auto world = home.World;
    int connections = 0;
    world.NewClient = [&](const http::ClientOptions& options) {
        connections++;
        return home.World.NewClient(options);
    };
    Tunnel tunnel(world, Access{.Address = "10.0.0.7", .Password = "secret", .Scheme = "http"});
    (void)tunnel.Sip(context, Bytes{0x4C});
    (void)tunnel.Sip(context, Bytes{0x4C});
    EXPECT_EQ(connections, 1);
    (void)tunnel.Sip(context, Bytes{0x4B, 0, 2, 10});  // fails, but the pause still follows
    EXPECT_EQ(connections, 2);
    // The id is 3 because two commands went before, and the length counts the bytes, not the hex
    // digits. Taking the requests also empties the list, which the check during the pause relies
    // on.
    EXPECT_EQ(
        kit::Show(Open("secret", AsBytes(home.Web.TakeRequests().back().Body))),
        R"({"id":3,"jsonrpc":"2.0","method":"tunnelSip","params":{"data":"4B00020A","length":4}})");

    // Needs its own thread, because Sip blocks until the clock is advanced below.
    const Thread next("next", [&] { (void)tunnel.Sip(context, Bytes{0x4C}); });
    // Waits until the tunnel has set its timer. If the clock moved earlier, the pause would start
    // after that and never end.
    home.Clock.AwaitTimer(1s);
    EXPECT_TRUE(home.Web.Requests().empty());
    home.Clock.Advance(1s);
    EXPECT_TRUE(home.Web.AwaitRequests(1));
}

TEST(Tunnel, AStartMayBeRepeatedIfItWasNeverSent) {
    const std::pair<Error, bool> cases[] = {{Error("refused", http::ErrNotSent), true},
                                            {Error("no answer"), false}};
    for (const auto& [failure, want] : cases) {
        kit::DriverHome home(Driver());
        // Covers both schemes, so a second try over HTTPS fails in the same way.
        home.Web.Answer("http", failure);
        Tunnel tunnel(home.World,
                      Access{.Address = "10.0.0.7", .Password = "secret", .Scheme = "http"});
        const auto started = tunnel.Sip(Context::Root(home.Clock), Bytes{sip::RunZone, 0, 2, 10});
        EXPECT_EQ(MayRepeat(started.error()), want) << failure;
    }
}

TEST(Tunnel, NoAddressCanChangeTheUrl) {
    for (const auto* good : {"10.0.0.7", " lnk.local:8443 ", "fd00::7", "[fd00::7]:443"}) {
        EXPECT_TRUE(CheckAddress(good)) << good;
    }
    // Each has a character that could end or split the host part of a URL, with or without a port
    // behind it, or is empty, or has a port above 65535.
    for (const auto* bad :
         {"", "a/", "a b", "a?b", "a#b", "a@b", "a\\b", "a\nb", "a\n:80", "a:80@b", "a:70000"}) {
        EXPECT_FALSE(CheckAddress(bad)) << bad;
    }
}

}  // namespace
}  // namespace tarnwel::rainbird
