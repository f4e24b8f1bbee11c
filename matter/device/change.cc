/*
 * Collects the effects of one edit of the core and carries them out when the edit is over. The
 * constructor locks the core's mutex, and tell, emit and their helpers just take notes. Then
 * finish releases the mutex before it shows the window, notifies, saves and runs hooks, so these
 * can call into the device again.
 */
#include "matter/device/core.h"

namespace tarnwel::device {

change::change(core& on, const dm::Ctx* by) : on(on), by(by) { on.mutex.Lock(); }

change::~change() {
    if (!finished) static_cast<void>(finish());
}

void change::tell(uint32_t cluster, std::initializer_list<uint32_t> attributes) {
    auto& changes = told[cluster];
    for (const uint32_t one : attributes) changes.Add(one);
}

void change::tellFabrics() {
    tell(operationalCredentialsID,
         {attribute::NOCs, attribute::Fabrics, attribute::CommissionedFabrics,
          attribute::TrustedRootCertificates});
}

void change::tellWindow() {
    tell(adminCommissioningID,
         {attribute::WindowStatus, attribute::AdminFabricIndex, attribute::AdminVendorID});
}

void change::emit(uint32_t cluster, uint32_t event, dm::Encoder data, uint8_t fabric) {
    events.push_back({cluster, event, std::move(data), fabric});
}

Result<void> change::finish() {
    on.stayReachable();
    const bool newIdentities = on.publish();
    // Copied under the mutex, because Bind may change the map once it is released.
    auto notifiers = on.notifiers;
    finished = true;
    on.mutex.Unlock();

    auto shown = on.showWindow();
    for (const auto& [cluster, changes] : told) notifiers[cluster].Changed(changes.List());
    for (const event& one : events) {
        notifiers[one.cluster].Emit(one.id, dm::Priority::Info, one.data, one.fabric);
    }
    if (newIdentities && on.config.OnFabrics) on.config.OnFabrics();
    if (saves) {
        on.saveState();
        if (by != nullptr) by->AnswerWhenSaved();
    }
    // Queued behind the other hooks, so the session ends after they have been told what happened.
    if (endsPASE) later(on.config.ClosePASE);
    for (auto& hook : hooks) {
        if (by != nullptr) {
            by->Defer(std::move(hook));
        } else {
            hook(true);
        }
    }
    return shown;
}

void rootCluster::Bind(const dm::Notifier& notifier) {
    const MutexLock lock(shared->mutex);
    shared->notifiers[Info().ID] = notifier;
}

}  // namespace tarnwel::device
