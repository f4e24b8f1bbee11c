/*
 * Keeps CASE resumption records in a vector ordered by age, which keep maintains by appending at
 * the end and cutting at the front. The lookups scan it and return copies, so a later change
 * doesn't touch what a caller holds.
 */
#include "matter/transport/resumptions.h"

#include <algorithm>

namespace tarnwel::transport {

namespace {

constexpr size_t max = 64;

template <class Wanted>
std::optional<sigma::Resumption> first(const std::vector<sigma::Resumption>& of, Wanted wanted) {
    const auto place = std::ranges::find_if(of, wanted);
    if (place == of.end()) return {};
    return *place;
}

}  // namespace

std::optional<sigma::Resumption> resumptions::find(const sigma::ResumptionID& id) const {
    return first(records, [&](const auto& record) { return record.ID == id; });
}

std::optional<sigma::Resumption> resumptions::find(const sigma::Fabric& fabric,
                                                   uint64_t peerNode) const {
    return first(records, [&](const auto& record) {
        return record.PeerNodeID == peerNode && record.BelongsTo(fabric);
    });
}

void resumptions::keep(const sigma::Resumption& record) {
    // Compares the index alone, so a record of a former fabric with the same index goes too.
    // Erasing before appending also makes a renewed record the newest.
    std::erase_if(records, [&](const auto& other) {
        return other.FabricIndex == record.FabricIndex && other.PeerNodeID == record.PeerNodeID;
    });
    records.push_back(record);
    // Cuts from the oldest: with 65 records, one goes.
    if (records.size() > max) records.erase(records.begin(), records.end() - max);
}

bool resumptions::keepOnly(const sigma::FabricList& fabrics) {
    const auto isStale = [&](const sigma::Resumption& record) {
        return std::ranges::none_of(fabrics, [&](const auto& f) { return record.BelongsTo(*f); });
    };
    return std::erase_if(records, isStale) > 0;
}

}  // namespace tarnwel::transport
