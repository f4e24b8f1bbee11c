#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "platform/http/message.h"

// What single headers say.
namespace tarnwel::http {

// Finds a parameter in a header's list such as: name="a;b"; size=3. Gives "" if it isn't there.
// Browsers write a quote within quotes as %22.
std::string_view Parameter(std::string_view list, std::string_view wanted, char separator = ';');

// The header "Date": when a message was sent, by its sender's clock. Nothing if it is missing or
// malformed.
std::optional<WallTime> DateOf(const HeaderList& headers);

std::string BearerToken(const Request& request);  // the token of "Authorization: Bearer …", or ""

// Whether the request's token is `token`, compared in constant time. An empty `token` matches
// nobody.
bool HasBearer(const Request& request, std::string_view token);

// A cookie for the whole site. Scripts can't read it, and requests from other sites don't carry it.
struct Cookie {
    std::string Name;
    std::string Value;            // octets that a cookie can't hold are left out
    std::chrono::seconds MaxAge;  // zero removes the cookie
    bool Secure = false;          // the browser sends it only through TLS
};

void SetCookie(Response& response, const Cookie& cookie);
// The value of the first cookie of that name, or "".
std::string CookieValue(const Request& request, std::string_view name);

// Whether a page of another origin made the browser send this, with a method that may change
// something. Programs send neither Sec-Fetch-Site nor Origin, so they pass.
bool IsCrossOrigin(const Request& request);

}  // namespace tarnwel::http
