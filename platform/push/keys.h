#pragma once

#include <map>
#include <string>

#include "platform/crypto/p256.h"
#include "platform/push/credentials.h"

namespace tarnwel::push {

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
