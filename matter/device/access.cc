/*
 * Answers whether a subject may use a cluster on an endpoint with a given privilege.
 * Device::Allowed looks through the access list under the mutex for one entry that fits in who
 * asks, in the privilege it grants and in what it targets. Entries aren't combined, and if none
 * fits, the answer is no.
 */
#include <algorithm>

#include "matter/device/core.h"

// Access checks.
namespace tarnwel::device {

namespace {

// A tag also stands for its later versions.
bool carries(const std::vector<uint32_t>& tags, uint64_t wanted) {
    // The cast drops the upper half, which marks a subject as a tag. Of 0xFFFFFFFD00050002 it
    // leaves 0x00050002, which an own 0x00050003 meets, but 0x00050001 doesn't.
    const auto tag = static_cast<uint32_t>(wanted);
    return std::any_of(tags.begin(), tags.end(), [&](uint32_t own) {
        return own >> 16 == tag >> 16 && (own & 0xFFFF) >= (tag & 0xFFFF);
    });
}

bool isFor(const ACLEntry& entry, const dm::Subject& subject) {
    if (entry.FabricIndex != subject.FabricIndex || entry.AuthMode != subject.AuthMode) {
        return false;
    }
    // Without subjects, the entry holds for everyone of its fabric and mode.
    return entry.Subjects.empty() ||
           std::any_of(entry.Subjects.begin(), entry.Subjects.end(), [&](uint64_t wanted) {
               const bool tag = subject.AuthMode == dm::AuthMode::CASE && isTag(wanted);
               return tag ? carries(subject.CATs, wanted) : wanted == subject.NodeID;
           });
}

bool covers(const Target& target, uint16_t endpoint, uint32_t cluster, const dm::Node* node) {
    if (target.Cluster && *target.Cluster != cluster) return false;
    if (target.Endpoint && *target.Endpoint != endpoint) return false;
    if (!target.DeviceType) return true;
    // A device type can only be checked on the endpoint itself, so without the node or the
    // endpoint such a target covers nothing.
    const auto found = node != nullptr ? node->Endpoint(endpoint) : nullptr;
    return found && std::any_of(found->DeviceTypes.begin(), found->DeviceTypes.end(),
                                [&](const auto& type) { return type.ID == *target.DeviceType; });
}

}  // namespace

bool Device::Allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                     dm::Privilege needed) const {
    const auto node = inside->config.Node.lock();
    const MutexLock lock(inside->mutex);
    return std::any_of(inside->acl.begin(), inside->acl.end(), [&](const ACLEntry& entry) {
        return isFor(entry, subject) && dm::Grants(entry.Privilege, needed) &&
               (entry.Targets.empty() ||
                std::any_of(entry.Targets.begin(), entry.Targets.end(), [&](const Target& target) {
                    return covers(target, endpoint, cluster, node.get());
                }));
    });
}

}  // namespace tarnwel::device
