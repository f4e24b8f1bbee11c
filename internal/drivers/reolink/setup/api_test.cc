/*
 * Tests the camera's JSON API in two ways. The first test feeds bad answers from a fake client to
 * Login and GetDevInfo and compares the error texts. The second runs the real client against a
 * local TLS server, to check that it keeps to one certificate and to HTTPS.
 */
#include "internal/drivers/reolink/setup/api.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "platform/crypto/x509.h"
#include "platform/http/server.h"
#include "platform/tls/connection.h"
#include "tests/kit/certificate.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink::setup {
namespace {

// The odd case of the names checks that case is ignored, and the "&" that the token is encoded in
// the URL.
const char* const welcome = R"([{"code":0,"value":{"token":{"Name":"a&b"}}}])";

TEST(API, Answers) {
    // Each answer is tried on a login and on a later command. The one with 1 << 20 spaces fills
    // the size limit exactly, so the valid reply behind them is cut off. The last one has a token
    // in its error, which must not show up in the texts.
    const struct {
        Result<http::Response> answer;
        const char* login;
        const char* devInfo;  // after "reolink: GetDevInfo: "
    } cases[] = {
        {kit::Reply(R"([{"code":1,"error":{"detail":"no","rspCode":-7}}])"),
         "the camera refused the password", "camera refused the request (-7)"},
        {kit::Reply(R"([{"code":0,"value":{"DevInfo":{"wifi":"1"}}}])"),
         "the camera's login had no token", "unexpected camera answer"},
        {kit::Reply("[]"), "Login: not the camera's answer", "not the camera's answer"},
        {kit::Reply(std::string(1 << 20, ' ') + welcome), "Login: not the camera's answer",
         "not the camera's answer"},
        {kit::Reply(welcome, 302), "Login: HTTP 302", "HTTP 302"},
        {Error("no route to /api.cgi?token=a"), "Login: couldn't reach the camera",
         "couldn't reach the camera"},
    };
    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    for (const auto& c : cases) {
        kit::FakeClient client;
        API api(client, "https://cam/api.cgi");
        client.Answer("https://cam/", c.answer);
        EXPECT_EQ(kit::Show(api.Login(context, "")), Format("reolink: {}", c.login));
        EXPECT_EQ(kit::Show(api.SetWifi(context, {})), "reolink: not signed in");

        // From here the login succeeds, while other commands still get the case's answer.
        // "token=null" also checks that the failed login left no token behind.
        client.Answer("https://cam/api.cgi?cmd=Login&token=null", kit::Reply(welcome));
        ASSERT_TRUE(api.Login(context, ""));
        const auto info = api.GetDevInfo(context);
        ASSERT_FALSE(info);
        EXPECT_EQ(info.error().Text(), Format("reolink: GetDevInfo: {}", c.devInfo));
        EXPECT_EQ(client.Requests().back().Url, "https://cam/api.cgi?cmd=GetDevInfo&token=a%26b");
    }
}

TEST(API, AcceptsOnlyTheFirstCertificateAndKeepsToHTTPS) {
    SystemClock clock;
    Scope context(Context::Root(clock), kit::Patience);
    const auto key = crypto::P256Key::Generate();
    const auto camera = *tls::Identity::FromPem(kit::ServerPem);
    const auto intruder = *tls::Identity::FromPem(
        crypto::ToPem("CERTIFICATE", crypto::SelfSigned(key, {.CommonName = "cam"})) + key.Pem());

    kit::Log asked;
    http::Server server(context, [&](auto&&...) {
        asked.Print()("request");
        return kit::Reply(welcome);
    });
    const auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const Thread acceptor("acceptor", [&] {
        // Relies on each request opening its own connection: the login and the new password meet
        // the camera, the Wi-Fi request the intruder.
        for (const auto* identity : {&camera, &camera, &intruder}) {
            if (auto stream = listener->Accept(context)) {
                server.Serve(tls::Accept(*std::move(stream), *identity));
            }
        }
        while (auto stream = listener->Accept(context)) server.Serve(*std::move(stream));
    });

    const auto client = NewAPIClient();
    API api(*client, Format("https://{}/api.cgi", listener->Local().Text()));
    EXPECT_EQ(kit::Show(api.Login(context, "")), "ok");
    EXPECT_EQ(kit::Show(api.SetPassword(context, "", "secret12")), "ok");
    const auto sent = api.SetWifi(context, {"Haus", "geheim 12"});
    EXPECT_TRUE(!sent && Is(sent.error(), tls::ErrCertificate)) << kit::Show(sent);
    // A new API on the same client, since it is the client that remembers HTTPS. The acceptor
    // takes plain connections by now, so a request sent this way would be logged.
    API plain(*client, Format("http://{}/api.cgi", listener->Local().Text()));
    EXPECT_FALSE(plain.Login(context, "secret12"));
    // Only the first two requests reached the handler. The third ended at the certificate, and the
    // plain one was never sent.
    EXPECT_EQ(asked.Lines().size(), 2U);
    // Ends the acceptor's wait in Accept, so that its thread can finish.
    context.Cancel();
}

}  // namespace
}  // namespace tarnwel::reolink::setup
