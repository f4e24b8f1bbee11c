/*
 * Writes and reads cookies, and judges by a request's headers whether a page of another origin
 * sent it. Sec-Fetch-Site decides when it is there; otherwise Origin is compared with Host. A
 * request with neither passes.
 */
#include "platform/http/browser.h"

#include "base/text.h"

namespace tarnwel::http {
namespace {

// RFC 6265, 4.1.1
std::string cookieOctets(std::string text) {
    // Without the semicolon a value can't add attributes: "a; Domain=x" becomes "aDomain=x".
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
            if (equals == pair.npos || Trim(pair.substr(0, equals)) != name) continue;
            // Only the first "=" separates, so "id=e=f" gives "e=f".
            return std::string(Trim(pair.substr(equals + 1)));
        }
    }
    return "";
}

bool IsCrossOrigin(const Request& request) {
    const auto& method = request.Method;
    if (method == "GET" || method == "HEAD" || method == "OPTIONS") return false;
    if (const auto site = request.Headers.Get("Sec-Fetch-Site"); !site.empty()) {
        return site != "same-origin" && site != "none";  // "none": the person started it, no page
    }
    // Over plain HTTP browsers send only Origin. Host doesn't tell the scheme, so any scheme
    // counts.
    const auto origin = request.Headers.Get("Origin");
    if (origin.empty()) return false;
    const auto host = origin.find("://");
    // The origin "null" has no "://" and counts as foreign. Otherwise host and port must match as
    // a whole, not as a prefix.
    return host == origin.npos ||
           !SameIgnoringCase(origin.substr(host + 3), request.Headers.Get("Host"));
}

}  // namespace tarnwel::http
