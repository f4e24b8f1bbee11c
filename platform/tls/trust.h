#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::tls {

inline constexpr ErrorKind ErrCertificate{"certificate not trusted"};

// Judges the certificates that a server presents (DER, its own first; never empty). It runs within
// the handshake: when it refuses, nothing of a request has left, and the caller gets its error.
using CertificateCheck = std::function<Result<void>(const std::vector<Bytes>& chain)>;

// What a client believes. As it stands: the system's authorities, and the certificate must be for
// the host that was asked for.
struct Trust {
    CertificateCheck Check;   // in place of the usual check of chain and name
    std::string Authorities;  // PEM; in place of the system's
};

// Only the certificate with this Fingerprint.
Trust Pinned(std::string fingerprint);

}  // namespace tarnwel::tls
