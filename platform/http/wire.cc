/*
 * Turns messages into the text that goes on a stream. Every head is built by headText, which
 * flattens each piece before it adds the real line ends. MessageText keeps the headers as given,
 * while WriteResponse adds a missing length and decides whether the body goes out.
 */
#include "platform/http/wire.h"

#include "base/text.h"

namespace tarnwel::http {
namespace {

// A line end in a value would start a new header.
std::string oneLine(std::string text) {
    // Octets are replaced one for one, so "a\r\nb" becomes "a", two spaces and "b".
    for (auto& octet : text) {
        if (octet == '\r' || octet == '\n' || octet == '\0') octet = ' ';
    }
    return text;
}

std::string headText(std::string firstLine, const HeaderList& headers) {
    std::string text = oneLine(std::move(firstLine)) + "\r\n";
    for (const auto& header : headers) {
        text += oneLine(header.Name) + ": " + oneLine(header.Value) + "\r\n";
    }
    return text + "\r\n";
}

}  // namespace

std::string MessageText(const Response& response, std::string_view protocol) {
    return headText(Format("{} {}", protocol, response.StatusText()), response.Headers) +
           response.Body;
}

std::string MessageText(const Request& request) {
    return headText(Format("{} {} HTTP/1.1", request.Method, request.Target), request.Headers) +
           request.Body;
}

Result<void> WriteResponse(const Context& context, Stream& stream, const Response& response,
                           std::string_view method) {
    // Integer division puts 100 to 199 in one group: 101 / 100 is 1.
    const bool neverHasBody =
        response.Status / 100 == 1 || response.Status == 204 || response.Status == 304;
    auto headers = response.Headers;
    // HEAD is not exempt: its answer states the length of the body that is then left out.
    if (!neverHasBody && !headers.Has("Content-Length")) {
        headers.Add("Content-Length", std::to_string(response.Body.size()));
    }
    auto text = headText("HTTP/1.1 " + response.StatusText(), headers);
    if (neverHasBody || method == "HEAD") return stream.Write(context, AsBytes(text));
    constexpr size_t together = 64 << 10;  // a large body is not copied to go out with its head
    if (response.Body.size() > together) {
        TRY(stream.Write(context, AsBytes(text)));
        return stream.Write(context, AsBytes(response.Body));
    }
    return stream.Write(context, AsBytes(text += response.Body));
}

}  // namespace tarnwel::http
