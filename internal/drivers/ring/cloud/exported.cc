#include "internal/drivers/ring/cloud/exported.h"

#include "base/base64.h"
#include "base/text.h"
#include "internal/drivers/ring/cloud/settings.h"

namespace tarnwel::ring {
namespace {

constexpr size_t privateKeySize = 32;
constexpr size_t publicKeySize = 65;
constexpr size_t authSecretSize = 16;

json::Value parseOrNull(std::string_view text) { return json::Parse(text).value_or(json::Value()); }

// Empty if the text isn't URL-safe base64.
Bytes keyIn(const json::Value& value) {
    std::string_view text = value.Text();
    while (text.ends_with('=')) text.remove_suffix(1);
    return DecodeBase64Url(text).value_or(Bytes());
}

std::optional<push::Credentials> parsePNC(const json::Value& given) {
    const auto pnc = given.Is() == json::Kind::Text ? parseOrNull(given.Text()) : given;
    const auto& gcm = pnc["gcm"];
    push::Credentials found{
        .AppID = gcm["appId"].Text(),
        .Endpoint = setting::PushSend.Get() + "/fcm/send/" + gcm["token"].Text(),
        .Token = pnc["fcm"]["token"].Text(),
        .PrivateKey = keyIn(pnc["keys"]["privateKey"]),
        .PublicKey = keyIn(pnc["keys"]["publicKey"]),
        .AuthSecret = keyIn(pnc["keys"]["authSecret"]),
    };
    // The private key is a number, written without its leading zeros.
    if (auto& key = found.PrivateKey; !key.empty() && key.size() < privateKeySize) {
        key.insert(key.begin(), privateKeySize - key.size(), 0);
    }

    const auto id = ParseNumber<uint64_t>(gcm["androidId"].Text());
    const auto token = ParseNumber<uint64_t>(gcm["securityToken"].Text());
    found.AndroidID = id.value_or(0);
    found.SecurityToken = token.value_or(0);
    const bool complete = id && token && !found.Token.empty() && !gcm["token"].Text().empty() &&
                          found.PrivateKey.size() == privateKeySize &&
                          found.PublicKey.size() == publicKeySize &&
                          found.AuthSecret.size() == authSecretSize;
    if (!complete) return std::nullopt;
    return found;
}

}  // namespace

ExportedToken ParseRefreshToken(std::string_view text) {
    const std::string trimmed(Trim(text));
    for (const char* missingPadding : {"", "=", "=="}) {
        const auto octets = DecodeBase64(trimmed + missingPadding);
        if (!octets) continue;
        const auto document = parseOrNull(AsText(*octets));
        if (document["rt"].Text().empty()) continue;
        return {document["rt"].Text(), document["hid"].Text(), parsePNC(document["pnc"])};
    }
    return {.Refresh = trimmed};
}

}  // namespace tarnwel::ring
