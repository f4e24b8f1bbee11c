#pragma once

#include "base/bytes.h"

namespace tarnwel::crypto {

// Whole numbers as big-endian octets, for protocols that calculate modulo a large prime. The power
// takes the same time for all exponents of one length. Results have the modulus's length.
// The modulus of a power must be odd.
Bytes ModPower(ByteView base, ByteView exponent, ByteView modulus);
Bytes ModMultiply(ByteView a, ByteView b, ByteView modulus);
Bytes ModAdd(ByteView a, ByteView b, ByteView modulus);
Bytes ModSubtract(ByteView a, ByteView b, ByteView modulus);

}  // namespace tarnwel::crypto
