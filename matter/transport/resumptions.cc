#include "matter/transport/resumptions.h"

#include <algorithm>

namespace tarnwel::transport {

namespace {

constexpr size_t max = 64;

bool belongs(const sigma::Resumption& record, const sigma::Fabric& fabric) {
    return record.FabricIndex == fabric.Index && record.FabricID == fabric.FabricID &&
           record.NodeID == fabric.NodeID;
}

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
        return record.PeerNodeID == peerNode && belongs(record, fabric);
    });
}

void resumptions::keep(const sigma::Resumption& record, const sigma::FabricList& fabrics) {
    std::erase_if(records, [&](const auto& other) {
        if (other.FabricIndex == record.FabricIndex && other.PeerNodeID == record.PeerNodeID) {
            return true;
        }
        return !fabrics.empty() && std::ranges::none_of(fabrics, [&](const auto& fabric) {
            return belongs(other, *fabric);
        });
    });
    records.push_back(record);
    if (records.size() > max) records.erase(records.begin(), records.end() - max);
}

}  // namespace tarnwel::transport
