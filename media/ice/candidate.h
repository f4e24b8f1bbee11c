#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/net/address.h"

namespace tarnwel::ice {

inline constexpr ErrorKind ErrCandidate{"ice: malformed candidate"};

enum class CandidateType : uint8_t { Host, PeerReflexive, ServerReflexive, Relayed };

// An address at which one side may be reached over UDP.
struct Candidate {
    CandidateType Type = CandidateType::Host;
    net::Endpoint Address;
    uint32_t Priority = 0;

    // "candidate:1 1 udp 2130706431 10.0.0.7 40000 typ host" (RFC 8839, section 5.1).
    std::string Text() const;
};

// Returns nothing for a valid candidate that we can't use: over TCP, for RTCP only, or with a name
// (".local") in place of an address.
Result<std::optional<Candidate>> ParseCandidate(std::string_view text);

// RFC 8445, section 5.1.2. `rank` orders candidates of one type; 0 is the best.
uint32_t PriorityOf(CandidateType type, size_t rank);

}  // namespace tarnwel::ice
