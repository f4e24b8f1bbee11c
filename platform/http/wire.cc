#include "platform/http/wire.h"

#include "base/text.h"

namespace tarnwel::http {
namespace {

// A line end in a value would start a new header.
std::string oneLine(std::string text) {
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

std::string headText(const Response& response, std::string_view protocol) {
    return headText(Format("{} {}", protocol, response.StatusText()), response.Headers);
}

bool neverHasBody(int status) { return status / 100 == 1 || status == 204 || status == 304; }

}  // namespace

std::string MessageText(const Response& response, std::string_view protocol) {
    return headText(response, protocol) + response.Body;
}

std::string MessageText(const Request& request) {
    return headText(Format("{} {} HTTP/1.1", request.Method, request.Target), request.Headers) +
           request.Body;
}

Result<void> WriteResponse(const Context& context, Stream& stream, const Response& response,
                           std::string_view method) {
    Response head;
    head.Status = response.Status;
    head.Reason = response.Reason;
    head.Headers = response.Headers;
    if (!neverHasBody(response.Status) && !head.Headers.Has("Content-Length")) {
        head.Headers.Add("Content-Length", std::to_string(response.Body.size()));
    }
    auto text = headText(head, "HTTP/1.1");
    if (neverHasBody(response.Status) || method == "HEAD") {
        return stream.Write(context, AsBytes(text));
    }
    constexpr size_t together = 64 << 10;  // a large body is not copied to go out with its head
    if (response.Body.size() > together) {
        TRY(stream.Write(context, AsBytes(text)));
        return stream.Write(context, AsBytes(response.Body));
    }
    return stream.Write(context, AsBytes(text += response.Body));
}

}  // namespace tarnwel::http
