#include "matter/device/device.h"

#include <algorithm>

#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

// A tag also stands for its later versions.
bool carries(const std::vector<uint32_t>& tags, uint64_t wanted) {
    const auto tag = static_cast<uint32_t>(wanted);
    return std::ranges::any_of(tags, [&](uint32_t own) {
        return own >> 16 == tag >> 16 && (own & 0xFFFF) >= (tag & 0xFFFF);
    });
}

bool isFor(const ACLEntry& entry, const dm::Subject& subject) {
    if (entry.FabricIndex != subject.FabricIndex || entry.AuthMode != subject.AuthMode) {
        return false;
    }
    return entry.Subjects.empty() || std::ranges::any_of(entry.Subjects, [&](uint64_t wanted) {
               const bool tag = subject.AuthMode == dm::AuthMode::CASE && isTag(wanted);
               return tag ? carries(subject.CATs, wanted) : wanted == subject.NodeID;
           });
}

bool covers(const Target& target, uint16_t endpoint, uint32_t cluster, const dm::Node* node) {
    if (target.Cluster && *target.Cluster != cluster) return false;
    if (target.Endpoint && *target.Endpoint != endpoint) return false;
    if (!target.DeviceType) return true;
    const auto found = node != nullptr ? node->Endpoint(endpoint) : nullptr;
    return found && std::ranges::any_of(found->DeviceTypes, [&](const auto& type) {
               return type.ID == *target.DeviceType;
           });
}

}  // namespace

Result<std::shared_ptr<Device>> Device::Create(Config config, Clock& clock, const State& saved) {
    auto inside = std::make_shared<core>(std::move(config), clock);
    TRY(inside->restore(saved));
    return std::shared_ptr<Device>(new Device(std::move(inside)));
}

Device::~Device() { inside->stopTimers(); }

std::vector<std::shared_ptr<dm::Cluster>> Device::Clusters() const {
    return {newAccessControl(inside), newGeneralCommissioning(inside),
            newAdminCommissioning(inside), newOperationalCredentials(inside), newGroupKeys(inside)};
}

std::shared_ptr<const Current<sigma::FabricList>> Device::Fabrics() const {
    return inside->identities;
}

bool Device::Commissioned() const {
    const MutexLock lock(inside->mutex);
    return std::ranges::any_of(inside->fabrics, [](const fabric& one) { return !one.joining; });
}

std::optional<Window> Device::Window() const {
    const MutexLock lock(inside->mutex);
    if (!inside->window) return std::nullopt;
    return inside->window->code;
}

bool Device::AdmitCommissioner() {
    const MutexLock lock(inside->mutex);
    if (!inside->window) return false;
    if (!inside->failSafe) inside->arm(0, usualFailSafe);
    return true;
}

bool Device::Allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                     dm::Privilege needed) const {
    const auto node = inside->config.Node.lock();
    const MutexLock lock(inside->mutex);
    return std::ranges::any_of(inside->acl, [&](const ACLEntry& entry) {
        return isFor(entry, subject) && dm::Grants(entry.Privilege, needed) &&
               (entry.Targets.empty() ||
                std::ranges::any_of(entry.Targets, [&](const Target& target) {
                    return covers(target, endpoint, cluster, node.get());
                }));
    });
}

}  // namespace tarnwel::device
