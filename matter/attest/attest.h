#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/crypto/p256.h"

// Device attestation: how a device proves its make to a controller.
namespace tarnwel::attest {

inline constexpr ErrorKind ErrMissingValue{"attest: missing value or nonce of the wrong size"};

struct Credentials {
    Bytes DAC;            // the device's certificate, X.509
    Bytes PAI;            // the certificate that issued the DAC
    Bytes CD;             // the certification declaration, CMS
    crypto::P256Key Key;  // the private key of the DAC
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;

    // Signs both, joined, with the device's key.
    crypto::RawSignature Sign(ByteView elements, ByteView challenge) const;
};

// The set that the program was built with: the standard's published test credentials unless the
// build names a folder of others (ATTESTATION). Fails when those don't belong together.
Result<Credentials> BuiltIn();

// The octets that the device signs, together with its session's attestation challenge. The nonce
// has 32 octets.
Result<Bytes> AttestationElements(ByteView declaration, ByteView nonce, uint32_t timestamp,
                                  ByteView firmware = {});
Result<Bytes> NOCSRElements(ByteView request, ByteView nonce, ByteView reserved1 = {},
                            ByteView reserved2 = {}, ByteView reserved3 = {});

// A node's key for one fabric, and the request for its certificate (PKCS#10).
crypto::P256Key NewOperationalKey();
Bytes CSR(const crypto::P256Key& key);

}  // namespace tarnwel::attest
