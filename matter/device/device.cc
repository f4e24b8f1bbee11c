#include "matter/device/device.h"

#include <algorithm>

#include "matter/device/core.h"

namespace tarnwel::device {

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
    return std::any_of(inside->fabrics.begin(), inside->fabrics.end(),
                       [](const fabric& one) { return !one.joining; });
}

std::optional<Window> Device::Window() const {
    const MutexLock lock(inside->mutex);
    if (!inside->window) return std::nullopt;
    return inside->window->code;
}

bool Device::AdmitCommissioner() { return inside->admitCommissioner(); }

}  // namespace tarnwel::device
