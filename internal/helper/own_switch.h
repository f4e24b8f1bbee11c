#pragma once

#include <functional>
#include <memory>

#include "internal/helper/core.h"
#include "matter/cluster/on_off.h"

namespace tarnwel::helper {

// A switch that controllers move and the helper too. Only what controllers do is told.
class ownSwitch {
public:
    ownSwitch(const core& shared, bool on, std::function<void(bool on)> moved);

    // Moves it after the change to where `wanted` says; see change::Show.
    void Show(change& after, std::function<bool()> wanted) const;

    const std::shared_ptr<cluster::OnOff> Cluster;
};

}  // namespace tarnwel::helper
