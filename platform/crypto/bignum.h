#pragma once

#include "base/bytes.h"

namespace tarnwel::crypto {

// Whole numbers as big-endian octets, for protocols that calculate modulo a large prime. ModPower
// takes the same time for all exponents of one length, and needs an odd modulus. Results have the
// modulus's length.
Bytes ModPower(ByteView base, ByteView exponent, ByteView modulus);
Bytes ModMultiply(ByteView a, ByteView b, ByteView modulus);
Bytes ModAdd(ByteView a, ByteView b, ByteView modulus);

}  // namespace tarnwel::crypto
