/*
 * Feeds arbitrary input to the request helpers and form parsers, and aborts when a form or upload
 * breaks a rule. The header helpers' results are dropped, so those calls can only reveal crashes.
 */
#include <cstdlib>

#include "platform/http/form.h"
#include "platform/http/headers.h"

namespace http = tarnwel::http;

// Uses the first line for each header that a browser sends, and the rest as the body of its form.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(data, data + size);
    const auto header = text.substr(0, text.find('\n'));
    // Without a newline the whole input is the header, and the body is empty.
    const http::Request request{
        .Method = "POST",
        .Headers = {{"Content-Type", header}, {"Cookie", header}, {"Origin", header}},
        .Body = text.substr(std::min(header.size() + 1, size)),
        .Peer = header};
    http::CookieValue(request, "id");
    http::IsCrossOrigin(request);
    request.PeerHost();

    if (const auto parts = http::PostedParts(request)) {
        for (const auto& part : *parts) {
            if (request.Body.find(part.Content) == std::string::npos) abort();
        }
    }
    if (const auto form = http::Form::Parse(text)) {
        // Compares encodings, not the input, since parsing normalizes: "a&&b" encodes to "a=&b=".
        const auto again = http::Form::Parse(form->Encode());
        if (!again || again->Encode() != form->Encode()) abort();
    }
    if (http::Form::Parse(http::Form{{text, text}}.Encode())->Get(text) != text) abort();
    return 0;
}
