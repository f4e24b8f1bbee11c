/*
 * Holds the fabrics, ACL, fail-safe and window that the device's clusters share behind one mutex.
 * An edit runs on a change, which keeps the mutex locked, notes what to report, and after
 * unlocking shows the window, notifies, saves and runs hooks. A new fabric or certificate is
 * published as soon as its change is finished, but is saved only after complete; until then revert
 * can take it back. On start, restore loads a saved state without reporting anything to the owner.
 */
#include "matter/device/core.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::device {

namespace {

constexpr uint8_t lastIndex = 254;

}  // namespace

Result<std::shared_ptr<const sigma::Fabric>> identityOf(const FabricState& kept,
                                                        std::optional<WallTime> at) {
    TRY(const auto key, crypto::P256Key::FromScalar(kept.Key));
    std::optional<Bytes> icac;
    if (!kept.ICAC.empty()) icac = kept.ICAC;
    // The first epoch key is the one in use. An empty list gives an empty view instead of reading
    // past its end.
    const ByteView ipk = kept.IPK.EpochKeys.empty() ? ByteView() : kept.IPK.EpochKeys.front();
    TRY(auto identity, sigma::NewFabric(kept.Root, icac, kept.NOC, key, ipk, at));
    identity.Index = kept.Index;
    return std::make_shared<const sigma::Fabric>(std::move(identity));
}

// Both timers call back into this object, so stopTimers has to come before its end to keep a late
// callback from editing it.
core::core(Config given, Clock& clock)
    : config(std::move(given)),
      clock(clock),
      identities(std::make_shared<Current<sigma::FabricList>>()),
      failSafeTimer(clock, [this] { runOut(&core::failSafeTimer, &core::revert); }),
      windowTimer(clock, [this] { runOut(&core::windowTimer, &core::closeWindow); }) {}

Result<void> core::restore(const State& saved) {
    const MutexLock lock(mutex);
    // Fabrics come before the ACL, since an entry is accepted only if its fabric is found. After
    // an error the part loaded so far stays, so the caller has to drop the core.
    for (const FabricState& one : saved.Fabrics) TRY(restoreFabric(one));
    std::ranges::sort(fabrics, {}, &fabric::index);
    for (const ACLEntry& entry : saved.ACL) {
        if (find(entry.FabricIndex) == nullptr) {
            return Errorf("device: ACL entry for unknown fabric {}", entry.FabricIndex);
        }
        acl.push_back(entry);
    }
    if (!saved.Country.empty()) {
        country = saved.Country;
        regulatory = saved.Regulatory;
    }
    if (saved.NextIndex > lastIndex) {
        return Errorf("device: bad next fabric index {}", saved.NextIndex);
    }
    nextIndex = saved.NextIndex;
    // A saved 0 means that no next index was recorded. The fabrics are sorted, so the last one has
    // the highest index: with 1 and 3 the next is 4.
    if (nextIndex == 0 && !fabrics.empty()) nextIndex = following(fabrics.back().index());
    publish();
    stayReachable();
    unshown = false;  // the owner asks for the window when it is ready to let somebody in
    return {};
}

Result<void> core::restoreFabric(const FabricState& saved) {
    const uint8_t index = saved.Index;
    if (index == 0 || index > lastIndex || find(index) != nullptr) {
        return Errorf("device: bad fabric index {}", index);
    }
    // Checked here for a message that names the missing key set. If the private key is unusable
    // too, identityOf gets to report that first.
    if (crypto::IsScalar(saved.Key) && saved.IPK.EpochKeys.empty()) {
        return Errorf("device: fabric {} has no IPK", index);
    }
    auto identity = identityOf(saved);
    if (!identity) return Wrap(Format("device: fabric {}", index), identity.error());
    fabrics.push_back({.kept = saved, .identity = *std::move(identity)});
    return {};
}

void core::saveState() {
    // Held until OnState returns, so that two threads can't deliver an older state after a newer
    // one. The mutex itself is released before the call, which leaves the device usable while its
    // owner writes.
    const MutexLock order(saving);
    MutexLock lock(mutex);
    const State current = state();
    lock.Unlock();
    if (config.OnState) config.OnState(current);
}

State core::state() {
    State current{.Regulatory = regulatory, .Country = country, .NextIndex = nextIndex};
    for (const ACLEntry& entry : acl) {
        // The result of find isn't checked, so an entry must not outlive its fabric. restore
        // refuses such entries and forget removes both together.
        const fabric& of = *find(entry.FabricIndex);
        if (!of.joining && of.standInACL.empty()) current.ACL.push_back(entry);
    }
    for (const fabric& one : fabrics) {
        if (one.joining) continue;
        current.Fabrics.push_back(one.kept);
        current.ACL.insert(current.ACL.end(), one.standInACL.begin(), one.standInACL.end());
    }
    return current;
}

fabric* core::find(uint8_t index) {
    const auto found = std::ranges::find(fabrics, index, &fabric::index);
    return found == fabrics.end() ? nullptr : &*found;
}

uint8_t core::freeIndex() {
    // The next index may have been taken since it was chosen, or be 0. From 0 the search starts at
    // 1.
    return nextIndex != 0 && find(nextIndex) == nullptr ? nextIndex : following(nextIndex);
}

uint8_t core::following(uint8_t index) {
    for (int tried = 0; tried < lastIndex; tried++) {
        // Counts 1 to 254 and wraps around: 3 gives 4, and 254 gives 254 % 254 + 1 = 1. After 254
        // tries each index has been looked at once, and 0 says that none is free.
        index = static_cast<uint8_t>(index % lastIndex + 1);
        if (find(index) == nullptr) return index;
    }
    return 0;
}

Result<void> core::setIPK(fabric& of, KeySet keys) {
    TRY(const auto ipk,
        message::GroupOperationalKey(keys.EpochKeys.front(), of.identity->CompressedID));
    // The identity kept for undoing gets the new key too, or reverting a certificate would bring
    // the old key back. Others may still hold the shared identities, so they are replaced by
    // altered copies. The caller has to provide at least one epoch key.
    for (auto* identity : {&of.identity, &of.before}) {
        if (*identity == nullptr) continue;
        sigma::Fabric next = **identity;
        next.IPK = ipk;
        *identity = std::make_shared<const sigma::Fabric>(std::move(next));
    }
    of.kept.IPK = std::move(keys);
    return {};
}

// Also undoes what the fabric's administrators have begun.
void core::removeFabric(change& edit, uint8_t index) {
    if (failSafe && failSafe->fabric == index) revert(edit);
    // Reverting has already removed a fabric that was joining. It was never saved, so there is
    // nothing to save now.
    if (find(index) == nullptr) return;  // it was still joining
    forget(edit, index);
    edit.save();
}

// Saving is left to the caller, as a joining fabric was not in the saved state. The index is
// passed by value because erasing invalidates references into the list.
void core::forget(change& edit, uint8_t index) {
    std::erase_if(fabrics, [&](const fabric& one) { return one.index() == index; });
    edit.tellFabrics();
    edit.tell(groupKeysID, {attribute::GroupKeyMap, attribute::GroupTable});
    if (std::erase_if(acl, [&](const ACLEntry& entry) { return entry.FabricIndex == index; }) > 0) {
        edit.tell(accessControlID, {attribute::ACL});
    }
    // The window stays open for its commissioner, but it no longer belongs to a fabric.
    if (window && window->adminFabric == index) {
        window->adminFabric = 0;
        edit.tell(adminCommissioningID, {attribute::AdminFabricIndex});
    }
    edit.later(config.OnFabricRemoved, index);
}

// Returns true when the list has changed.
bool core::publish() {
    sigma::FabricList list;
    for (const fabric& one : fabrics) list.push_back(one.identity);
    // Compares pointers, not contents, so an identity that was replaced by an altered copy counts
    // as a change.
    if (list == *identities->Get()) return false;
    identities->Set(std::move(list));
    return true;
}

// How commissioners come in, and how their work is kept or undone.

// Arming again may bring the end forward or put it off, but not past the limit.
void core::arm(uint8_t by, Duration time) {
    const MonoTime now = clock.Now().Mono;
    if (!failSafe) failSafe = device::failSafe{.fabric = by, .limit = now + longestFailSafe};
    failSafeTimer.Start(std::min(time, failSafe->limit - now));
}

void core::runOut(cluster::StepTimer core::*timer, void (core::*end)(change&)) {
    // Taken before the mutex and held until the change is finished, hooks included, so stopTimers
    // waits for a callback that is under way. Calling stopTimers with the mutex held, or from such
    // a hook, would therefore deadlock.
    const MutexLock lock(runningOut);
    if (timersStopped) return;
    change edit(*this);
    if ((this->*timer).Take()) (this->*end)(edit);
}

void core::stopTimers() {
    const MutexLock lock(runningOut);
    timersStopped = true;
}

void core::complete(change& edit) {
    // Needs an armed fail-safe, which the caller has to check.
    if (!failSafe->root.empty()) {  // no fabric was added for it
        edit.tell(operationalCredentialsID, {attribute::TrustedRootCertificates});
    }
    failSafe.reset();
    failSafeTimer.Stop();
    bool joined = false;
    for (fabric& one : fabrics) {
        if (std::exchange(one.joining, false)) {
            joined = true;
            // The search goes on from the new index, so after 3 comes 4 even if 2 has become free.
            // An index is thus not given to another fabric right after its removal.
            nextIndex = following(one.index());
        }
        // An earlier identity means that the certificate was updated. The saved form still has the
        // old certificate and key, and takes over the new ones here.
        if (std::exchange(one.before, nullptr)) {
            one.kept.NOC = one.identity->NOC;
            one.kept.ICAC = one.identity->ICAC.value_or(Bytes());
            one.kept.Key = Copy(one.identity->Key.Private());
        }
    }
    std::ranges::sort(fabrics, {}, &fabric::index);
    edit.save();
    setBreadcrumb(edit, 0);
    if (joined) closeWindow(edit);
    edit.closePASE();
}

void core::revert(change& edit) {
    const auto undone = std::exchange(failSafe, std::nullopt);
    failSafeTimer.Stop();
    if (!undone) return;
    for (fabric& one : fabrics) {
        // The saved form wasn't touched by the update, so putting the identity back is enough.
        if (one.before) one.identity = std::exchange(one.before, nullptr);
    }
    if (!fabrics.empty() && fabrics.back().joining) forget(edit, fabrics.back().index());
    if (undone->hasNOC || !undone->root.empty()) edit.tellFabrics();
    setBreadcrumb(edit, 0);
    // Queued after the removal of the fabric, so the owner hears of that first.
    edit.later(config.OnFailSafeExpired);
    edit.closePASE();
}

void core::setBreadcrumb(change& edit, uint64_t next) {
    if (std::exchange(breadcrumb, next) == next) return;
    edit.tell(generalCommissioningID, {attribute::Breadcrumb});
}

void core::open(change& edit, openWindow next, Duration time) {
    setWindow(std::move(next));
    windowTimer.Start(time);
    edit.tellWindow();
}

void core::closeWindow(change& edit) {
    if (!window) return;
    // The start window is reported as closed all along, so its end changes none of the attributes.
    if (window->code.ByAdministrator) edit.tellWindow();
    setWindow(std::nullopt);
    windowTimer.Stop();
    // While a fail-safe is armed the commissioner is still at work, so the session outlives the
    // window until complete or revert ends it.
    if (!failSafe) edit.closePASE();
}

void core::setWindow(std::optional<openWindow> next) {
    window = std::move(next);
    unshown = true;
}

// Without a fabric nobody could open the window again.
void core::stayReachable() {
    // Runs at the end of every change. While a fail-safe is armed it waits, and the change that
    // reverts the work opens the window. No timer is started, so the start window has no time
    // limit.
    if (!fabrics.empty() || window || failSafe || !config.Start) return;
    setWindow(openWindow{*config.Start});
}

// Passes the current window to OnWindow. If another thread has already done that, returns its
// result.
Result<void> core::showWindow() {
    // Keeps calls to OnWindow in order. It is taken before the mutex, so this must not be called
    // with the mutex held.
    const MutexLock order(showing);
    std::optional<Window> code;
    {
        const MutexLock lock(mutex);
        if (!std::exchange(unshown, false)) return lastShown;
        if (window) code = window->code;
    }
    lastShown = config.OnWindow ? config.OnWindow(code) : Error("device: can't open a window");
    return lastShown;
}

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

// Releases the mutex, so it may run just once, and the core must not be touched through this
// change afterwards. The result tells whether the window could be shown, not whether the state was
// saved.
Result<void> change::finish() {
    on.stayReachable();
    const bool newIdentities = on.publish();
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
        // Comes before the hooks, so they find the new state already handed over.
        on.saveState();
        if (by != nullptr) by->AnswerWhenSaved();
    }
    if (endsPASE) later(on.config.ClosePASE);
    for (auto& hook : hooks) {
        if (by != nullptr) {
            by->Defer(std::move(hook));
        } else {
            // A timer's change has no request whose answer the hooks could wait for, so they run
            // at once.
            hook(true);
        }
    }
    return shown;
}

void rootCluster::Bind(const dm::Notifier& notifier) {
    // finish copies this map under the same mutex, so a cluster can be bound while another thread
    // finishes a change.
    const MutexLock lock(shared->mutex);
    shared->notifiers[Info().ID] = notifier;
}

}  // namespace tarnwel::device
