/*
 * Reads and writes the headers that carry parameters, dates, tokens and cookies, and judges
 * whether a request came from another site's page. Parameter returns a view into the list it was
 * given, so that list must outlive the result. BearerToken and CookieValue return copies, and ""
 * when there is nothing to find. HasBearer builds on BearerToken and has to allow for that "".
 */
#include "platform/http/headers.h"

#include <algorithm>

#include "base/text.h"
#include "base/time_text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::http {

std::string_view Parameter(std::string_view list, std::string_view wanted, char separator) {
    for (;;) {
        const auto equals = list.find('=');
        if (equals == list.npos) return "";
        const auto name = Trim(list.substr(0, equals));
        list.remove_prefix(equals + 1);
        const bool isQuoted = list.starts_with('"');
        if (isQuoted) list.remove_prefix(1);
        // A quoted value ends at the next quote, others at the separator; if that is absent, the
        // value runs to the end of the list.
        const auto end = std::min(list.find(isQuoted ? '"' : separator), list.size());
        const auto value = list.substr(0, end);
        if (SameIgnoringCase(name, wanted)) return isQuoted ? value : Trim(value);
        // Searching from `end` passes over separators inside quotes: in filename="a; name=b";
        // name="file", the wanted "name" gives "file".
        const auto next = list.find(separator, end);
        if (next == list.npos) return "";
        list.remove_prefix(next + 1);
    }
}

std::optional<WallTime> DateOf(const HeaderList& headers) {
    constexpr std::string_view form = "Sun, 06 Nov 1994 08:49:37 GMT";
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    const auto text = headers.Get("Date");
    // The fixed length keeps every substr below in range. The weekday isn't checked.
    if (text.size() != form.size() || !text.ends_with(" GMT")) return {};
    const auto month = months.find(text.substr(8, 3));
    if (month == months.npos) return {};
    return ParseTime(Format("{}-{:02}-{}T{}Z", text.substr(12, 4), month / 3 + 1, text.substr(5, 2),
                            text.substr(17, 8)));
}

std::string BearerToken(const Request& request) {
    constexpr std::string_view scheme = "Bearer ";
    const auto header = request.Headers.Get("Authorization");
    const auto credentials = Trim(header);
    if (!credentials.starts_with(scheme)) return "";
    return std::string(Trim(credentials.substr(scheme.size())));
}

bool HasBearer(const Request& request, std::string_view token) {
    // BearerToken gives "" for a request without a token, so an empty `token` would match it if it
    // weren't ruled out first.
    return !token.empty() && crypto::SameSecret(AsBytes(BearerToken(request)), AsBytes(token));
}

namespace {

// RFC 6265, 4.1.1
std::string cookieOctets(std::string text) {
    // Drops these characters instead of escaping them, so "a b;c" is stored as "abc". A ';' or a
    // line break in a value would otherwise start a new attribute or header.
    std::erase_if(text, [](unsigned char c) {
        return c <= ' ' || c >= 0x7f || c == '"' || c == ',' || c == ';' || c == '\\';
    });
    return text;
}

}  // namespace

void SetCookie(Response& response, const Cookie& cookie) {
    response.Headers.Add(
        "Set-Cookie",
        Format("{}={}; Path=/; Max-Age={}; HttpOnly{}; SameSite=Strict", cookieOctets(cookie.Name),
               cookieOctets(cookie.Value), cookie.MaxAge.count(), cookie.Secure ? "; Secure" : ""));
}

std::string CookieValue(const Request& request, std::string_view name) {
    for (const auto& header : request.Headers.All("Cookie")) {
        for (const auto pair : Split(header, ';')) {
            const auto equals = pair.find('=');
            // Splits at the first '=', so a value may contain more of them. The first cookie with
            // the name wins.
            if (equals == pair.npos || Trim(pair.substr(0, equals)) != name) continue;
            return std::string(Trim(pair.substr(equals + 1)));
        }
    }
    return "";
}

bool IsCrossOrigin(const Request& request) {
    const auto& method = request.Method;
    // These methods pass whatever page sent them, so the check covers only handlers of other
    // methods.
    if (method == "GET" || method == "HEAD" || method == "OPTIONS") return false;
    if (const auto site = request.Headers.Get("Sec-Fetch-Site"); !site.empty()) {
        // Where present, this header decides alone. "same-site", such as another subdomain, counts
        // as cross-origin too.
        return site != "same-origin" && site != "none";  // "none": the person started it, no page
    }
    // Over plain HTTP browsers send only Origin. Host doesn't tell the scheme, so any scheme
    // counts.
    const auto origin = request.Headers.Get("Origin");
    // With neither header, as from many clients that aren't browsers, the request passes.
    if (origin.empty()) return false;
    const auto host = origin.find("://");
    return host == origin.npos ||
           !SameIgnoringCase(origin.substr(host + 3), request.Headers.Get("Host"));
}

}  // namespace tarnwel::http
