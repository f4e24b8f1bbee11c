#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

struct ssl_ctx_st;

namespace tarnwel::tls {

// One side's identity in a connection: a certificate, the chain above it and its private key. Cheap
// to copy.
class Identity {
public:
    // Takes PEM blocks in any order in one text. The key must belong to the first certificate.
    static Result<Identity> FromPem(std::string_view text);

    const Bytes& Certificate() const;  // DER

private:
    struct state;
    explicit Identity(std::shared_ptr<const state> state) : what(std::move(state)) {}
    std::shared_ptr<const state> what;
    // For the connections of this package. Holds the certificate, its chain and the key.
    friend ssl_ctx_st* contextOf(const Identity& identity);
};

// SHA-256 of a certificate's DER octets, in lower-case hexadecimal digits.
std::string Fingerprint(ByteView certificate);

}  // namespace tarnwel::tls
