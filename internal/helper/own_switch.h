#pragma once

#include <functional>
#include <memory>

#include "matter/cluster/on_off.h"

namespace tarnwel::helper {

// A switch that controllers move and the helper too. Only what controllers do is told.
class ownSwitch {
public:
    ownSwitch(Clock& clock, std::function<void(bool on)> moved);

    bool On() const { return Cluster->On(); }
    void Set(bool on);

    const std::shared_ptr<cluster::OnOff> Cluster;
};

}  // namespace tarnwel::helper
