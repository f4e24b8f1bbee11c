#include "internal/update/release.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/curve25519.h"
#include "platform/crypto/hash.h"

namespace tarnwel::update {

std::optional<Version> Parse(std::string_view text) {
    const auto parts = Split(Trim(text), '.');
    Version version{};
    if (parts.size() != version.size()) return std::nullopt;
    for (size_t i = 0; i < parts.size(); i++) {
        const auto number = ParseNumber<uint64_t>(parts[i]);
        if (!number || std::to_string(*number) != parts[i]) return std::nullopt;  // 01
        version[i] = *number;
    }
    return version;
}

bool Newer(std::string_view current, std::string_view other) {
    const auto mine = Parse(current);
    const auto theirs = Parse(other);
    return mine && theirs && *theirs > *mine;
}

std::string KeyID(ByteView key) { return Hex(ByteView(crypto::Sha256(key)).first(8)); }

Result<std::vector<ReleaseKey>> ParseKeys(const std::vector<std::string>& texts) {
    std::vector<ReleaseKey> keys;
    for (const auto& text : texts) {
        const auto octets = DecodeBase64(text);
        ReleaseKey key;
        if (!octets || octets->size() != key.size()) {
            return Errorf("release key {} isn't an Ed25519 public key", QuoteStart(text, 12));
        }
        std::ranges::copy(*octets, key.begin());
        keys.push_back(key);
    }
    return keys;
}

Result<void> Verify(std::string_view sums, std::string_view signatures,
                    const std::vector<ReleaseKey>& keys) {
    if (keys.empty()) return Error("no release key to check the signature with");
    if (signatures.size() > MaxSignatures) {
        return Errorf("SHA256SUMS.txt.sig is bigger than {} bytes", MaxSignatures);
    }
    auto message = Copy(AsBytes(SignedContext));
    Append(message, AsBytes(sums));
    bool known = false;
    for (const auto line : Split(signatures, '\n')) {
        const auto fields = Words(line);
        if (fields.size() != 3 || fields[0] != "ed25519") continue;
        const auto key = std::ranges::find(keys, fields[1], KeyID);
        if (key == keys.end()) continue;
        known = true;
        const auto signature = DecodeBase64(fields[2]);
        if (signature && crypto::VerifyEd25519(*key, message, *signature)) return {};
    }
    return known ? Error("SHA256SUMS.txt doesn't match its signature")
                 : Error("SHA256SUMS.txt.sig isn't signed with a key this helper knows");
}

std::string Checksum(std::string_view sums, std::string_view file) {
    std::string sum;
    for (const auto line : Split(sums, '\n')) {
        const auto fields = Words(line);
        if (fields.size() != 2) continue;
        const auto name = fields[1].substr(fields[1].starts_with('*') ? 1 : 0);
        if (name == file) sum = LowerCase(fields[0]);
    }
    return sum;
}

}  // namespace tarnwel::update
