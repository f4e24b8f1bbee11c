#include <cstdlib>

#include "platform/http/router.h"
#include "platform/http/url.h"
#include "tests/kit/clock.h"

namespace http = tarnwel::http;

// Uses the input as a request's target, and as the address of a redirect.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(data, data + size);
    if (http::Unescape(http::EscapePath(text)) != text) abort();
    if (http::Unescape(http::EscapeQuery(text), true) != text) abort();

    http::Router router;
    for (const auto pattern : {"GET /a/{n}", "PUT /a/{n}/b", "/b/", "/{$}"}) {
        router.Add(pattern, [](const tarnwel::Context&, const http::Request& request) {
            return http::Response{.Body = request.PathValue("n") + request.QueryValue("q")};
        });
    }
    tarnwel::kit::FakeClock clock;
    router.Handle(tarnwel::Context::Root(clock), {.Target = text});

    // ParseUrl decides which host may get secrets; the next request must go to the same host.
    if (const auto to = http::ParseUrl(text, "https://lamp.example/a/b?c")) {
        const auto next = http::ParseUrl(to->Text);
        if (next && (next->Host != to->Host || next->Port != to->Port)) abort();
    }
    return 0;
}
