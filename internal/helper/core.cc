/*
 * Carries out what a change of the state has collected, and keeps the helper's own switching apart
 * from that of controllers. The state is saved under the mutex, while clusters are touched only
 * after its release, since their callbacks take it again.
 */
#include "internal/helper/core.h"

namespace tarnwel::helper {

namespace {

// The switch that this thread is changing for the helper. Its callback runs on the same thread.
thread_local const cluster::OnOff* moving = nullptr;

}  // namespace

change::change(core& shared) NO_THREAD_SAFETY_ANALYSIS : shared(shared) { shared.mutex.Lock(); }

change::~change() NO_THREAD_SAFETY_ANALYSIS {
    // Still under the mutex, so that states are handed over in the order of their changes.
    if (save && shared.config.OnSave) shared.config.OnSave(shared.state);
    shared.mutex.Unlock();
    shared.changed.NotifyAll();
    if (save && first && shared.config.Flush) shared.config.Flush();
    for (const auto& work : after) work();
}

void change::Then(std::function<void()> work) { after.push_back(std::move(work)); }

void change::Log(std::string line) {
    Then([&shared = shared, line = std::move(line)] { shared.Log(line); });
}

ownSwitch::ownSwitch(const core& shared, bool on, std::function<void(bool)> moved)
    : Cluster(std::make_shared<cluster::OnOff>(on, shared.clock)) {
    Cluster->OnChange = shared.Callback([own = Cluster.get(), moved = std::move(moved)](bool is) {
        if (moving != own) moved(is);
    });
}

void ownSwitch::Show(change& after, std::function<bool()> wanted) const {
    after.Show(std::move(wanted), [own = Cluster](bool on) {
        if (own->On() == on) return;
        // Set calls OnChange on this thread, which finds its own switch here and stays silent.
        // Restoring the previous value keeps nested calls right.
        const auto* before = std::exchange(moving, own.get());
        own->Set(on);
        moving = before;
    });
}

}  // namespace tarnwel::helper
