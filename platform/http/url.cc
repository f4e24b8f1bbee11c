/*
 * Splits an address into the parts needed to connect, by letting libcurl parse it and reading the
 * pieces back from one handle. A base is set first, so that a relative text set after it is
 * resolved against it.
 */
#include "platform/http/url.h"

#include <curl/curl.h>

#include "base/text.h"
#include "platform/crypto/openssl.h"

namespace tarnwel::http {
namespace {

// A part that is absent and one that can't be read both give "".
std::string part(CURLU* url, CURLUPart which, unsigned flags = 0) {
    char* text = nullptr;
    if (curl_url_get(url, which, &text, flags) != CURLUE_OK) return "";
    const crypto::owned<char, curl_free> freed(text);
    return text;
}

}  // namespace

std::optional<Url> ParseUrl(const std::string& text, const std::string& base) {
    const crypto::owned<CURLU, curl_url_cleanup> url(curl_url());
    if (!base.empty() && curl_url_set(url.get(), CURLUPART_URL, base.c_str(), CURLU_PATH_AS_IS)) {
        return std::nullopt;
    }
    if (text.empty() || curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_PATH_AS_IS)) {
        return std::nullopt;
    }
    Url parsed;
    const auto scheme = part(url.get(), CURLUPART_SCHEME);
    if (scheme != "http" && scheme != "https") return std::nullopt;
    // The flag fills in 80 or 443 when the address names no port.
    const auto port = ParseNumber<uint16_t>(part(url.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT));
    if (!port) return std::nullopt;
    parsed.Text = part(url.get(), CURLUPART_URL);
    parsed.Secure = scheme == "https";
    parsed.Host = LowerCase(part(url.get(), CURLUPART_HOST));
    // "[::1]" has five characters; the middle three, "::1", remain.
    if (parsed.Host.starts_with('[')) parsed.Host = parsed.Host.substr(1, parsed.Host.size() - 2);
    parsed.Port = *port;
    parsed.Target = part(url.get(), CURLUPART_PATH);
    if (const auto query = part(url.get(), CURLUPART_QUERY); !query.empty()) {
        parsed.Target += "?" + query;
    }
    return parsed;
}

}  // namespace tarnwel::http
