#pragma once

#include <openssl/ssl.h>

#include <optional>
#include <string_view>
#include <vector>

#include "platform/crypto/openssl.h"
#include "platform/tls/trust.h"

// For packages that pass OpenSSL's own objects to a library. Nobody else includes this.

namespace tarnwel::tls {

using crypto::owned;

// Makes a client's context check certificates by a Trust, except for the host's name: the caller
// must check that. It must outlive the handshakes.
class Verifier {
public:
    explicit Verifier(Trust trust) : trust(std::move(trust)) {}

    void Use(SSL_CTX* context);
    const std::optional<Error>& Refused() const { return refused; }  // by the Trust's Check

private:
    static int judge(X509_STORE_CTX* store, void* self);

    const Trust trust;
    std::optional<Error> refused;
};

// Makes "`what`: reason" from the library's queue of errors, and empties the queue.
Error LibraryError(std::string_view what);

}  // namespace tarnwel::tls
