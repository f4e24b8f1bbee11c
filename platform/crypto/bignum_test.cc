/*
 * Checks the three operations on known answers, with operands both longer than the modulus and
 * empty.
 */
#include "platform/crypto/bignum.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

using kit::FromHex;

// Modulo 2^64 - 59, a prime; the answers are Python's.
TEST(Bignum, ResultsHaveTheModulusLength) {
    const Bytes prime = FromHex("ffffffffffffffc5");
    const Bytes a = FromHex("0123456789abcdef0123456789abcdef"), b = FromHex("fedcba9876543210");
    EXPECT_EQ(Hex(ModPower(a, b, prime)), "32a0b5d74ad73ba5");
    EXPECT_EQ(Hex(ModMultiply(a, b, prime)), "aeafd3188009aa35");
    EXPECT_EQ(Hex(ModAdd(a, b, prime)), "4320fedcba98764f");
    // An empty operand counts as zero: as an exponent it gives 1, as a base 0, both padded to
    // eight octets.
    EXPECT_EQ(Hex(ModPower(a, {}, prime)), "0000000000000001");
    EXPECT_EQ(Hex(ModPower({}, b, prime)), "0000000000000000");
}

}  // namespace
}  // namespace tarnwel::crypto
