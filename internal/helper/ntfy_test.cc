/*
 * Sends messages through a real client to an HTTP server on the loopback address, which records
 * each request as one line and gives the answer of the current case. The result of Notify and the
 * recorded request are both compared, and the last part checks the error when nobody listens any
 * more.
 */
#include "internal/helper/ntfy.h"

#include <gtest/gtest.h>

#include "platform/http/server.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::helper {
namespace {

std::string text(const http::Request& request) {
    return Format("{} {} title={} tags={} authorization={} {}", request.Method, request.Target,
                  request.Headers.Get("Title"), request.Headers.Get("Tags"),
                  request.Headers.Get("Authorization"), request.Body);
}

TEST(Ntfy, PostsToItsTopic) {
    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    // The handler shares these two with the test. Notify waits for the response, so a case sets
    // the answer before the call and reads the request after it.
    http::Response answer;
    std::string asked;
    auto listener = net::TcpListener::Listen({net::Address::Loopback4(), 0});
    ASSERT_TRUE(listener);
    const auto topic = Format("http://127.0.0.1:{}/secret-topic", (*listener)->Local().Port);
    http::Server server(context, [&](const Context&, http::Request request) {
        EXPECT_TRUE(request.ReadBody(4096));
        asked = text(request);
        return answer;
    });
    server.Listen(*std::move(listener));

    // Refusals show their body as one line of at most 512 characters: " no \n" becomes "no", and a
    // line break or escape character becomes a space.
    const struct {
        const char* token;
        http::Response answer;
        std::string want;
    } cases[] = {
        {"", {.Status = 200}, "ok"},
        {"key", {.Status = 204}, "ok"},
        {"key", {.Status = 403, .Body = " no \n"}, "ntfy: 403 Forbidden: no"},
        {"key",
         {.Status = 429, .Body = std::string(2000, 'x')},
         "ntfy: 429 Too Many Requests: " + std::string(512, 'x')},
        {"key",
         {.Status = 502, .Body = "<p>\n2026/10/17 19:41:48 all is well\x1b[2J"},
         "ntfy: 502 Bad Gateway: <p> 2026/10/17 19:41:48 all is well [2J"},
        // Following the redirect would lose the message.
        {"key",
         {.Status = 301, .Headers = {{"Location", "/other"}}},
         "ntfy: 301 Moved Permanently: "},
    };
    for (const auto& c : cases) {
        answer = c.answer;
        EXPECT_EQ(kit::Show(Ntfy::To(topic, c.token).Notify(context, "Door open")), c.want);
        // Without a token the header is missing, which reads as empty text.
        const std::string authorization = *c.token == '\0' ? "" : "Bearer key";
        EXPECT_EQ(asked, "POST /secret-topic title=Tarnwel tags=house authorization=" +
                             authorization + " Door open");
    }

    // With the port closed the client itself fails. Its error must still start with the prefix,
    // and must not give away the topic in the URL.
    server.Close();
    const auto failed = Ntfy::To(topic, "key").Notify(context, "Door open");
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.error().Text().find("ntfy: "), 0U);
    EXPECT_EQ(failed.error().Text().find("secret"), std::string::npos) << failed.error();
}

}  // namespace
}  // namespace tarnwel::helper
