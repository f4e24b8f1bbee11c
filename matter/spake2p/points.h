#pragma once

#include "matter/spake2p/spake2p.h"

// Inside this package only.

namespace tarnwel::spake2p {

Result<crypto::Point> parsePoint(ByteView octets);  // uncompressed

// Checks the verifier and gives its point L.
Result<crypto::Point> checkVerifier(const Verifier& verifier);

}  // namespace tarnwel::spake2p
