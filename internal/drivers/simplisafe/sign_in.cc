#include "internal/drivers/simplisafe/sign_in.h"

#include "base/base64.h"
#include "base/text.h"
#include "internal/drivers/simplisafe/settings.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/uuid.h"
#include "platform/http/form.h"

namespace tarnwel::simplisafe {
namespace {

constexpr size_t verifierOctets = 40;
constexpr size_t minVerifierSize = 43;  // RFC 7636, 4.1
constexpr size_t minBareCodeSize = 16;

// Only letters and digits, like the app's.
std::string newVerifier() {
    std::string verifier;
    while (verifier.size() < minVerifierSize) {
        verifier = EncodeBase64Url(crypto::SystemRandom().Octets(verifierOctets));
        std::erase_if(verifier, [](char c) { return c == '-' || c == '_'; });
    }
    return verifier;
}

// The longest start of the text that can be a code.
std::string_view leadingCode(std::string_view text) {
    constexpr std::string_view allowed =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789._~-";
    return text.substr(0, text.find_first_not_of(allowed));
}

}  // namespace

SignIn StartSignIn() {
    const auto verifier = newVerifier();
    const auto audience = setting::Audience.Get();
    const http::Form query{
        {"audience", audience},
        {"auth0Client", setting::SDK.Get()},
        {"client_id", setting::ClientID.Get()},
        {"code_challenge", Challenge(verifier)},
        {"code_challenge_method", "S256"},
        {"device", "iPhone"},
        {"device_id", UpperCase(crypto::UuidText(crypto::RandomUuid()))},
        {"redirect_uri", setting::Redirect.Get()},
        {"response_type", "code"},
        {"scope", "offline_access email openid " + audience + "scopes/user:platform"},
    };
    return {.Address = http::WithQuery(setting::SignIn.Get() + "/authorize", query),
            .Verifier = verifier};
}

std::string Challenge(std::string_view verifier) {
    return EncodeBase64Url(crypto::Sha256(AsBytes(verifier)));
}

Result<std::string> CodeFrom(std::string_view pasted) {
    constexpr std::string_view key = "code=";
    const auto text = Trim(pasted);
    for (size_t at = text.find(key, 1); at != std::string_view::npos; at = text.find(key, at + 1)) {
        const bool parameter = text[at - 1] == '?' || text[at - 1] == '&';
        if (!parameter) continue;
        const auto code = leadingCode(text.substr(at + key.size()));
        if (!code.empty()) return std::string(code);
    }
    if (text.size() >= minBareCodeSize && leadingCode(text) == text) return std::string(text);
    return Error("simplisafe: no sign-in code in that");
}

}  // namespace tarnwel::simplisafe
