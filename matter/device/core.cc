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
    const ByteView ipk = kept.IPK.EpochKeys.empty() ? ByteView() : kept.IPK.EpochKeys.front();
    TRY(auto identity, sigma::NewFabric(kept.Root, icac, kept.NOC, key, ipk, at));
    identity.Index = kept.Index;
    return std::make_shared<const sigma::Fabric>(std::move(identity));
}

core::core(Config given, Clock& clock)
    : config(std::move(given)),
      clock(clock),
      identities(std::make_shared<Current<sigma::FabricList>>()),
      failSafeTimer(clock, [this] { runOut(&core::failSafeTimer, &core::revert); }),
      windowTimer(clock, [this] { runOut(&core::windowTimer, &core::closeWindow); }) {}

Result<void> core::restore(const State& saved) {
    const MutexLock lock(mutex);
    for (const FabricState& one : saved.Fabrics) TRY(restoreFabric(one));
    std::sort(fabrics.begin(), fabrics.end());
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
    if (crypto::IsScalar(saved.Key) && saved.IPK.EpochKeys.empty()) {
        return Errorf("device: fabric {} has no IPK", index);
    }
    auto identity = identityOf(saved);
    if (!identity) return Wrap(Format("device: fabric {}", index), identity.error());
    if (saved.GroupKeySets.size() > maxKeySets || saved.GroupKeyMap.size() > maxGroupKeys ||
        saved.Groups.size() > maxGroups) {
        return Errorf("device: fabric {} has too many groups or key sets", index);
    }
    fabrics.push_back({.kept = saved, .identity = *std::move(identity)});
    return {};
}

void core::saveState() {
    const MutexLock order(saving);
    MutexLock lock(mutex);
    const State now = state();
    lock.Unlock();
    if (config.OnState) config.OnState(now);
}

State core::state() {
    State now{.Regulatory = regulatory, .Country = country, .NextIndex = nextIndex};
    for (const ACLEntry& entry : acl) {
        const fabric& of = *find(entry.FabricIndex);
        if (!of.joining && of.standInACL.empty()) now.ACL.push_back(entry);
    }
    for (const fabric& one : fabrics) {
        if (one.joining) continue;
        now.Fabrics.push_back(one.kept);
        now.ACL.insert(now.ACL.end(), one.standInACL.begin(), one.standInACL.end());
    }
    return now;
}

fabric* core::find(uint8_t index) {
    const auto found = std::find_if(fabrics.begin(), fabrics.end(),
                                    [&](const fabric& one) { return one.index() == index; });
    return found == fabrics.end() ? nullptr : &*found;
}

uint8_t core::freeIndex() {
    return nextIndex != 0 && find(nextIndex) == nullptr ? nextIndex : following(nextIndex);
}

uint8_t core::following(uint8_t index) {
    for (int tried = 0; tried < lastIndex; tried++) {
        index = static_cast<uint8_t>(index % lastIndex + 1);
        if (find(index) == nullptr) return index;
    }
    return 0;
}

Result<void> core::setIPK(fabric& of, KeySet keys) {
    TRY(const auto ipk,
        message::GroupOperationalKey(keys.EpochKeys.front(), of.identity->CompressedID));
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
void core::removeFabric(change& now, uint8_t index) {
    if (failSafe && failSafe->fabric == index) revert(now);
    if (find(index) == nullptr) return;  // it was still joining
    forget(now, index);
    now.save();
}

void core::forget(change& now, uint8_t index) {
    std::erase_if(fabrics, [&](const fabric& one) { return one.index() == index; });
    now.tellFabrics();
    now.tell(groupKeysID, {attribute::GroupKeyMap, attribute::GroupTable});
    if (std::erase_if(acl, [&](const ACLEntry& entry) { return entry.FabricIndex == index; }) > 0) {
        now.tell(accessControlID, {attribute::ACL});
    }
    if (window && window->adminFabric == index) {
        window->adminFabric = 0;
        now.tell(adminCommissioningID, {attribute::AdminFabricIndex});
    }
    now.later(config.OnFabricRemoved, index);
}

// Returns true when the list has changed.
bool core::publish() {
    sigma::FabricList list;
    for (const fabric& one : fabrics) list.push_back(one.identity);
    if (list == *identities->Get()) return false;
    identities->Set(std::move(list));
    return true;
}

}  // namespace tarnwel::device
