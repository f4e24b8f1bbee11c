#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "matter/cert/cert.h"
#include "matter/message/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/p256.h"

namespace tarnwel::sigma {

inline constexpr ErrorKind ErrKeyMismatch{"sigma: key does not match the NOC"};

// This node's identity on one fabric. Never changed once others can see it.
struct Fabric {
    cert::Cert Root;
    std::optional<Bytes> ICAC;  // the certificates as they travel
    Bytes NOC;
    crypto::P256Key Key;  // the node's operational key
    message::Key IPK;     // proves to others that one belongs to the fabric
    uint64_t FabricID = 0;
    uint64_t NodeID = 0;
    uint64_t CompressedID = 0;
    WallTime Begins;    // when the node's certificate began to count
    uint8_t Index = 0;  // given by the owner of the fabrics
};
using FabricList = std::vector<std::shared_ptr<const Fabric>>;

// Checks the certificates and that they belong to the key. Their dates matter only when a time is
// given.
Result<Fabric> NewFabric(ByteView root, const std::optional<Bytes>& icac, ByteView noc,
                         const crypto::P256Key& key, ByteView ipkEpochKey,
                         std::optional<WallTime> at = {});

// Names a node to those who know the fabric's IPK: others can't tell whom a Sigma1 is for.
crypto::Sha256Sum DestinationID(const message::Key& ipk, ByteView initiatorRandom,
                                const crypto::PointOctets& rootKey, uint64_t fabric, uint64_t node);

}  // namespace tarnwel::sigma
