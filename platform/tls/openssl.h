#pragma once

#include <openssl/ssl.h>

#include <optional>
#include <string_view>
#include <vector>

#include "platform/crypto/openssl.h"
#include "platform/tls/trust.h"

// For the packages that hand OpenSSL's own objects to a library. Nobody else includes this.

namespace tarnwel::tls {

using crypto::owned;

// Makes a client's context believe what a Trust says, but for the host's name: that check is the
// caller's. It must outlive the handshakes.
class Verifier {
public:
    explicit Verifier(Trust trust) : trust(std::move(trust)) {}

    void Use(SSL_CTX* context);
    const std::optional<Error>& Refused() const { return refused; }  // by the trust's Check

private:
    static int judge(X509_STORE_CTX* store, void* self);

    const Trust trust;
    std::optional<Error> refused;
};

Bytes Der(X509* certificate);

// "`what`: reason" out of the library's queue of errors, which is empty afterwards.
Error LibraryError(std::string_view what);

}  // namespace tarnwel::tls
