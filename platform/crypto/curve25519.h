#pragma once

#include <array>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::crypto {

inline constexpr ErrorKind ErrPeerKey{"crypto: the peer's key is not usable"};

using Key25519 = std::array<uint8_t, 32>;
using Ed25519Signature = std::array<uint8_t, 64>;

// Private keys (seed, secret) have 32 octets. Ed25519:
Key25519 Ed25519Public(ByteView seed);
Ed25519Signature SignEd25519(ByteView seed, ByteView message);
bool VerifyEd25519(ByteView publicKey, ByteView message, ByteView signature);

Key25519 X25519Public(ByteView secret);
// Fails for a peer's key of small order, since the result would be zero.
Result<Key25519> X25519(ByteView secret, ByteView peer);

}  // namespace tarnwel::crypto
