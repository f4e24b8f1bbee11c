// Subscriptions: their first report, their changes, and how they outlive a restart.

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "matter/server/conversation.h"
#include "matter/server/subscription.h"
#include "platform/crypto/random.h"

namespace tarnwel::server {

namespace {

using std::chrono::seconds;

constexpr size_t fewest = 3;  // a fabric is never refused these

// With CASE on both sides, fabric and node decide, so a controller that reconnects matches its
// earlier subscriptions. Otherwise only the very same session counts.
bool isSamePeer(const subscription& one, const transport::Session& by) {
    if (!by.CASE || !one.session->CASE) return one.session.get() == &by;
    return by.FabricIndex() == one.subject.FabricIndex && by.PeerNodeID == one.subject.NodeID;
}

std::string intervals(const subscription& one) {
    return Format("intervals {} to {}", DurationText(seconds(one.least)),
                  DurationText(seconds(one.most)));
}

}  // namespace

size_t Server::Subscriptions() {
    const MutexLock lock(mutex);
    return subscriptions.size();
}

void Server::handleSubscribe(const transport::Message& message) {
    const std::string session = message.Session->String();
    auto wanted = im::SubscribeRequest::Unmarshal(message.Payload);
    // Equal intervals pass; only a ceiling below the floor counts as crossed.
    if (!wanted || (wanted->AttributeRequests.empty() && wanted->EventRequests.empty()) ||
        wanted->MaxIntervalCeiling < wanted->MinIntervalFloor) {
        log(Format("server: {}: bad subscribe request: {}", session,
                   wanted ? "no paths, or crossed intervals" : wanted.error().Text()));
        reply(message, im::Status::InvalidAction);
        return;
    }
    const auto made = std::make_shared<subscription>(life, message.Session);
    made->least = wanted->MinIntervalFloor;
    made->most = wanted->MaxIntervalCeiling;
    // Read here because the next line moves the request away.
    const bool keeps = wanted->KeepSubscriptions;
    made->wanted = std::make_unique<const query>(std::move(*wanted));

    bool replaced = false;
    bool room = false;
    {
        const MutexLock lock(mutex);
        // Goes before hasRoom, so the places that the peer gives up already count as free.
        if (!keeps) replaced = replaceOlder(*message.Session);
        room = hasRoom(made->subject.FabricIndex);
        if (room) {
            // An id must also differ from those in `pending`, because saved() merges both tables
            // by id. Zero is never given out.
            do {
                made->id = static_cast<uint32_t>(crypto::SystemRandom().Number());
            } while (made->id == 0 || subscriptions.contains(made->id) ||
                     pending.contains(made->id));
            // Entered before priming, so `changed` already reaches it and no change is lost
            // between the first report and the next.
            subscriptions[made->id] = made;
        }
    }
    if (!room) {
        reply(message, im::Status::ResourceExhausted);
    } else {
        // The exchange is taken before the handler returns and moves to the thread, where priming
        // can wait for the peer without holding up this one.
        auto on = message.Exchange();
        const bool begun = on && threads.Start("subscription", [this, made, on = std::move(*on)] {
            begin(made, on);
        });
        if (!begun) remove(made);
    }
    // Needed even when the newcomer was refused: the older ones are gone and the saved list must
    // show it.
    if (replaced) save();
}

void Server::begin(const subscriptionPtr& one, const exchange& on) {
    if (const auto primed = prime(*one, on); !primed) {
        log(Format("server: {}: subscription {:#x}: priming: {}", one->session->String(), one->id,
                   primed.error()));
        remove(one);
        return;
    }
    log(Format("server: {}: subscription {:#x} established, {}", one->session->String(), one->id,
               intervals(*one)));
    {
        const MutexLock lock(mutex);
        // Set only after priming, so a subscription that failed to start never enters the saved
        // list. This flag is guarded by the server's mutex, not the subscription's own.
        one->live = true;
    }
    save();
    run(one);
}

// The new subscription of a peer stands for all its earlier ones.
bool Server::replaceOlder(const transport::Session& by) {
    // The caller holds the mutex. Cancelling makes the old subscription's thread stop; its own
    // `remove` then finds the entry gone.
    const auto ended = std::erase_if(subscriptions, [&](const auto& entry) {
        if (!isSamePeer(*entry.second, by)) return false;
        entry.second->life.Cancel(errReplaced);
        return true;
    });
    // Waiting entries have no session to compare, so only a CASE peer can replace them, by fabric
    // and node.
    const auto dropped = std::erase_if(pending, [&](const auto& entry) {
        return by.CASE && entry.second.FabricIndex == by.FabricIndex() &&
               entry.second.NodeID == by.PeerNodeID;
    });
    return ended + dropped > 0;
}

bool Server::hasRoom(uint8_t fabric) const {
    // The caller holds the mutex. In a full table a fabric with two subscriptions still gets a
    // third, since 2 < 3, but one with three is refused. The table can therefore grow past
    // MaxSubscriptions. Fabric 0 has no such reserve.
    if (subscriptions.size() < config.MaxSubscriptions) return true;
    const auto own =
        std::count_if(subscriptions.begin(), subscriptions.end(),
                      [&](const auto& one) { return one.second->subject.FabricIndex == fabric; });
    return fabric != 0 && static_cast<size_t>(own) < fewest;
}

Result<void> Server::prime(subscription& one, const exchange& on) {
    // The lambda lets TRY leave early while the exchange is still closed on every path. The
    // response follows the reports and gives the requested ceiling as the interval.
    const auto done = [&]() -> Result<void> {
        TRY(primeAll(one, on));
        const im::SubscribeResponse answer{one.id, one.most};
        TRY(const auto payload, answer.Marshal());
        return sendOn(*on, im::Opcode::SubscribeResponse, payload);
    }();
    on->Close();
    return done;
}

// Everything that it covers, whatever has changed.
Result<void> Server::primeAll(subscription& one, const exchange& on) {
    {
        const MutexLock lock(one.mutex);
        // Cleared before the values are read: older changes are part of what is read, and those
        // that come meanwhile stay marked for the next report.
        one.dirty.clear();
        one.urgent = false;
    }
    request by(one.session, false);
    auto all = collect(by, *one.wanted, nullptr, 0);
    {
        const MutexLock lock(one.mutex);
        // The start that the peer asked for is a lower bound: with firstEvent 50 and a collected
        // nextEvent of 20, the next report begins at 50.
        one.nextEvent = std::max(one.wanted->firstEvent, all.nextEvent);
    }
    return sendReport(one.life, on, std::move(all.messages), one.id);
}

// Reports until it ends.
void Server::run(const subscriptionPtr& one) {
    const auto served = serveSubscription(*one);
    // replaceOlder and `remove` both cancel with errReplaced, so such an end is expected and isn't
    // logged.
    if (!served && !Is(served.error(), errReplaced)) {
        log(Format("server: {}: subscription {:#x} ended: {}", one->session->String(), one->id,
                   served.error()));
    }
    remove(one);
}

Result<void> Server::serveSubscription(subscription& one) {
    MonoTime last = clock.Now().Mono;  // the end of the last report
    for (;;) {
        bool due = false;
        {
            const MutexLock lock(one.mutex);
            due = !one.dirty.empty() || one.urgent;
        }
        // With intervals of 5 and 60 seconds, a change 2 seconds after the last report waits 3
        // more, and one after 10 seconds goes out at once. Without changes, a report follows after
        // 60 seconds.
        const Duration left = last + seconds(due ? one.least : one.most) - clock.Now().Mono;
        if (left > Duration()) {
            TRY(one.wake.WaitFor(one.life, left));
            // Waking up doesn't mean that a report is due: a change may have shortened the wait
            // only to the least interval, so the time is worked out again.
            continue;
        }
        // WaitFor is skipped when a report is already due, so the end must be looked for here too.
        if (one.life.Ended()) return one.life.Cause();
        TRY(reportChanges(one));
        last = clock.Now().Mono;
    }
}

Result<void> Server::reportChanges(subscription& one) {
    std::set<dm::Path> dirty;
    uint64_t firstEvent = 0;
    {
        // Taken before the values are read: what changes meanwhile is told again.
        const MutexLock lock(one.mutex);
        dirty.swap(one.dirty);
        one.urgent = false;
        firstEvent = one.nextEvent;
    }
    request by(one.session, false);
    // At the longest interval the set can be empty. It is still passed, because a null pointer, as
    // in primeAll, asks for everything.
    auto news = collect(by, *one.wanted, &dirty, firstEvent);
    {
        const MutexLock lock(one.mutex);
        one.nextEvent = std::max(one.nextEvent, news.nextEvent);
    }
    // A failure from here on loses the marks taken above. That does no harm, because the error
    // ends the subscription in `run`.
    TRY(const auto on, one.session->NewExchange());
    const auto sent = sendReport(one.life, on, std::move(news.messages), one.id);
    on->Close();
    return sent;
}

void Server::changed(const dm::Change& change) {
    std::vector<subscriptionPtr> all;
    {
        const MutexLock lock(mutex);
        // Copied so that the server's mutex is released before any subscription's own is taken.
        // The pointers keep entries alive that are removed meanwhile.
        for (const auto& [id, one] : subscriptions) all.push_back(one);
    }
    for (const auto& one : all) {
        const auto& wanted = *one->wanted;
        if (change.Event != nullptr) {
            // The first path that covers it decides whether it is urgent.
            const auto path =
                std::find_if(wanted.events.begin(), wanted.events.end(),
                             [&](const auto& path) { return covers(path, *change.Event); });
            // If the first covering path isn't urgent, a later urgent one doesn't help. Such an
            // event isn't lost: the next report collects it by its number.
            if (path == wanted.events.end() || !path->IsUrgent.value_or(false)) continue;
            const MutexLock lock(one->mutex);
            one->urgent = true;
        } else {
            if (std::none_of(wanted.attributes.begin(), wanted.attributes.end(),
                             [&](const auto& path) { return covers(path, change.Path); })) {
                continue;
            }
            const MutexLock lock(one->mutex);
            one->dirty.insert(change.Path);
        }
        // Set after the mark, so that the woken loop finds it.
        one->wake.Set();
    }
}

void Server::remove(const subscriptionPtr& one) {
    one->life.Cancel(errReplaced);
    bool wasLive = false;
    {
        const MutexLock lock(mutex);
        const auto found = subscriptions.find(one->id);
        // Compares the pointer too: the entry may have been replaced already, and its id may
        // belong to another subscription by now.
        if (found != subscriptions.end() && found->second == one) subscriptions.erase(found);
        wasLive = one->live;
    }
    // One that never went live isn't in the saved list, so nothing needs writing. Callers that
    // also changed `pending` must save themselves.
    if (wasLive) save();
}

std::vector<Saved> Server::saved() {
    const MutexLock lock(mutex);
    auto all = pending;  // by id, as the list is
    for (const auto& [id, one] : subscriptions) {
        // Without CASE there is no node to come back to, and Resume would refuse the session.
        if (!one->live || !one->session->CASE) continue;
        all[id] = {
            id,        one->subject.FabricIndex,    one->subject.NodeID,     one->least,
            one->most, one->wanted->fabricFiltered, one->wanted->attributes, one->wanted->events};
    }
    std::vector<server::Saved> list;
    for (auto& [id, one] : all) list.push_back(std::move(one));
    return list;
}

// Not while closing: then the list stays as it is for the next start.
void Server::save() {
    if (!config.OnSaved) return;
    // Held from taking the list until it is handed over, so that an older list can't overwrite a
    // newer one. saved() locks the server's mutex, so don't call this while holding it.
    const MutexLock lock(saving);
    const auto list = saved();
    if (!life.Ended()) config.OnSaved(list);  // asked last: closing empties the table
}

std::vector<Saved> Server::Pending() {
    const MutexLock lock(mutex);
    std::vector<server::Saved> list;
    for (const auto& [id, one] : pending) list.push_back(one);
    return list;
}

void Server::Drop(uint32_t id) {
    bool waited = false;
    {
        const MutexLock lock(mutex);
        waited = pending.erase(id) > 0;
    }
    // An unknown id changes nothing, so nothing is written.
    if (waited) save();
}

Result<void> Server::Resume(const std::shared_ptr<transport::Session>& session,
                            const server::Saved& kept) {
    if (!session->CASE || session->FabricIndex() != kept.FabricIndex ||
        session->PeerNodeID != kept.NodeID) {
        return Error(Format("server: session {} isn't to subscriber {:#x} on fabric {}",
                            session->String(), kept.NodeID, kept.FabricIndex));
    }
    const auto made = std::make_shared<subscription>(life, session);
    made->id = kept.ID;
    made->least = kept.MinInterval;
    made->most = kept.MaxInterval;
    auto wanted = std::make_unique<query>();
    wanted->attributes = kept.Attributes;
    wanted->events = kept.Events;
    wanted->fabricFiltered = kept.FabricFiltered;
    made->wanted = std::move(wanted);
    bool room = false;
    {
        const MutexLock lock(mutex);
        // A new subscription of the same peer, or Drop, may have removed the entry since the
        // caller read it.
        if (!pending.contains(kept.ID)) return ErrNotWaiting;
        room = !subscriptions.contains(kept.ID) && hasRoom(kept.FabricIndex);
        if (room) {
            // The entry also stays in `pending` until priming is over, so a save in between still
            // lists it.
            subscriptions[kept.ID] = made;
        } else {
            pending.erase(kept.ID);
        }
    }
    if (!room) {
        save();
        return Error(Format("server: no room to resume subscription {:#x}", kept.ID));
    }
    const auto told = [&]() -> Result<void> {
        TRY(const auto on, session->NewExchange());
        // Sends the reports without a SubscribeResponse, unlike `prime`: the subscription goes on
        // under its old id.
        const auto sent = primeAll(*made, on);
        on->Close();
        return sent;
    }();
    {
        const MutexLock lock(mutex);
        // Both change under one lock, so saved() sees a primed subscription in one table or the
        // other, never in neither.
        pending.erase(kept.ID);
        made->live = told.has_value();
    }
    if (!told) {
        remove(made);
        // `remove` doesn't save here, since `live` is false, but the entry has left `pending`.
        save();
        return Wrap(Format("server: resuming subscription {:#x}", kept.ID), told.error());
    }
    log(Format("server: {}: subscription {:#x} resumed, {}", session->String(), kept.ID,
               intervals(*made)));
    save();
    if (!threads.Start("subscription", [this, made] { run(made); })) {
        // Already live, so `remove` also takes it off the saved list.
        remove(made);
        return Error(Format("server: no thread for subscription {:#x}", kept.ID));
    }
    return {};
}

}  // namespace tarnwel::server
