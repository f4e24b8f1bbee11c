#include "matter/server/subscriptions.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/server/query.h"
#include "platform/crypto/random.h"

namespace tarnwel::server {

namespace {

constexpr ErrorKind errReplaced{"server: subscription replaced"};

constexpr ptrdiff_t minPerFabric = 3;  // granted also when the table is full

Result<im::SubscribeRequest> parse(ByteView payload) {
    TRY(auto wanted, im::SubscribeRequest::Unmarshal(payload));
    if (isEmpty(wanted)) return Error("no paths");
    if (wanted.MaxIntervalCeiling < wanted.MinIntervalFloor) return Error("crossed intervals");
    return wanted;
}

im::SubscribeRequest requestOf(const Saved& saved) {
    im::SubscribeRequest wanted;
    wanted.AttributeRequests = saved.Attributes;
    wanted.EventRequests = saved.Events;
    wanted.FabricFiltered = saved.FabricFiltered;
    wanted.MinIntervalFloor = saved.MinInterval;
    wanted.MaxIntervalCeiling = saved.MaxInterval;
    return wanted;
}

bool isTo(const transport::Session& session, const Saved& subscriber) {
    return session.CASE && session.FabricIndex() == subscriber.FabricIndex &&
           session.PeerNodeID == subscriber.NodeID;
}

std::vector<Saved> listOf(const std::map<uint32_t, Saved>& byID) {
    std::vector<Saved> list;
    for (const auto& [id, one] : byID) list.push_back(one);
    return list;
}

}  // namespace

subscriptions::subscriptions(frame& around) : around(around) {
    for (const auto& one : around.config.Saved) pending[one.ID] = one;
    stopWatching = around.config.Node->Watch([watching = self.Get()](const dm::Change& change) {
        if (const auto all = watching.lock()) all->changed(change);
    });
}

void subscriptions::StopWatching() {
    stopWatching();
    self.TakeBack();
}

size_t subscriptions::Count() {
    const MutexLock lock(mutex);
    return table.size();
}

void subscriptions::HandleSubscribe(conversation on, ByteView payload) {
    auto wanted = parse(payload);
    if (!wanted) {
        on.Log(Format("bad subscribe request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    bool replaced = false;
    pointer one;
    {
        const MutexLock lock(mutex);
        replaced = !wanted->KeepSubscriptions && replaceOlder(*on.Session());
        one = add(freeID(), on.Session(), *std::move(wanted));
    }
    if (!one) {
        on.Refuse(im::Status::ResourceExhausted);
    } else if (!on.Keep() ||
               !around.threads.Start("subscription", [this, one, on] { begin(one, on); })) {
        remove(one);
    }
    if (replaced) save();
}

// The new subscription of a peer stands for all its earlier ones.
bool subscriptions::replaceOlder(const transport::Session& by) {
    const auto ended = std::erase_if(table, [&](const auto& entry) {
        if (!entry.second.holder->IsOf(by)) return false;
        entry.second.holder->End(errReplaced);
        return true;
    });
    const auto dropped =
        std::erase_if(pending, [&](const auto& entry) { return isTo(by, entry.second); });
    return ended + dropped > 0;
}

uint32_t subscriptions::freeID() const {
    for (;;) {
        const auto id = static_cast<uint32_t>(crypto::SystemRandom().Number());
        if (id != 0 && !table.contains(id) && !pending.contains(id)) return id;
    }
}

subscriptions::pointer subscriptions::add(uint32_t id,
                                          const std::shared_ptr<transport::Session>& session,
                                          im::SubscribeRequest wanted) {
    const uint8_t fabric = session->FabricIndex();
    const auto own = std::ranges::count_if(
        table, [&](const auto& entry) { return entry.second.holder->FabricIndex == fabric; });
    const bool owed = fabric != 0 && own < minPerFabric;
    if (table.contains(id) || (table.size() >= around.config.MaxSubscriptions && !owed)) return {};
    const auto one = std::make_shared<subscription>(around, id, session, std::move(wanted));
    table[id] = {one};
    return one;
}

// nullptr once it was replaced.
subscriptions::place* subscriptions::placeOf(const pointer& one) {
    const auto found = table.find(one->ID);
    return found != table.end() && found->second.holder == one ? &found->second : nullptr;
}

void subscriptions::begin(const pointer& one, const conversation& on) {
    const auto primed = one->Prime(on);
    on.Close();
    if (!primed) {
        on.Log(Format("subscription {:#x}: priming: {}", one->ID, primed.error()));
        return remove(one);
    }
    establish(one, "established");
    serve(one);
}

void subscriptions::establish(const pointer& one, const char* how) {
    around.log(*one->Session, Format("subscription {:#x} {}, {}", one->ID, how, one->Intervals()));
    {
        const MutexLock lock(mutex);
        if (auto* const own = placeOf(one)) own->live = true;
        pending.erase(one->ID);
    }
    save();
}

void subscriptions::serve(const pointer& one) {
    if (const auto why = one->Serve(); !Is(why, errReplaced)) {
        around.log(*one->Session, Format("subscription {:#x} ended: {}", one->ID, why));
    }
    remove(one);
}

void subscriptions::remove(const pointer& one) {
    bool wasLive = false;
    {
        const MutexLock lock(mutex);
        const auto* const own = placeOf(one);
        if (own == nullptr) return;
        wasLive = own->live;
        table.erase(one->ID);
    }
    if (wasLive) save();
}

void subscriptions::changed(const dm::Change& change) {
    std::vector<pointer> all;
    {
        const MutexLock lock(mutex);
        for (const auto& [id, one] : table) all.push_back(one.holder);
    }
    for (const auto& one : all) one->Mark(change);
}

std::vector<Saved> subscriptions::saved() {
    const MutexLock lock(mutex);
    auto all = pending;
    for (const auto& [id, one] : table) {
        if (one.live && one.holder->Session->CASE) all[id] = one.holder->Saved();
    }
    return listOf(all);
}

// Not while closing: then the list stays as it is for the next start.
void subscriptions::save() {
    if (!around.config.OnSaved) return;
    const MutexLock lock(saving);
    const auto list = saved();
    if (!around.life.Ended()) around.config.OnSaved(list);  // asked last: closing empties the table
}

std::vector<Saved> subscriptions::Pending() {
    const MutexLock lock(mutex);
    return listOf(pending);
}

void subscriptions::Drop(uint32_t id) {
    {
        const MutexLock lock(mutex);
        if (pending.erase(id) == 0) return;
    }
    save();
}

// It stays among the waiting ones while it is reported: a restart meanwhile tries again.
Result<void> subscriptions::Resume(const std::shared_ptr<transport::Session>& session,
                                   const Saved& saved) {
    if (!isTo(*session, saved)) {
        return Error(Format("server: session {} isn't to subscriber {:#x} on fabric {}",
                            session->String(), saved.NodeID, saved.FabricIndex));
    }
    pointer one;
    {
        const MutexLock lock(mutex);
        if (!pending.contains(saved.ID)) return ErrNotWaiting;
        one = add(saved.ID, session, requestOf(saved));
    }
    if (!one) {
        Drop(saved.ID);
        return Error(Format("server: no room to resume subscription {:#x}", saved.ID));
    }
    if (const auto told = one->Resume(); !told) {
        remove(one);
        Drop(saved.ID);
        return Wrap(Format("server: resuming subscription {:#x}", saved.ID), told.error());
    }
    establish(one, "resumed");
    if (around.threads.Start("subscription", [this, one] { serve(one); })) return {};
    remove(one);
    return Error(Format("server: no thread for subscription {:#x}", saved.ID));
}

}  // namespace tarnwel::server
