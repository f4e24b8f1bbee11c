#include "matter/server/subscriptions.h"

#include <algorithm>
#include <utility>

#include "base/fair_share.h"
#include "base/text.h"
#include "matter/server/query.h"
#include "platform/crypto/random.h"

namespace tarnwel::server {

namespace {

constexpr ErrorKind errReplaced{"server: subscription replaced"};
constexpr ErrorKind errDisplaced{"server: another controller needed the place"};
constexpr ErrorKind errUnreadable{"server: nothing that the subscriber may read"};

constexpr ptrdiff_t minPerFabric = 3;  // allowed even when the table is full

Result<im::SubscribeRequest> parse(ByteView payload) {
    TRY(auto wanted, im::SubscribeRequest::Unmarshal(payload));
    if (isEmpty(wanted)) return Error("no paths");
    if (wanted.MaxIntervalCeiling < wanted.MinIntervalFloor) return Error("crossed intervals");
    dropCovered(wanted);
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
    if (wanted && !mayRead(around, on.Session(), *wanted)) wanted = errUnreadable;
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

// A peer's new subscription replaces all its earlier ones.
bool subscriptions::replaceOlder(const transport::Session& by) {
    const auto ended = std::erase_if(table, [&](const auto& entry) {
        if (!entry.holder->IsOf(by)) return false;
        entry.holder->End(errReplaced);
        return true;
    });
    const auto dropped =
        std::erase_if(pending, [&](const auto& entry) { return isTo(by, entry.second); });
    return ended + dropped > 0;
}

uint32_t subscriptions::freeID() const {
    for (;;) {
        const auto id = static_cast<uint32_t>(crypto::SystemRandom().Number());
        if (id != 0 && !isActive(id) && !pending.contains(id)) return id;
    }
}

bool subscriptions::isActive(uint32_t id) const {
    return std::ranges::any_of(table, [&](const place& one) { return one.holder->ID == id; });
}

subscriptions::pointer subscriptions::add(uint32_t id,
                                          const std::shared_ptr<transport::Session>& session,
                                          im::SubscribeRequest wanted) {
    if (isActive(id) || !makeRoom(*session)) return {};
    table.push_back({std::make_shared<subscription>(around, id, session, std::move(wanted))});
    return table.back().holder;
}

// A replaced subscription stays on the saved list until the new one is established.
bool subscriptions::makeRoom(const transport::Session& newcomer) {
    if (table.size() < around.config.MaxSubscriptions) return true;
    const uint8_t fabric = newcomer.FabricIndex();
    const auto isOfFabric = [&](const place& one) { return one.holder->FabricIndex == fabric; };
    if (fabric != 0 && std::ranges::count_if(table, isOfFabric) < minPerFabric) return true;

    const auto leaving = FindPlaceFor(newcomer.Peer(), table,
                                      [](const place& one) { return one.holder->Session->Peer(); });
    if (leaving == table.end()) return false;
    leaving->holder->End(errDisplaced);
    table.erase(leaving);
    return true;
}

// table.end() once it was removed.
subscriptions::places::iterator subscriptions::placeOf(const pointer& one) {
    return std::ranges::find(table, one, &place::holder);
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
        if (const auto own = placeOf(one); own != table.end()) own->live = true;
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
        const auto own = placeOf(one);
        if (own == table.end()) return;
        wasLive = own->live;
        table.erase(own);
    }
    if (wasLive) save();
}

void subscriptions::changed(const dm::Change& change) {
    std::vector<pointer> all;
    {
        const MutexLock lock(mutex);
        for (const auto& one : table) all.push_back(one.holder);
    }
    for (const auto& one : all) one->Mark(change);
}

std::vector<Saved> subscriptions::saved() {
    const MutexLock lock(mutex);
    auto all = pending;
    for (const auto& one : table) {
        if (one.live && one.holder->Session->CASE) all[one.holder->ID] = one.holder->Saved();
    }
    return listOf(all);
}

// Does nothing during Close: the saved list stays for the next start.
void subscriptions::save() {
    if (!around.config.OnSaved) return;
    const MutexLock lock(saving);
    const auto list = saved();
    if (!around.life.Ended()) around.config.OnSaved(list);  // checked last: Close empties the table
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

// Stays on the waiting list during the first report, so that after a restart it is tried again.
Result<void> subscriptions::Resume(const std::shared_ptr<transport::Session>& session,
                                   const Saved& saved) {
    if (!isTo(*session, saved)) {
        return Errorf("server: session {} isn't to subscriber {:#x} on fabric {}",
                      session->String(), saved.NodeID, saved.FabricIndex);
    }
    auto wanted = requestOf(saved);
    const bool readable = mayRead(around, session, wanted);
    pointer one;
    {
        const MutexLock lock(mutex);
        if (!pending.contains(saved.ID)) return ErrNotWaiting;
        if (readable) one = add(saved.ID, session, std::move(wanted));
    }
    if (!one) {
        Drop(saved.ID);
        return Errorf("server: no {} subscription {:#x}",
                      readable ? "room to resume" : "more rights for", saved.ID);
    }
    if (const auto told = one->Resume(); !told) {
        remove(one);
        Drop(saved.ID);
        return Wrap(Format("server: resuming subscription {:#x}", saved.ID), told.error());
    }
    establish(one, "resumed");
    if (around.threads.Start("subscription", [this, one] { serve(one); })) return {};
    remove(one);
    return Errorf("server: couldn't start a thread for subscription {:#x}", saved.ID);
}

}  // namespace tarnwel::server
