#include "internal/helper/ntfy.h"

#include <chrono>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::helper {

namespace {

constexpr Duration limit = std::chrono::seconds(15);
constexpr size_t maxShown = 512;  // the part of a refusing answer that errors show

}  // namespace

Ntfy Ntfy::To(std::string url, std::string token) {
    // A redirect could turn the POST into a GET, which would count as sent.
    return {.URL = std::move(url),
            .Token = std::move(token),
            .Client = http::NewClient({.Limit = limit, .Redirects = 0})};
}

Result<void> Ntfy::Notify(const Context& context, const std::string& message) const {
    http::ClientRequest request{.Method = "POST",
                                .Url = URL,
                                .Headers = {{"Title", "Tarnwel"}, {"Tags", "house"}},
                                .Body = message,
                                .MaxBodySize = maxShown};
    if (!Token.empty()) request.Headers.Add("Authorization", "Bearer " + Token);
    const Scope limited(context, limit);
    const auto response = Client->Do(limited, request);
    if (!response) return Wrap("ntfy", response.error());
    if (response->Status >= 200 && response->Status <= 299) return {};
    return Errorf("ntfy: {}: {}", response->StatusText(), OneLine(response->Body, maxShown));
}

}  // namespace tarnwel::helper
