#pragma once

#include <cstdint>

#include "base/result.h"
#include "matter/tlv/node.h"
#include "matter/tlv/writer.h"

namespace tarnwel::pase {

// Session parameters that each side of a new session tells the other. Zero means that one isn't
// given.
struct SessionParams {
    uint32_t IdleInterval = 0;     // ms between retransmissions to a node that may sleep
    uint32_t ActiveInterval = 0;   // ms, to one that is awake
    uint16_t ActiveThreshold = 0;  // ms for which it stays awake after a message
    uint16_t DataModelRevision = 0;
    uint16_t InteractionModelRevision = 0;
    uint32_t SpecificationVersion = 0;
    uint16_t MaxPathsPerInvoke = 0;

    bool operator==(const SessionParams&) const = default;
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

// The parameters of this node.
inline constexpr SessionParams DefaultParams{
    .IdleInterval = 500,
    .ActiveInterval = 300,
    .ActiveThreshold = 4000,
    .DataModelRevision = 22,
    .InteractionModelRevision = 12,
    .SpecificationVersion = 0x01070000,
    .MaxPathsPerInvoke = 1,
};

// Absent ones are zero.
Result<SessionParams> ParseSessionParams(const tlv::Node& structure);

}  // namespace tarnwel::pase
