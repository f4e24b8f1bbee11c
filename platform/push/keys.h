#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/crypto/p256.h"
#include "platform/json/record.h"

namespace tarnwel::push {

// The result of a registration. Keep it private, and pass it back unchanged.
struct Credentials {
    std::string AppID;
    uint64_t AndroidID = 0;
    std::string Endpoint;
    uint64_t SecurityToken = 0;
    std::string Token;  // a sender addresses this receiver by it
    Bytes PrivateKey;
    Bytes PublicKey;
    Bytes AuthSecret;

    bool operator==(const Credentials&) const = default;
};

inline void Describe(json::Fields& fields, Credentials& credentials) {
    fields("appId", credentials.AppID);
    fields("androidId", credentials.AndroidID);
    fields("endpoint", credentials.Endpoint);
    fields("securityToken", credentials.SecurityToken);
    fields("token", credentials.Token);
    fields("privateKey", credentials.PrivateKey);
    fields("publicKey", credentials.PublicKey);
    fields("authSecret", credentials.AuthSecret);
}

inline constexpr ErrorKind ErrMalformed{"push: malformed message"};

struct Notification {
    std::string ID;  // the same when it is delivered again
    std::map<std::string, std::string> Headers;
    Bytes Sealed;
};

// Decrypts what senders encrypt for a receiver: "aes128gcm" (RFC 8291 on RFC 8188), or, without
// that content encoding, the "aesgcm" of the drafts before it.
class Keys {
public:
    static Result<Keys> Of(const Credentials& credentials);

    Result<Bytes> Decipher(const Notification& notification) const;

private:
    Keys(crypto::P256Key own, Bytes secret) : own(std::move(own)), secret(std::move(secret)) {}
    Result<Bytes> aes128gcm(ByteView sealed) const;
    Result<Bytes> aesgcm(const Notification& notification) const;

    crypto::P256Key own;
    Bytes secret;
};

}  // namespace tarnwel::push
