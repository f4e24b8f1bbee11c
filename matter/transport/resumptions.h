#pragma once

#include <optional>
#include <vector>

#include "matter/sigma/fabric.h"
#include "matter/sigma/resumption.h"

namespace tarnwel::transport {

// The saved records of CASE sessions, with which the next session with the same peer opens faster:
// one for each peer on each fabric, at most the newest 64.
class resumptions {
public:
    explicit resumptions(std::vector<sigma::Resumption> saved) : records(std::move(saved)) {}

    std::optional<sigma::Resumption> find(const sigma::ResumptionID& id) const;
    std::optional<sigma::Resumption> find(const sigma::Fabric& fabric, uint64_t peerNode) const;

    void keep(const sigma::Resumption& record);
    // Drops the records of all other fabrics. Returns true if there were any.
    bool keepOnly(const sigma::FabricList& fabrics);

    const std::vector<sigma::Resumption>& all() const { return records; }

private:
    std::vector<sigma::Resumption> records;  // oldest first
};

}  // namespace tarnwel::transport
