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

// This node's identity on one fabric. It never changes after others can see it.
struct Fabric {
    cert::Cert Root;
    std::optional<Bytes> ICAC;  // the certificates in Matter's encoding
    Bytes NOC;
    crypto::P256Key Key;  // the node's operational key
    message::Key IPK;     // proves to others that the node belongs to the fabric
    uint64_t FabricID = 0;
    uint64_t NodeID = 0;
    uint64_t CompressedID = 0;
    WallTime Begins;    // the start of the node certificate's validity
    uint8_t Index = 0;  // chosen by the owner of the fabrics
};
using FabricList = std::vector<std::shared_ptr<const Fabric>>;

// Checks the certificates, and that they belong to the key. Dates are checked only when a time is
// given.
Result<Fabric> NewFabric(ByteView root, const std::optional<Bytes>& icac, ByteView noc,
                         const crypto::P256Key& key, ByteView ipkEpochKey,
                         std::optional<WallTime> at = {});

// Identifies a node to those who know the fabric's IPK. Others can't tell which node a Sigma1 is
// for.
crypto::Sha256Sum DestinationID(const message::Key& ipk, ByteView initiatorRandom,
                                const crypto::PointOctets& rootKey, uint64_t fabric, uint64_t node);

}  // namespace tarnwel::sigma
