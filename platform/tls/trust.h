#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::tls {

inline constexpr ErrorKind ErrCertificate{"certificate not trusted"};

// Checks the certificates that a server presents (DER, its own first; never empty). It runs during
// the handshake: if it refuses, nothing of a request has been sent, and the caller gets its error.
using CertificateCheck = std::function<Result<void>(const std::vector<Bytes>& chain)>;

// Which servers a client trusts. By default it uses the system's authorities, and the certificate
// must be for the requested host. SSL_CERT_FILE and SSL_CERT_DIR name other authorities.
struct Trust {
    CertificateCheck Check;   // replaces the usual check of chain and name
    std::string Authorities;  // PEM; replaces the system's
    // For a device that supports nothing better: TLS from 1.0 on, short keys, RSA key exchange.
    bool Legacy = false;
};

// Trust on first use, for devices that sign their own certificates. Until there is a pin, any
// certificate passes. Learn pins the one last seen: call it when the device has authenticated
// itself over that connection, and save the Fingerprint if it returns true.
//
// Any thread may call it.
class Pin {
public:
    // `fingerprint` is the saved pin or empty. A handshake with another certificate fails with
    // `changed`.
    explicit Pin(std::string_view fingerprint, Error changed = ErrCertificate);

    tls::Trust Trust();                          // the pin must outlive all its users
    bool Learn();                                // true when this call set the pin
    void Replace(std::string_view fingerprint);  // if empty, any certificate passes again
    std::string Fingerprint() const;

private:
    const Error changed;

    mutable Mutex mutex;
    std::string pinned GUARDED_BY(mutex);
    std::string seen GUARDED_BY(mutex);
};

}  // namespace tarnwel::tls
