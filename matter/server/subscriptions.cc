/*
 * Keeps the table of active subscriptions and the list of those that wait to be called back. A
 * request is checked, given a place and primed on its own thread, and becomes `kept` once the
 * subscriber has confirmed the first report. An ended subscription wakes the sweeper, which clears
 * it away and either forgets it or, after silence, lets it wait for Resume. `mutex` guards the
 * table and both lists; saving and the owner's callbacks run without it, since they may take it
 * themselves or last long.
 */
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
    TRY(checkPaths(wanted));
    if (wanted.MaxIntervalCeiling < wanted.MinIntervalFloor) return Error("crossed intervals");
    dropCovered(wanted);
    return wanted;
}

// The events start at the first one that wasn't confirmed, so a subscriber who is called back
// doesn't hear the earlier ones again.
im::SubscribeRequest requestOf(const Saved& saved) {
    im::SubscribeRequest wanted;
    wanted.AttributeRequests = saved.Attributes;
    wanted.EventRequests = saved.Events;
    wanted.EventFilters = {{.EventMin = saved.NextEvent}};
    wanted.FabricFiltered = saved.FabricFiltered;
    wanted.MinIntervalFloor = saved.MinInterval;
    wanted.MaxIntervalCeiling = saved.MaxInterval;
    return wanted;
}

// These two errors mean that no answer came. Any other reason is final for the subscription.
bool isSilence(const Error& why) { return Is(why, transport::ErrNoAck) || Is(why, ErrTimeout); }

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

subscriptions::subscriptions(sharedState& shared)
    : shared(shared), sweeper(shared.life, "subscriptions", [this](const Context&) { sweep(); }) {
    for (const auto& one : shared.config.Saved) pending[one.ID] = one;
    // The watcher has a weak reference, so a change that arrives after the object was taken back
    // does nothing.
    stopWatching = shared.config.Node->Watch([watching = self.Get()](const dm::Change& change) {
        if (const auto all = watching.lock()) all->changed(change);
    });
}

void subscriptions::StopWatching() {
    stopWatching();
    self.TakeBack();
}

void subscriptions::Clear() {
    sweeper.Settle();
    MutexLock lock(mutex);
    // Destroying a subscription waits for its report, and a value that changes while it is read
    // leads to `changed`, which needs the mutex. Destroyed under the lock, the two could wait for
    // each other.
    const auto last = std::exchange(table, {});
    const auto more = std::exchange(retired, {});
    lock.Unlock();  // before they are destroyed
}

size_t subscriptions::Count() {
    const MutexLock lock(mutex);
    return table.size();
}

void subscriptions::HandleSubscribe(conversation on, ByteView payload) {
    auto wanted = parse(payload);
    if (wanted && !mayRead(shared, on.Session(), *wanted)) wanted = errUnreadable;
    if (!wanted) {
        on.Log(Format("bad subscribe request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    bool replaced = false;
    pointer one;
    {
        const MutexLock lock(mutex);
        // Replacing comes before makeRoom, because the place of an older subscription may be just
        // what the new one needs.
        replaced = !wanted->KeepSubscriptions && replaceOlder(*on.Session());
        if (makeRoom(*on.Session())) one = add(freeID(), on.Session(), *std::move(wanted));
    }
    if (!one) {
        on.Refuse(im::Status::ResourceExhausted);
    } else if (!on.Keep() ||
               !shared.threads.Start("subscription", [this, one, on] { begin(one, on); })) {
        // Without an exchange or a thread it can't be primed, so the place is given back at once.
        remove(one);
    }
    // Written after the lock is released, since `saved` takes the same mutex.
    if (replaced) save();
}

// A peer's new subscription replaces all its earlier ones.
bool subscriptions::replaceOlder(const transport::Session& by) {
    const auto before = table.size();
    for (auto one = table.begin(); one != table.end();) {
        one = one->holder->IsOf(by) ? retire(one, errReplaced) : std::next(one);
    }
    // Waiting entries of the peer go too: it is here again, so nobody has to call it back.
    const auto dropped =
        std::erase_if(pending, [&](const auto& entry) { return isTo(by, entry.second); });
    return dropped > 0 || table.size() < before;
}

subscriptions::places::iterator subscriptions::retire(places::iterator one, const Error& why) {
    one->holder->End(why);
    // Runs under the mutex, so the subscription is set aside for the sweeper instead of being
    // destroyed here, which would wait for its report.
    retired.push_back(std::move(one->holder));
    return table.erase(one);
}

uint32_t subscriptions::freeID() const {
    for (;;) {
        const auto id = static_cast<uint32_t>(crypto::SystemRandom().Number());
        // Waiting ones count as well, because they come back under their old ID.
        if (id != 0 && !isActive(id) && !pending.contains(id)) return id;
    }
}

bool subscriptions::isActive(uint32_t id) const {
    return std::ranges::any_of(table, [&](const place& one) { return one.holder->ID == id; });
}

subscriptions::pointer subscriptions::add(uint32_t id,
                                          const std::shared_ptr<transport::Session>& session,
                                          im::SubscribeRequest wanted) {
    // The device may choose a longer interval than it was asked for; 0 would keep it busy.
    wanted.MaxIntervalCeiling = std::max<uint16_t>(wanted.MaxIntervalCeiling, 1);
    // The end can come while the mutex is held, as in `retire`. So the callback merely wakes the
    // sweeper, which then takes the lock on its own.
    table.push_back({std::make_shared<subscription>(shared, id, session, std::move(wanted),
                                                    [this] { sweeper.Set(Duration::zero()); })});
    return table.back().holder;
}

// Whoever gives way learns of it by the end of the session, and can subscribe again. The saved list
// stays as it is until the newcomer's subscription is established.
bool subscriptions::makeRoom(const transport::Session& newcomer) {
    if (table.size() < shared.config.MaxSubscriptions) return true;
    const uint8_t fabric = newcomer.FabricIndex();
    const auto isOfFabric = [&](const place& one) { return one.holder->FabricIndex == fabric; };
    // With 64 places, all taken, a fabric that has two still gets a third, and the table grows to
    // 65. Fabric index 0 has no such claim.
    if (fabric != 0 && std::ranges::count_if(table, isOfFabric) < minPerFabric) return true;

    const auto leaving = FindPlaceFor(newcomer.Peer(), table,
                                      [](const place& one) { return one.holder->Session->Peer(); });
    if (leaving == table.end()) return false;
    // Copied first, because `retire` erases the entry that `leaving` points to.
    const auto session = leaving->holder->Session;
    retire(leaving, errDisplaced);
    // This also ends the other subscriptions on that session, each through its own hook.
    session->Close();
    return true;
}

void subscriptions::begin(const pointer& one, const conversation& on) {
    if (const auto primed = one->Prime(on); !primed) {
        on.Close();
        on.Log(Format("subscription {:#x}: priming: {}", one->ID, primed.error()));
        return remove(one);
    }
    keep(one);
    shared.flush();  // the subscriber expects it to survive a power cut
    // Without the answer the subscriber doesn't count on it. It is kept by now, so ending it
    // leaves the clearing to the sweeper.
    if (const auto confirmed = one->Confirm(on); !confirmed) one->End(confirmed.error());
    on.Close();
    start(one, "established");
}

void subscriptions::keep(const pointer& one) {
    {
        const MutexLock lock(mutex);
        const auto own = std::ranges::find(table, one, &place::holder);
        // It may be gone from the table if it was replaced in the meantime. Marking it and erasing
        // the waiting entry under one lock leaves no moment in which the saved list lacks it.
        if (own != table.end()) own->kept = true;
        pending.erase(one->ID);
    }
    save();
}

void subscriptions::start(const pointer& one, const char* how) {
    shared.log(*one->Session, Format("subscription {:#x} {}, {}", one->ID, how, one->Intervals()));
    one->Start();
    if (one->Ended()) sweeper.Set(Duration::zero());  // it left it alone until now
}

// For those that are not established yet.
void subscriptions::remove(const pointer& one) {
    const MutexLock lock(mutex);
    // The caller's pointer keeps the subscription alive, so it isn't destroyed under the lock.
    std::erase_if(table, [&](const place& entry) { return entry.holder == one; });
}

// A subscriber who doesn't answer may only be out of reach: then its subscription waits until
// somebody calls it back. Since these need no place, their number has a limit of its own.
void subscriptions::sweep() {
    const size_t maxPending = 2 * shared.config.MaxSubscriptions;
    MutexLock lock(mutex);
    // Those set aside by `retire` have ended already. They are taken along to be logged and
    // destroyed.
    auto gone = std::exchange(retired, {});
    std::vector<Saved> silent;
    bool forgotten = false;
    for (auto one = table.begin(); one != table.end();) {
        const auto why = one->holder->Ended();
        // One that isn't kept belongs to the thread that primes or resumes it, which removes it or
        // passes it on through `start`.
        if (!why || !one->kept) {
            ++one;
            continue;
        }
        // Without CASE there is no node to call back. With 64 places, up to 128 may wait, and
        // beyond that a silent one is forgotten too.
        if (isSilence(*why) && one->holder->Session->CASE && pending.size() < maxPending) {
            silent.push_back(one->holder->Saved());
            pending[one->holder->ID] = silent.back();
        } else {
            // This shortens the saved list, so it has to be written again. One that turns to
            // waiting stays in it.
            forgotten = true;
        }
        gone.push_back(std::move(one->holder));
        one = table.erase(one);
    }
    // Logging, saving and OnSilent run without the lock, and so does the destruction of `gone`,
    // which waits for reports.
    lock.Unlock();

    for (const auto& one : gone) {
        const auto why = *one->Ended();
        if (Is(why, errReplaced)) continue;
        shared.log(*one->Session, Format("subscription {:#x} ended: {}", one->ID, why));
    }
    if (forgotten) save();
    for (const auto& one : silent) {
        if (shared.config.OnSilent) shared.config.OnSilent(one);
    }
}

void subscriptions::changed(const dm::Change& change) {
    const MutexLock lock(mutex);
    for (const auto& one : table) one.holder->Mark(change);
}

std::vector<Saved> subscriptions::saved() {
    const MutexLock lock(mutex);
    // Starts with the waiting ones. One that is being resumed isn't kept yet, so its waiting entry
    // counts until then.
    auto all = pending;
    for (const auto& one : table) {
        if (one.kept && one.holder->Session->CASE) all[one.holder->ID] = one.holder->Saved();
    }
    return listOf(all);
}

// Does nothing during Close: the saved list stays for the next start.
void subscriptions::save() {
    if (!shared.config.OnSaved) return;
    // Held while the list is made and written. Otherwise a thread with an older list could write
    // it over a newer one.
    const MutexLock lock(saving);
    const auto list = saved();
    if (!shared.life.Ended()) shared.config.OnSaved(list);  // checked last: Close empties the table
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
    if (!mayRead(shared, session, wanted)) {
        Drop(saved.ID);
        return Errorf("server: no more rights for subscription {:#x}", saved.ID);
    }
    pointer one;
    {
        const MutexLock lock(mutex);
        // It stays in `pending` while it is being resumed, so the check of the table is what stops
        // a second call for the same ID.
        if (!pending.contains(saved.ID) || isActive(saved.ID)) return ErrNotWaiting;
        one = add(saved.ID, session, std::move(wanted));
    }
    if (const auto told = one->Resume(); !told) {
        remove(one);
        if (isSilence(told.error())) {
            const MutexLock lock(mutex);
            // The entry now starts after the last confirmed event. It is updated only if it still
            // waits: if the peer has subscribed anew meanwhile, a plain assignment would bring the
            // old one back.
            if (pending.contains(saved.ID)) pending[saved.ID] = one->Saved();
            return Detailed(ErrNoAnswer, Format("{:#x}", saved.ID));
        }
        Drop(saved.ID);
        return Wrap(Format("server: resuming subscription {:#x}", saved.ID), told.error());
    }
    keep(one);
    start(one, "resumed");
    return {};
}

}  // namespace tarnwel::server
