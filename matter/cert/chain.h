#pragma once

#include "matter/cert/cert.h"

namespace tarnwel::cert {

// The time at which certificates are judged. None while the clock can't be right: the home shall
// work all the same.
std::optional<WallTime> Today(const Clock& clock);

// Whether `node` belongs to the fabric of `root`, by way of `intermediate` if there is one. Without
// a time (a board that does not know it yet) validity periods are not looked at.
Result<void> VerifyChain(const Cert& node, const Cert* intermediate, const Cert& root,
                         std::optional<WallTime> at);

// What a root certificate needs to found a fabric.
Result<void> ValidateRoot(const Cert& root);

// The short name that a fabric has on the network.
uint64_t CompressedFabricID(const crypto::PointOctets& rootKey, uint64_t fabric);

}  // namespace tarnwel::cert
