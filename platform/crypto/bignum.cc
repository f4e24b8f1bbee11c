/*
 * Does arithmetic modulo a number given as octets: the operands become library numbers, one
 * library function runs on them, and the result goes back to octets. The public functions differ
 * only in the function they hand to apply.
 */
#include "platform/crypto/bignum.h"

#include "platform/crypto/openssl.h"

namespace tarnwel::crypto {
namespace {

Bytes octets(const BIGNUM* number, size_t length) {
    Bytes result(length);
    fromNumber(number, result);
    return result;
}

using operation = int(BIGNUM*, const BIGNUM*, const BIGNUM*, const BIGNUM*, BN_CTX*);

Bytes apply(operation* operate, ByteView a, ByteView b, ByteView modulus) {
    const bigNumberSpace space(must(BN_CTX_secure_new()));
    const bigNumber result(must(BN_secure_new()));
    must(operate(result.get(), toNumber(a).get(), toNumber(b).get(), toNumber(modulus).get(),
                 space.get()) == 1);
    // The result is below the modulus, so the modulus's length has room for it.
    return octets(result.get(), modulus.size());
}

}  // namespace

Bytes ModPower(ByteView base, ByteView exponent, ByteView modulus) {
    return apply(
        [](BIGNUM* result, const BIGNUM* b, const BIGNUM* e, const BIGNUM* m, BN_CTX* space) {
            // The extra last argument is why a lambda is needed; null makes the library compute
            // its Montgomery values itself.
            return BN_mod_exp_mont_consttime(result, b, e, m, space, nullptr);
        },
        base, exponent, modulus);
}

Bytes ModMultiply(ByteView a, ByteView b, ByteView modulus) {
    return apply(BN_mod_mul, a, b, modulus);
}

Bytes ModAdd(ByteView a, ByteView b, ByteView modulus) { return apply(BN_mod_add, a, b, modulus); }

}  // namespace tarnwel::crypto
