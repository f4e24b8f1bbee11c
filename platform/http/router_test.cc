/*
 * Checks the router without a server: requests are built by hand and passed to Handle. In the
 * first test each handler answers with its own pattern, so the body tells which route won and with
 * which values. The second test checks the 404, 405 and 413 answers.
 */
#include "platform/http/router.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"

namespace tarnwel::http {
namespace {

TEST(Router, FindsTheMoreExactPattern) {
    Router router;
    // The patterns are in no order of exactness, and "/" even comes first, so the right answers
    // depend on the router's sorting.
    for (const auto* pattern : {"/", "GET /{$}", "GET /static/", "PUT /v1/timers/{n}",
                                "GET /v1/timers/{n}", "POST /v1/timers/{n}/cancel",
                                "GET /v1/timers/first", "GET /v1/{kind}/{n}", "GET /plain"}) {
        router.Add(pattern, [pattern](const Context&, const Request& request) {
            Response response;
            response.Body = pattern;
            for (const auto& value : request.PathValues) {
                response.Body += " " + value.Name + "=" + value.Value;
            }
            return response;
        });
    }
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    // Two GET cases end at "/" for different reasons: "/static" has no segment below the subtree,
    // and the last segment of "/v1/timers/" is empty, which no place accepts.
    const struct {
        const char* method;
        const char* target;
        const char* want;
    } cases[] = {
        {"GET", "/", "GET /{$}"},
        {"POST", "/", "/"},
        {"GET", "/static/a/b.css?v=1", "GET /static/"},
        {"GET", "/static/", "GET /static/"},
        {"GET", "/static", "/"},
        {"PUT", "/v1/timers/3", "PUT /v1/timers/{n} n=3"},
        {"GET", "/v1/timers/first", "GET /v1/timers/first"},
        {"HEAD", "/v1/timers/7", "GET /v1/timers/{n} n=7"},
        {"GET", "/v1/timers/a%2Fb%20c", "GET /v1/timers/{n} n=a/b c"},
        {"GET", "/v1/dates/7", "GET /v1/{kind}/{n} kind=dates n=7"},
        {"GET", "/v1/timers/", "/"},
        {"POST", "/v1/timers/3/cancel", "POST /v1/timers/{n}/cancel n=3"},
        {"GET", "/pl%61in", "GET /plain"},
    };
    for (const auto& c : cases) {
        Request request;
        request.Method = c.method;
        request.Target = c.target;
        EXPECT_EQ(router.Handle(root, request).Body, c.want) << c.method << " " << c.target;
    }
}

TEST(Router, RefusesUnknownPathsAndMethods) {
    Router router;
    const auto answer = [](const Context&, const Request&) { return Response(); };
    router.Add("GET /a/{n}", answer);
    router.Add("PUT /a/{n}", answer, 5000);
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    Request request;
    request.Target = "/b";
    EXPECT_EQ(router.Handle(root, request).Status, 404);
    // The search gives up before it looks at a route, so this is a 404 and not a 405.
    request.Target = "no slash";
    EXPECT_EQ(router.Handle(root, request).Status, 404);
    request.Target = "/a/1";
    request.Method = "DELETE";
    EXPECT_EQ(router.Handle(root, request).Status, 405);
    EXPECT_EQ(router.Handle(root, request).Headers.Get("allow"), "GET, PUT");
    request.Method = "PUT";
    // Exactly the limit given to Add still passes; the octet added below, the 5001st, is refused.
    request.Body.assign(5000, 'a');
    EXPECT_EQ(router.Handle(root, request).Status, 200);
    request.Body += 'a';
    EXPECT_EQ(router.Handle(root, request).Status, 413);
}

}  // namespace
}  // namespace tarnwel::http
