#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "platform/http/message.h"

// Cookies and cross-origin checks, for servers whose clients are browsers.
namespace tarnwel::http {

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
