#pragma once

#include <functional>
#include <memory>

#include "internal/helper/core.h"
#include "matter/cluster/on_off.h"

namespace tarnwel::helper {

// A switch that both controllers and the helper change. Only changes by controllers are reported.
class ownSwitch {
public:
    ownSwitch(const core& shared, bool on, std::function<void(bool on)> moved);

    // After the change, sets it to the result of `wanted`; see change::Show.
    void Show(change& after, std::function<bool()> wanted) const;

    const std::shared_ptr<cluster::OnOff> Cluster;
};

}  // namespace tarnwel::helper
