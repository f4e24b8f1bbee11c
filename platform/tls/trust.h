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

// Judges the certificates that a server presents (DER, its own first; never empty). It runs within
// the handshake: when it refuses, nothing of a request has left, and the caller gets its error.
using CertificateCheck = std::function<Result<void>(const std::vector<Bytes>& chain)>;

// What a client believes. As it stands: the system's authorities, and the certificate must be for
// the host that was asked for. SSL_CERT_FILE and SSL_CERT_DIR name other authorities of the system.
struct Trust {
    CertificateCheck Check;   // in place of the usual check of chain and name
    std::string Authorities;  // PEM; in place of the system's
    // For a device that speaks nothing better: TLS from 1.0 on, short keys, RSA key exchange.
    bool Legacy = false;
};

// Trust on first use, for devices that sign their own certificates. Until there is a pin, any
// certificate passes. Learn makes the one last seen the pin: call it when the device has proved
// itself over that connection, and save the Fingerprint if it says so.
//
// Any thread may call it.
class Pin {
public:
    // `fingerprint` is the saved pin or empty; `changed` what a handshake with another fails with.
    explicit Pin(std::string_view fingerprint, Error changed = ErrCertificate);

    tls::Trust Trust();  // the pin must outlive all who are given it
    bool Learn();        // true when this call made the pin
    std::string Fingerprint() const;

private:
    const Error changed;

    mutable Mutex mutex;
    std::string pinned GUARDED_BY(mutex);
    std::string seen GUARDED_BY(mutex);
};

}  // namespace tarnwel::tls
