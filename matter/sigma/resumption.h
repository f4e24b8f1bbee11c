#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "matter/sigma/fabric.h"
#include "platform/json/record.h"

namespace tarnwel::sigma {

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
