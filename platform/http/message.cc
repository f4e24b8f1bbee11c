/*
 * Implements the plain values that requests and responses are made of: header lookup, the parts of
 * a target and of a peer's address, a few ready answers, and percent escapes. Header lookups are
 * linear and keep the order of arrival. Path and Query give views into Target, so they hold only
 * as long as it is unchanged.
 */
#include "platform/http/message.h"

#include <algorithm>
#include <boost/beast/http/status.hpp>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/http/form.h"

namespace tarnwel::http {
namespace {

// "Not Found"; "" when it has none.
std::string_view reasonPhrase(int status) {
    using namespace boost::beast::http;
    if (status == 413) return "Request Entity Too Large";  // newer RFCs have other names for it
    const auto known = int_to_status(static_cast<unsigned>(status));
    // Without this check the library's placeholder text for unknown codes would be sent as the
    // phrase.
    if (known == status::unknown) return "";
    const auto phrase = obsolete_reason(known);
    return {phrase.data(), phrase.size()};
}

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

// The new header goes to the end of the list, not to the place of the old one. As Remove runs
// first, `name` must not point into a header of this list.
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

// The body is fetched once: later calls find FetchBody empty and only compare the size of what is
// held. A cut body fails even if its beginning fits into `maxSize`.
Result<void> Request::ReadBody(size_t maxSize) {
    if (FetchBody) {
        TRY(Body, FetchBody(maxSize));
        FetchBody = nullptr;
    }
    if (BodyCut || Body.size() > maxSize) return ErrBodyTooLong;
    return {};
}

// The last colon ends the host only if brackets precede it or it is the only one. "[::1]:80" has
// it at 5, so substr(1, 3) gives "::1"; a bare "::1" has two colons and is returned whole.
std::string Request::PeerHost() const {
    const auto colon = Peer.rfind(':');
    if (colon == std::string::npos) return Peer;
    if (Peer.starts_with('[') && Peer[colon - 1] == ']') return Peer.substr(1, colon - 2);
    return Peer.find(':') == colon ? Peer.substr(0, colon) : Peer;
}

std::string_view Request::Path() const {
    // Without a question mark, find gives npos and the whole target is the path.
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

// Parses the whole query at each call. A query that can't be parsed gives "", just like a missing
// name.
std::string Request::QueryValue(std::string_view name) const {
    const auto query = Form::Parse(Query());
    return query ? query->Get(name) : "";
}

std::string Response::StatusText() const {
    // A status without a phrase leaves a blank at the end, as in "299 ".
    if (Reason.empty()) return Format("{} {}", Status, reasonPhrase(Status));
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

// Decodes in one pass and skips what it has decoded, so "%2541" becomes "%41" and not "A".
std::string Unescape(std::string_view text, bool isQuery) {
    std::string plain;
    for (size_t i = 0; i < text.size(); i++) {
        // An escape needs two more octets after the percent sign: in "%4" at the end only 2 are
        // left, so it is copied as it is.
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
