#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "platform/http/message.h"

// What a server needs when its clients are browsers.
namespace tarnwel::http {

// A cookie for the whole site that no script can read and no other site can have sent along.
struct Cookie {
    std::string Name;
    std::string Value;            // octets that a cookie can't hold are left out
    std::chrono::seconds MaxAge;  // zero removes the cookie
    bool Secure = false;          // the browser sends it only through TLS
};

void SetCookie(Response& response, const Cookie& cookie);
// The value of the first cookie of that name, or "".
std::string CookieValue(const Request& request, std::string_view name);

// Whether a browser was made to send this by a page of another origin, with a method that may
// change something. Programs send neither Sec-Fetch-Site nor Origin, and pass.
bool IsCrossOrigin(const Request& request);

}  // namespace tarnwel::http
