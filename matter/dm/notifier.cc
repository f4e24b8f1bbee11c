/*
 * Passes a cluster's reports on to the node's tree. Each call locks a weak pointer first, so a
 * notifier that was never bound, or whose node is gone, does nothing, and a tree in use lives
 * until the call returns.
 */
#include "matter/dm/notifier.h"

#include "matter/dm/tree.h"
#include "matter/tlv/writer.h"

namespace tarnwel::dm {

Notifier::Notifier(std::weak_ptr<tree> node, uint16_t endpoint, uint32_t cluster)
    : node(std::move(node)), endpoint(endpoint), cluster(cluster) {}

void Notifier::Changed(std::initializer_list<uint32_t> attributes) const {
    Changed(std::span(attributes.begin(), attributes.size()));
}

void Notifier::Changed(std::span<const uint32_t> attributes) const {
    if (const auto live = node.lock()) live->Changed(endpoint, cluster, attributes);
}

uint64_t Notifier::Emit(uint32_t event, Priority priority, const Encoder& data,
                        uint8_t fabric) const {
    const auto live = node.lock();
    if (!live) return 0;
    // The data is encoded before the tree takes its mutex, so the encoder may call the node.
    tlv::Writer to;
    if (data) data(to, tlv::Anonymous);
    return live->Emit({.Endpoint = endpoint,
                       .Cluster = cluster,
                       .ID = event,
                       .Priority = priority,
                       .FabricIndex = fabric,
                       // If a cluster's data is broken, the event is still recorded without it.
                       .Data = to.Finish().value_or(Bytes())});
}

}  // namespace tarnwel::dm
