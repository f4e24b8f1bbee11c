#include "matter/server/subscription.h"

#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "matter/server/query.h"

namespace tarnwel::server {

using std::chrono::seconds;

subscription::subscription(const frame& around, uint32_t id,
                           std::shared_ptr<transport::Session> session, im::SubscribeRequest wanted)
    : ID(id),
      Session(std::move(session)),
      FabricIndex(Session->FabricIndex()),
      around(around),
      wanted(std::move(wanted)),
      hold(Session),
      life(around.life),
      sessionEnd(Session->Lifetime(), [this] { End(Session->Lifetime().Cause()); }) {}

Result<void> subscription::Prime(const conversation& on) {
    TRY(reportAll(on));
    return on.Send(im::Opcode::SubscribeResponse,
                   im::SubscribeResponse{ID, wanted.MaxIntervalCeiling}.Marshal());
}

Result<void> subscription::Resume() {
    TRY(const auto on, conversation::Open(around, Session));
    return reportAll(on);
}

Error subscription::Serve() {
    for (;;) {
        if (const auto due = awaitTurn(around.clock.Now().Mono); !due) return due.error();
        if (const auto told = reportNews(); !told) return told.error();
    }
}

// Waits until the next report is due: after the minimum interval if there are changes, otherwise
// after the maximum interval.
Result<void> subscription::awaitTurn(MonoTime lastReport) {
    for (;;) {
        if (life.Ended()) return life.Cause();
        bool news = false;
        {
            const MutexLock lock(mutex);
            news = urgent || !dirty.empty();
        }
        const seconds interval(news ? wanted.MinIntervalFloor : wanted.MaxIntervalCeiling);
        const Duration left = lastReport + interval - around.clock.Now().Mono;
        if (left <= Duration()) return {};
        TRY(wake.WaitFor(life, left));
    }
}

// Call it before reading the values: changes during the reading are then reported again.
std::set<dm::Path> subscription::take() {
    const MutexLock lock(mutex);
    urgent = false;
    return std::exchange(dirty, {});
}

Result<void> subscription::reportAll(const conversation& on) {
    take();
    report all(around, ID);
    nextEvent = collect(around, Session, wanted, all);
    return std::move(all).Send(life, on);
}

Result<void> subscription::reportNews() {
    report news(around, ID);
    nextEvent = collectNews(around, Session, wanted, take(), nextEvent, news);
    TRY(const auto on, conversation::Open(around, Session));
    return std::move(news).Send(life, on);
}

// Rights are checked when the report is made.
void subscription::Mark(const dm::Change& change) {
    if (change.Event != nullptr) {
        const auto* const path = pathOf(wanted, *change.Event);
        if (path == nullptr || !path->IsUrgent.value_or(false)) return;
        const MutexLock lock(mutex);
        urgent = true;
    } else {
        if (!covers(wanted, change.Path)) return;
        const MutexLock lock(mutex);
        dirty.insert(change.Path);
    }
    wake.Set();
}

bool subscription::IsOf(const transport::Session& peer) const {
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
            .Events = wanted.EventRequests};
}

std::string subscription::Intervals() const {
    return Format("intervals {} to {}", DurationText(seconds(wanted.MinIntervalFloor)),
                  DurationText(seconds(wanted.MaxIntervalCeiling)));
}

}  // namespace tarnwel::server
