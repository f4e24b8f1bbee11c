#pragma once

#include <string>
#include <vector>

#include "base/clock.h"
#include "platform/crypto/p256.h"
#include "platform/crypto/random.h"

namespace tarnwel::crypto {

// The contents of a self-signed certificate for a server in the home.
struct CertificateRequest {
    std::string CommonName;
    std::string Organization;
    std::vector<std::string> DnsNames;
    std::vector<Bytes> Addresses;  // 4 or 16 octets each
    WallTime NotBefore;
    WallTime NotAfter;
};
Bytes SelfSigned(const P256Key& key, const CertificateRequest& request,
                 Random& random = SystemRandom());

inline constexpr ErrorKind ErrCertificate{"crypto: malformed certificate"};

// The parts of a certificate that the program needs.
struct Certificate {
    static Result<Certificate> Parse(ByteView der);

    Bytes Der;
    WallTime NotBefore;
    WallTime NotAfter;
    std::string CommonName;
    std::vector<std::string> DnsNames;
    std::vector<Bytes> Addresses;
    Bytes PublicPoint;  // 65 octets when the key is P-256, else empty
    Bytes SubjectKeyId;
    Bytes AuthorityKeyId;
};

// A PEM block of that kind ("CERTIFICATE").
std::string ToPem(std::string_view kind, ByteView der);

// A PKCS#10 request signed by the key; `organization` may be empty.
Bytes MakeSigningRequest(const P256Key& key, const std::string& organization);

}  // namespace tarnwel::crypto
