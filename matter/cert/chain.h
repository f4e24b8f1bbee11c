#pragma once

#include "matter/cert/cert.h"

namespace tarnwel::cert {

// The time for checking certificates. None while the clock can't be right, so that the home works
// even then.
std::optional<WallTime> Today(const Clock& clock);

// Checks that `node` belongs to the fabric of `root`, through `intermediate` if there is one.
// Without a time (the board doesn't know it yet) validity periods are not checked.
Result<void> VerifyChain(const Cert& node, const Cert* intermediate, const Cert& root,
                         std::optional<WallTime> at);

// Checks that a root certificate can found a fabric.
Result<void> ValidateRoot(const Cert& root);

// The short name that a fabric has on the network.
uint64_t CompressedFabricID(const crypto::PointOctets& rootKey, uint64_t fabric);

}  // namespace tarnwel::cert
