#include "internal/helper/own_switch.h"

#include <utility>

namespace tarnwel::helper {

namespace {

// The switch that this thread is changing for the helper. Its callback runs on the same thread.
thread_local const cluster::OnOff* moving = nullptr;

}  // namespace

ownSwitch::ownSwitch(const core& shared, bool on, std::function<void(bool)> moved)
    : Cluster(std::make_shared<cluster::OnOff>(on, shared.clock)) {
    Cluster->OnChange = shared.Callback([own = Cluster.get(), moved = std::move(moved)](bool is) {
        if (moving != own) moved(is);
    });
}

void ownSwitch::Show(change& after, std::function<bool()> wanted) const {
    after.Show(std::move(wanted), [own = Cluster](bool on) {
        if (own->On() == on) return;
        const auto* before = std::exchange(moving, own.get());
        own->Set(on);
        moving = before;
    });
}

}  // namespace tarnwel::helper
