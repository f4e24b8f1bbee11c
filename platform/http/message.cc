#include "platform/http/message.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::http {
namespace {

struct phrase {
    int Status;
    std::string_view Text;
};

constexpr phrase phrases[] = {
    {100, "Continue"},
    {101, "Switching Protocols"},
    {200, "OK"},
    {201, "Created"},
    {202, "Accepted"},
    {203, "Non-Authoritative Information"},
    {204, "No Content"},
    {205, "Reset Content"},
    {206, "Partial Content"},
    {207, "Multi-Status"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Found"},
    {303, "See Other"},
    {304, "Not Modified"},
    {307, "Temporary Redirect"},
    {308, "Permanent Redirect"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {409, "Conflict"},
    {410, "Gone"},
    {411, "Length Required"},
    {412, "Precondition Failed"},
    {413, "Request Entity Too Large"},
    {414, "Request URI Too Long"},
    {415, "Unsupported Media Type"},
    {416, "Requested Range Not Satisfiable"},
    {417, "Expectation Failed"},
    {421, "Misdirected Request"},
    {422, "Unprocessable Entity"},
    {423, "Locked"},
    {425, "Too Early"},
    {426, "Upgrade Required"},
    {428, "Precondition Required"},
    {429, "Too Many Requests"},
    {431, "Request Header Fields Too Large"},
    {451, "Unavailable For Legal Reasons"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Gateway Timeout"},
    {505, "HTTP Version Not Supported"},
    {511, "Network Authentication Required"},
};

}  // namespace

std::string HeaderList::Get(std::string_view name) const {
    for (const auto& header : list) {
        if (SameIgnoringCase(header.Name, name)) return header.Value;
    }
    return "";
}

std::vector<std::string> HeaderList::All(std::string_view name) const {
    std::vector<std::string> values;
    for (const auto& header : list) {
        if (SameIgnoringCase(header.Name, name)) values.push_back(header.Value);
    }
    return values;
}

bool HeaderList::Has(std::string_view name) const {
    return std::any_of(list.begin(), list.end(),
                       [&](const Header& header) { return SameIgnoringCase(header.Name, name); });
}

void HeaderList::Set(std::string_view name, std::string value) {
    Remove(name);
    Add(name, std::move(value));
}

void HeaderList::Add(std::string_view name, std::string value) {
    list.push_back({std::string(name), std::move(value)});
}

void HeaderList::Remove(std::string_view name) {
    std::erase_if(list, [&](const Header& header) { return SameIgnoringCase(header.Name, name); });
}

Result<void> Request::ReadBody(size_t maxSize) {
    if (FetchBody) {
        TRY(Body, FetchBody(maxSize));
        FetchBody = nullptr;
    }
    if (BodyCut || Body.size() > maxSize) return ErrBodyTooLong;
    return {};
}

std::string Request::PeerHost() const {
    const auto colon = Peer.rfind(':');
    if (colon == std::string::npos) return Peer;
    if (Peer.starts_with('[') && Peer[colon - 1] == ']') return Peer.substr(1, colon - 2);
    return Peer.find(':') == colon ? Peer.substr(0, colon) : Peer;
}

std::string_view Request::Path() const {
    return std::string_view(Target).substr(0, Target.find('?'));
}

std::string_view Request::Query() const {
    const auto at = Target.find('?');
    return at == std::string::npos ? std::string_view() : std::string_view(Target).substr(at + 1);
}

std::string Request::PathValue(std::string_view name) const {
    for (const auto& value : PathValues) {
        if (value.Name == name) return value.Value;
    }
    return "";
}

std::string Request::QueryValue(std::string_view name) const {
    for (const auto pair : Split(Query(), '&')) {
        const auto at = pair.find('=');
        if (Unescape(pair.substr(0, at), true) != name) continue;
        return at == std::string_view::npos ? "" : Unescape(pair.substr(at + 1), true);
    }
    return "";
}

std::string Response::StatusText() const {
    if (Reason.empty()) return Format("{} {}", Status, ReasonPhrase(Status));
    return Format("{} {}", Status, OneLine(Reason));
}

Response PlainText(int status, std::string_view line) {
    return {.Status = status,
            .Headers = {{"Content-Type", "text/plain; charset=utf-8"}},
            .Body = std::string(line) + "\n"};
}

Response NotFound() { return PlainText(404, "404 page not found"); }

Response SeeOther(std::string location) {
    return {.Status = 303, .Headers = {{"Location", std::move(location)}}};
}

std::string_view ReasonPhrase(int status) {
    for (const auto& known : phrases) {
        if (known.Status == status) return known.Text;
    }
    return "";
}

std::string Unescape(std::string_view text, bool isQuery) {
    std::string plain;
    for (size_t i = 0; i < text.size(); i++) {
        const auto octet =
            text[i] == '%' && text.size() - i > 2 ? ParseHex(text.substr(i + 1, 2)) : std::nullopt;
        if (octet) {
            plain += AsText(*octet);
            i += 2;
        } else {
            plain += isQuery && text[i] == '+' ? ' ' : text[i];
        }
    }
    return plain;
}

std::string EscapePath(std::string_view segment) { return PercentEncode(segment, "$&+=:@"); }

std::string EscapeQuery(std::string_view value) { return PercentEncode(value); }

}  // namespace tarnwel::http
