#include "internal/helper/own_switch.h"

#include <utility>

namespace tarnwel::helper {

namespace {

// The switch that this thread is moving for the helper: it calls back on the same thread.
thread_local const cluster::OnOff* moving = nullptr;

}  // namespace

ownSwitch::ownSwitch(Clock& clock, std::function<void(bool)> moved)
    : Cluster(std::make_shared<cluster::OnOff>(false, clock)) {
    Cluster->OnChange = [own = Cluster.get(), moved = std::move(moved)](bool on) {
        if (moving != own) moved(on);
    };
}

void ownSwitch::Set(bool on) {
    const auto* before = std::exchange(moving, Cluster.get());
    Cluster->Set(on);
    moving = before;
}

}  // namespace tarnwel::helper
