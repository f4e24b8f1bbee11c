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

// Lets a client's context judge the server by a CertificateCheck. It must outlive the handshakes.
class OwnCheck {
public:
    explicit OwnCheck(CertificateCheck check) : check(std::move(check)) {}

    void Use(SSL_CTX* context);
    const std::optional<Error>& Refused() const { return refused; }

private:
    static int judge(X509_STORE_CTX* store, void* self);

    const CertificateCheck check;
    std::optional<Error> refused;
};

Bytes Der(X509* certificate);

// "`what`: reason" out of the library's queue of errors, which is empty afterwards.
Error LibraryError(std::string_view what);

}  // namespace tarnwel::tls
