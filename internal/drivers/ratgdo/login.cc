#include "internal/drivers/ratgdo/login.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/md5.h"

namespace tarnwel::ratgdo {
namespace {

// The value of `name="value"` or `name=value` in a challenge, or "".
std::string_view parameter(std::string_view challenge, std::string_view name) {
    while (!challenge.empty()) {
        const auto equals = challenge.find('=');
        if (equals == challenge.npos) return "";
        const auto found = Trim(challenge.substr(0, equals));
        challenge.remove_prefix(equals + 1);
        const bool isQuoted = challenge.starts_with('"');
        if (isQuoted) challenge.remove_prefix(1);
        const auto end = std::min(challenge.find(isQuoted ? '"' : ','), challenge.size());
        if (SameIgnoringCase(found, name)) return challenge.substr(0, end);
        challenge.remove_prefix(end);
        challenge.remove_prefix(std::min(challenge.find_first_not_of("\", "), challenge.size()));
    }
    return "";
}

}  // namespace

std::string Authorization(const Login& login, std::string_view challenge, std::string_view method,
                          std::string_view path, std::string_view nonce) {
    constexpr std::string_view digest = "Digest ";
    if (!SameIgnoringCase(challenge.substr(0, digest.size()), digest)) {
        return "Basic " + EncodeBase64(AsBytes(login.User + ":" + login.Password));
    }
    challenge.remove_prefix(digest.size());
    const auto realm = parameter(challenge, "realm");
    const auto theirs = parameter(challenge, "nonce");
    const auto opaque = parameter(challenge, "opaque");
    const auto algorithm = parameter(challenge, "algorithm");
    const auto hash = [&](const std::string& text) {
        return SameIgnoringCase(algorithm, "SHA-256") ? Hex(crypto::Sha256(AsBytes(text)))
                                                      : Hex(crypto::Md5(AsBytes(text)));
    };
    const auto who = hash(Format("{}:{}:{}", login.User, realm, login.Password));
    const auto what = hash(Format("{}:{}", method, path));
    const bool hasQuality = !parameter(challenge, "qop").empty();  // absent in the oldest form

    auto answer = Format(R"(Digest username="{}", realm="{}", nonce="{}", uri="{}")", login.User,
                         realm, theirs, path);
    if (!algorithm.empty()) answer += Format(", algorithm={}", algorithm);
    if (!opaque.empty()) answer += Format(R"(, opaque="{}")", opaque);
    if (!hasQuality) {
        return answer + Format(R"(, response="{}")", hash(Format("{}:{}:{}", who, theirs, what)));
    }
    const auto response = hash(Format("{}:{}:00000001:{}:auth:{}", who, theirs, nonce, what));
    return answer +
           Format(R"(, qop=auth, nc=00000001, cnonce="{}", response="{}")", nonce, response);
}

}  // namespace tarnwel::ratgdo
