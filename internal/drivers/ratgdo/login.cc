/*
 * Builds the value of an Authorization header from a login and a server's challenge. A Digest
 * challenge is taken apart into its parameters, and the answer proves the password by hashes; any
 * other challenge gets Basic, which carries the password itself in Base64.
 */
#include "internal/drivers/ratgdo/login.h"

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/md5.h"
#include "platform/http/parameter.h"

namespace tarnwel::ratgdo {

std::string Authorization(const Login& login, std::string_view challenge, std::string_view method,
                          std::string_view path, std::string_view nonce) {
    constexpr std::string_view digest = "Digest ";
    // The prefix is compared without regard to case. An empty or shorter challenge simply differs
    // from it and leads to Basic.
    if (!SameIgnoringCase(challenge.substr(0, digest.size()), digest)) {
        return "Basic " + EncodeBase64(AsBytes(login.User + ":" + login.Password));
    }
    challenge.remove_prefix(digest.size());
    const auto asked = [&](std::string_view name) { return http::Parameter(challenge, name, ','); };
    const auto realm = asked("realm");
    const auto theirs = asked("nonce");
    const auto opaque = asked("opaque");
    const auto algorithm = asked("algorithm");
    // A challenge that names no algorithm gets MD5.
    const auto hash = [&](const std::string& text) {
        return SameIgnoringCase(algorithm, "SHA-256") ? Hex(crypto::Sha256(AsBytes(text)))
                                                      : Hex(crypto::Md5(AsBytes(text)));
    };
    const auto who = hash(Format("{}:{}:{}", login.User, realm, login.Password));
    const auto what = hash(Format("{}:{}", method, path));
    const bool hasQuality = !asked("qop").empty();  // absent in the oldest form

    auto answer = Format(R"(Digest username="{}", realm="{}", nonce="{}", uri="{}")", login.User,
                         realm, theirs, path);
    if (!algorithm.empty()) answer += Format(", algorithm={}", algorithm);
    if (!opaque.empty()) answer += Format(R"(, opaque="{}")", opaque);
    if (!hasQuality) {
        return answer + Format(R"(, response="{}")", hash(Format("{}:{}:{}", who, theirs, what)));
    }
    // The server computes this hash again from the fields sent, so the count, the nonce and "auth"
    // must match the text below exactly.
    const auto response = hash(Format("{}:{}:00000001:{}:auth:{}", who, theirs, nonce, what));
    return answer +
           Format(R"(, qop=auth, nc=00000001, cnonce="{}", response="{}")", nonce, response);
}

}  // namespace tarnwel::ratgdo
