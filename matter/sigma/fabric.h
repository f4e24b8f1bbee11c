#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "matter/cert/cert.h"
#include "matter/message/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/p256.h"
#include "platform/json/record.h"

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

using ResumptionID = std::array<uint8_t, 16>;

// Lets two nodes that had a session open the next one without certificates. Both keep such a
// record, and each session replaces it with one that has a new ID.
struct Resumption {
    ResumptionID ID{};
    std::array<uint8_t, 32> Secret{};
    uint8_t FabricIndex = 0;  // on this node
    Bytes RootKey;
    uint64_t FabricID = 0;
    uint64_t NodeID = 0;
    uint64_t PeerNodeID = 0;
    std::vector<uint32_t> PeerCATs;

    // A record replaces certificates, so it is valid only under the root that they were checked
    // against. The numbers prove nothing: an index is used again, and anybody can choose the ids.
    bool BelongsTo(const Fabric& fabric) const {
        return Equal(RootKey, fabric.Root.PublicKey) && FabricIndex == fabric.Index &&
               FabricID == fabric.FabricID && NodeID == fabric.NodeID;
    }
};

inline void Describe(json::Fields& fields, Resumption& resumption) {
    fields("ID", resumption.ID);
    fields("Secret", resumption.Secret);
    fields("FabricIndex", resumption.FabricIndex);
    fields("RootKey", resumption.RootKey, json::OmitEmpty);
    fields("FabricID", resumption.FabricID);
    fields("NodeID", resumption.NodeID);
    fields("PeerNodeID", resumption.PeerNodeID);
    fields("PeerCATs", resumption.PeerCATs, json::OmitEmpty);
}

}  // namespace tarnwel::sigma
