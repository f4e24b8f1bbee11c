#pragma once

#include <openssl/ec.h>

#include "platform/crypto/openssl.h"
#include "platform/crypto/p256.h"

// For this package only: P-256 in the library's terms.

namespace tarnwel::crypto {

using curvePoint = owned<EC_POINT, EC_POINT_clear_free>;

const EC_GROUP* p256();
Result<curvePoint> toPoint(ByteView octets);  // 65 octets, or 33 compressed
PointOctets fromPoint(const EC_POINT* point);

// In constant time.
curvePoint timesBase(const Scalar& scalar);
curvePoint times(const EC_POINT* point, const Scalar& scalar);

// The key in the library's form, for certificates; lives as long as `key`.
EVP_PKEY* evpKeyOf(const P256Key& key);

}  // namespace tarnwel::crypto
