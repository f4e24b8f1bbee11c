#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::tls {

// A certificate, the chain above it and its private key: who one side of a connection is. Cheap to
// copy.
class Identity {
public:
    // PEM blocks in any order in one text; the first certificate is the one of the key.
    static Result<Identity> FromPem(std::string_view text);

    const Bytes& Certificate() const;  // DER

private:
    struct state;
    explicit Identity(std::shared_ptr<const state> state) : what(std::move(state)) {}
    std::shared_ptr<const state> what;
    friend struct identityAccess;  // for the connections of this package
};

// SHA-256 of a certificate's DER octets, in small hexadecimal digits.
std::string Fingerprint(ByteView certificate);

}  // namespace tarnwel::tls
