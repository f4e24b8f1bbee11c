/*
 * Checks cookie parsing and writing, and the cross-origin decision, on requests built by hand
 * without a network.
 */
#include "platform/http/browser.h"

#include <gtest/gtest.h>

namespace tarnwel::http {
namespace {

TEST(Cookie, IsFoundByItsWholeNameAndCannotCarryAttributes) {
    const Request request{
        .Headers = {{"Cookie", "id_80=a; id; xid=b"}, {"Cookie", "c=d;id=e=f; id=g"}}};
    // "id_80" and "xid" only contain the name, and the bare "id" has no value. The search goes on
    // into the second header, where "id=e=f" comes before "id=g".
    EXPECT_EQ(CookieValue(request, "id"), "e=f");
    EXPECT_EQ(CookieValue(request, "id_8"), "");

    Response response;
    SetCookie(response, {"id", "a; Domain=x", std::chrono::hours(1), true});
    EXPECT_EQ(response.Headers.Get("Set-Cookie"),
              "id=aDomain=x; Path=/; Max-Age=3600; HttpOnly; Secure; SameSite=Strict");
}

TEST(CrossOrigin, IsKnownByTheBrowsersHeaders) {
    // An empty `site` or `origin` counts like a missing header. With Sec-Fetch-Site present,
    // Origin is not looked at, so "same-origin" passes despite a foreign origin.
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
        const Request request{
            .Method = c.method,
            .Headers = {{"Host", "box:8750"}, {"Sec-Fetch-Site", c.site}, {"Origin", c.origin}}};
        EXPECT_EQ(IsCrossOrigin(request), c.want) << c.method << " " << c.site << " " << c.origin;
    }
}

}  // namespace
}  // namespace tarnwel::http
