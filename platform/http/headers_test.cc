/*
 * Checks how single headers are read and written: a sender's date, cookies in both directions and
 * the signs of a cross-origin request. Tables pair inputs with the results they must give, and a
 * failing row prints its input.
 */
#include "platform/http/headers.h"

#include <gtest/gtest.h>

#include "base/time_text.h"

namespace tarnwel::http {
namespace {

TEST(Date, OfAnAnswer) {
    const std::pair<const char*, const char*> cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", "1994-11-06T08:49:37Z"},
        {"Wed, 15 Jul 2026 06:35:00 GMT", "2026-07-15T06:35:00Z"},
        {"Wed, 15 Jux 2026 06:35:00 GMT", "none"},
        {"Wed, 45 Jul 2026 06:35:00 GMT", "none"},
        {"Wednesday, 15-Jul-26 06:35 GMT", "none"},
        {"", "none"},
    };
    for (const auto& [header, want] : cases) {
        const auto date = DateOf({{"date", header}});
        EXPECT_EQ(date ? TimeText(*date) : "none", want) << header;
    }
}

// The names id_80 and xid contain id but are other cookies, and the bare id has no value. The
// search goes on into the second Cookie header, where the value runs from the first equals sign,
// giving e=f, and the later id=g loses.
TEST(Cookie, IsFoundByItsWholeNameAndCannotCarryAttributes) {
    const Request request{
        .Headers = {{"Cookie", "id_80=a; id; xid=b"}, {"Cookie", "c=d;id=e=f; id=g"}}};
    EXPECT_EQ(CookieValue(request, "id"), "e=f");
    EXPECT_EQ(CookieValue(request, "id_8"), "");

    Response response;
    // Semicolon and blank are dropped from the value, so it can't start an attribute of its own.
    SetCookie(response, {"id", "a; Domain=x", std::chrono::hours(1), true});
    EXPECT_EQ(response.Headers.Get("Set-Cookie"),
              "id=aDomain=x; Path=/; Max-Age=3600; HttpOnly; Secure; SameSite=Strict");
}

TEST(CrossOrigin, IsKnownByTheBrowsersHeaders) {
    const struct {
        const char* method;
        const char* site;
        const char* origin;
        bool want;
    } cases[] = {
        {"POST", "", "", false},
        {"POST", "same-origin", "https://proxy.example", false},
        {"POST", "none", "", false},
        {"POST", "same-site", "http://box:8750", true},
        {"DELETE", "cross-site", "", true},
        {"GET", "cross-site", "http://evil.example", false},
        {"POST", "", "http://box:8750", false},
        {"POST", "", "http://box:8751", true},
        {"POST", "", "http://box:8750.evil.example", true},
        {"POST", "", "null", true},
    };
    for (const auto& c : cases) {
        // Rows with an empty site or origin still send that header, with an empty value, which
        // must count as none.
        const Request request{
            .Method = c.method,
            .Headers = {{"Host", "box:8750"}, {"Sec-Fetch-Site", c.site}, {"Origin", c.origin}}};
        EXPECT_EQ(IsCrossOrigin(request), c.want) << c.method << " " << c.site << " " << c.origin;
    }
}

}  // namespace
}  // namespace tarnwel::http
