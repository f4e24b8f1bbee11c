#include "platform/push/keys.h"

#include <algorithm>

#include "base/base64.h"
#include "base/cursor.h"
#include "base/text.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"

namespace tarnwel::push {
namespace {

constexpr size_t saltSize = 16, keySize = 16, nonceSize = 12, tagSize = 16, materialSize = 32;
constexpr size_t draftRecordSize = 4096 + tagSize;

// The "info" of a key derivation: the label, a zero, and what follows.
Bytes info(std::string_view label, std::initializer_list<ByteView> more = {}) {
    auto octets = Copy(AsBytes(label));
    octets.push_back(0);
    for (const auto part : more) Append(octets, part);
    return octets;
}

// Decrypts the records; the results still have their padding. A record's number is part of its
// nonce.
Result<std::vector<Bytes>> openRecords(ByteView sealed, size_t recordSize, ByteView key,
                                       ByteView firstNonce) {
    if (sealed.empty() || recordSize <= tagSize) return ErrMalformed;
    std::vector<Bytes> records;
    for (Cursor in(sealed); !in.AtEnd();) {
        auto nonce = Copy(firstNonce.first(nonceSize - sizeof(uint64_t)));
        AppendBig<uint64_t>(nonce,
                            ReadBig<uint64_t>(firstNonce.last(sizeof(uint64_t))) ^ records.size());
        TRY(auto record, crypto::OpenGcm(key, nonce, in.Take(std::min(recordSize, in.Left())), {}));
        records.push_back(std::move(record));
    }
    return records;
}

// The octets of "dh" in a header such as "dh=BP4z…; p256ecdsa=BDd3…".
Result<Bytes> parameter(const Notification& notification, const std::string& header,
                        std::string_view start) {
    const auto found = notification.Headers.find(header);
    if (found == notification.Headers.end()) return ErrMalformed;
    const auto at = found->second.find(start);
    if (at == std::string::npos) return ErrMalformed;

    const auto value = std::string_view(found->second).substr(at + start.size());
    auto octets = DecodeBase64Url(value.substr(0, value.find_first_of("=;, ")));
    if (!octets) return ErrMalformed;
    return std::move(*octets);
}

}  // namespace

Result<Keys> Keys::Of(const Credentials& credentials) {
    // Other programs save the number without its leading zeros.
    auto scalar = credentials.PrivateKey;
    constexpr auto size = sizeof(crypto::Scalar);
    scalar.insert(scalar.begin(), size - std::min(size, scalar.size()), 0);
    TRY(auto own, crypto::P256Key::FromScalar(scalar));
    return Keys(std::move(own), credentials.AuthSecret);
}

Result<Bytes> Keys::Decipher(const Notification& notification) const {
    const auto encoding = notification.Headers.find("content-encoding");
    if (encoding != notification.Headers.end() && encoding->second == "aes128gcm") {
        return aes128gcm(notification.Sealed);
    }
    return aesgcm(notification);
}

// salt (16) | record size (4) | length (1) | the sender's key | records
Result<Bytes> Keys::aes128gcm(ByteView sealed) const {
    Cursor in(sealed);
    const auto salt = in.Take(saltSize);
    const auto recordSize = in.Big<uint32_t>();
    const auto sender = in.Take(in.Octet());
    if (in.Failed()) return ErrMalformed;

    TRY(const auto shared, own.SharedSecret(sender));
    const auto material = crypto::HkdfSha256(
        shared, secret, info("WebPush: info", {own.Public(), sender}), materialSize);
    const auto key =
        crypto::HkdfSha256(material, salt, info("Content-Encoding: aes128gcm"), keySize);
    const auto nonce =
        crypto::HkdfSha256(material, salt, info("Content-Encoding: nonce"), nonceSize);
    TRY(auto records, openRecords(in.Rest(), recordSize, key, nonce));

    // A record ends with 1, the last with 2, and then any number of zeros.
    Bytes plain;
    for (auto& record : records) {
        while (!record.empty() && record.back() == 0) record.pop_back();
        if (record.empty() || record.back() != (&record == &records.back() ? 2 : 1)) {
            return ErrMalformed;
        }
        record.pop_back();
        Append(plain, record);
    }
    return plain;
}

Result<Bytes> Keys::aesgcm(const Notification& notification) const {
    TRY(const auto sender, parameter(notification, "crypto-key", "dh="));
    TRY(const auto salt, parameter(notification, "encryption", "salt="));
    TRY(const auto shared, own.SharedSecret(sender));

    auto keys = info("P-256");
    for (const ByteView point : {ByteView(own.Public()), ByteView(sender)}) {
        AppendBig(keys, static_cast<uint16_t>(point.size()));
        Append(keys, point);
    }
    const auto material =
        crypto::HkdfSha256(shared, secret, info("Content-Encoding: auth"), materialSize);
    const auto key =
        crypto::HkdfSha256(material, salt, info("Content-Encoding: aesgcm", {keys}), keySize);
    const auto nonce =
        crypto::HkdfSha256(material, salt, info("Content-Encoding: nonce", {keys}), nonceSize);
    TRY(const auto records, openRecords(notification.Sealed, draftRecordSize, key, nonce));

    // A record begins with its padding: the length, then the octets.
    Bytes plain;
    for (const auto& record : records) {
        Cursor in(record);
        in.Skip(in.Big<uint16_t>());
        if (in.Failed()) return ErrMalformed;
        Append(plain, in.Rest());
    }
    return plain;
}

}  // namespace tarnwel::push
