/*
 * Turns a passcode into the two scalars of the prover, and those into the verifier that a device
 * stores. NewVerifier builds on ComputeW0W1, so both sides share the same limits and derivation.
 * UnmarshalBinary reverses MarshalBinary but checks the values before it returns them.
 */
#include <algorithm>

#include "base/text.h"
#include "matter/spake2p/points.h"
#include "matter/spake2p/spake2p.h"
#include "platform/crypto/secret.h"

namespace tarnwel::spake2p {

Secrets::~Secrets() {
    crypto::Wipe(W0);
    crypto::Wipe(W1);
}

Result<Secrets> ComputeW0W1(uint32_t passcode, ByteView salt, uint32_t iterations) {
    if (salt.size() < MinSalt || salt.size() > MaxSalt) {
        return Errorf("spake2p: salt is {} bytes, want {} to {}", salt.size(), MinSalt, MaxSalt);
    }
    if (iterations < MinIterations || iterations > MaxIterations) {
        return Errorf("spake2p: {} PBKDF2 iterations, want {} to {}", iterations, MinIterations,
                      MaxIterations);
    }
    // Uses many more octets than a scalar has, so that the remainder is evenly distributed.
    constexpr size_t wide = 40;
    // The passcode enters as a little-endian number, not as digits: 20202021 is 0x01344225, hence
    // 25 42 34 01.
    Bytes password;
    AppendLittle(password, passcode);
    Bytes octets = crypto::Pbkdf2Sha256(password, salt, iterations, 2 * wide);
    // Declared after the buffers, so these are destroyed before them, and after the return value
    // has been built.
    const crypto::Wiper wiper(octets), wipePassword(password);
    return Secrets{crypto::ReduceScalar(ByteView(octets).first(wide)),
                   crypto::ReduceScalar(ByteView(octets).last(wide))};
}

Result<Verifier> NewVerifier(uint32_t passcode, ByteView salt, uint32_t iterations) {
    TRY(const auto secrets, ComputeW0W1(passcode, salt, iterations));
    // Of W1 the verifier gets just its product with the base point.
    return Verifier{secrets.W0, crypto::Point::Base().Times(secrets.W1).Octets()};
}

Bytes Verifier::MarshalBinary() const {
    Bytes octets = Copy(W0);
    Append(octets, L);
    return octets;
}

Result<Verifier> Verifier::UnmarshalBinary(ByteView octets) {
    Verifier verifier;
    constexpr size_t length = sizeof verifier.W0 + sizeof verifier.L;
    // With exactly 32 + 65 octets, neither copy below can run past the input.
    if (octets.size() != length) {
        return Errorf("spake2p: verifier is {} bytes, want {}", octets.size(), length);
    }
    std::copy_n(octets.begin(), verifier.W0.size(), verifier.W0.begin());
    std::copy_n(octets.begin() + verifier.W0.size(), verifier.L.size(), verifier.L.begin());
    TRY(checkVerifier(verifier));
    return verifier;
}

}  // namespace tarnwel::spake2p
