/*
 * Runs one subscription from its first report to its end. A full report goes out first, and Start
 * then sets a timer that fires after the shorter interval if changes are waiting and after the
 * longer one if not. Mark collects changes from other threads under the mutex, a report takes them
 * out, and a finished report sets the timer again. If a report made on the timer fails, `life` is
 * cancelled with the error, and `onEnd` follows.
 */
#include "matter/server/subscription.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "matter/server/query.h"

namespace tarnwel::server {

using std::chrono::seconds;

subscription::subscription(const sharedState& shared, uint32_t id,
                           std::shared_ptr<transport::Session> session, im::SubscribeRequest wanted,
                           std::function<void()> onEnd)
    : ID(id),
      Session(std::move(session)),
      FabricIndex(Session->FabricIndex()),
      shared(shared),
      wanted(std::move(wanted)),
      hold(Session),
      life(shared.life),
      sessionEnd(Session->Lifetime(), [this] { End(Session->Lifetime().Cause()); }),
      ownEnd(life, std::move(onEnd)),
      nextEvent(firstEventOf(this->wanted)),
      reporting(life, "subscription", [this](const Context&) { makeReport(); }) {}

Result<void> subscription::Prime(const conversation& on) { return reportAll(on); }

Result<void> subscription::Confirm(const conversation& on) {
    return on.Send(im::Opcode::SubscribeResponse,
                   im::SubscribeResponse{ID, wanted.MaxIntervalCeiling}.Marshal());
}

Result<void> subscription::Resume() {
    TRY(const auto on, conversation::Open(shared, Session));
    return reportAll(on);
}

std::optional<Error> subscription::Ended() const {
    if (!life.Ended()) return {};
    return life.Cause();
}

void subscription::Start() {
    const MutexLock lock(mutex);
    lastReport = shared.clock.Now().Mono;
    plan();
}

void subscription::makeReport() {
    // A failed report isn't tried again here. The subscription ends with the error as its reason,
    // and its owner judges by that whether the subscriber can be called back.
    if (const auto told = reportNews(); !told) return End(told.error());
    Start();  // the intervals count from the end of the last report
}

// The next report is due after the minimum interval if there are changes, otherwise after the
// maximum interval.
void subscription::plan() {
    // Changes can arrive while the first report is still on its way. They stay in `dirty`, and
    // Start plans for them once it has set the time.
    if (!lastReport) return;
    const bool news = urgent || !dirty.empty();
    const seconds interval(news ? wanted.MinIntervalFloor : wanted.MaxIntervalCeiling);
    // With intervals 2 and 60 and a last report 5 seconds ago, a first change gives 2 - 5 = -3:
    // the minimum has already passed.
    reporting.Set(*lastReport + interval - shared.clock.Now().Mono);
}

// Call it before reading the values: changes during the reading are then reported again.
std::set<dm::Path> subscription::take() {
    const MutexLock lock(mutex);
    urgent = false;
    return std::exchange(dirty, {});
}

Result<void> subscription::reportAll(const conversation& on) {
    // The returned set is dropped, since a full report covers these paths anyway.
    take();
    report all(shared, ID);
    collect(shared, Session, wanted, all);
    return send(std::move(all), on);
}

Result<void> subscription::reportNews() {
    report news(shared, ID);
    // `take()` is an argument, so the set is emptied before collectNews reads a value.
    collectNews(shared, Session, wanted, take(), nextEvent, news);
    TRY(const auto on, conversation::Open(shared, Session));
    return send(std::move(news), on);
}

Result<void> subscription::send(report all, const conversation& on) {
    return std::move(all).Send(
        life, on, [this](uint64_t next) { nextEvent = std::max<uint64_t>(nextEvent, next); });
}

// Rights are checked when the report is made.
void subscription::Mark(const dm::Change& change) {
    if (change.Event != nullptr) {
        const auto* const path = pathOf(wanted, *change.Event);
        // An event that isn't urgent needs no mark, because the next report looks for events from
        // `nextEvent` on.
        if (path == nullptr || !path->IsUrgent.value_or(false)) return;
    } else if (!covers(wanted, change.Path)) {
        return;
    }
    const MutexLock lock(mutex);
    // The first piece of news moves the timer to the shorter interval. Later ones join the same
    // report and leave the timer alone.
    const bool planned = urgent || !dirty.empty();
    if (change.Event != nullptr) {
        urgent = true;
    } else {
        dirty.insert(change.Path);
    }
    if (!planned) plan();
}

bool subscription::IsOf(const transport::Session& peer) const {
    // Unless both sessions are CASE, node IDs aren't compared, and it must be the very same
    // session.
    if (!peer.CASE || !Session->CASE) return Session.get() == &peer;
    return peer.FabricIndex() == FabricIndex && peer.PeerNodeID == Session->PeerNodeID;
}

Saved subscription::Saved() const {
    return {.ID = ID,
            .FabricIndex = FabricIndex,
            .NodeID = Session->PeerNodeID,
            .MinInterval = wanted.MinIntervalFloor,
            .MaxInterval = wanted.MaxIntervalCeiling,
            .FabricFiltered = wanted.FabricFiltered,
            .Attributes = wanted.AttributeRequests,
            .Events = wanted.EventRequests,
            .NextEvent = nextEvent};
}

std::string subscription::Intervals() const {
    return Format("intervals {} to {}", DurationText(seconds(wanted.MinIntervalFloor)),
                  DurationText(seconds(wanted.MaxIntervalCeiling)));
}

}  // namespace tarnwel::server
