/*
 * Takes the bearer token out of a request's Authorization header and compares it with an expected
 * one.
 */
#include "platform/http/bearer.h"

#include "base/text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::http {

std::string BearerToken(const Request& request) {
    constexpr std::string_view scheme = "Bearer ";
    const auto header = request.Headers.Get("Authorization");
    const auto credentials = Trim(header);
    if (!credentials.starts_with(scheme)) return "";
    return std::string(Trim(credentials.substr(scheme.size())));
}

bool HasBearer(const Request& request, std::string_view token) {
    // Checked first, because a request without a token gives "", which would equal an empty
    // `token`.
    return !token.empty() && crypto::SameSecret(AsBytes(BearerToken(request)), AsBytes(token));
}

}  // namespace tarnwel::http
