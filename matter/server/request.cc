#include "matter/server/request.h"

#include <utility>

#include "matter/server/frame.h"

namespace tarnwel::server {

namespace {

// The request that runs on this thread.
thread_local request* running = nullptr;

}  // namespace

bool FlushedBeforeAnswer() {
    if (running == nullptr) return false;
    running->Unflushed = true;
    return true;
}

dm::Subject subjectOf(const transport::Session& session) {
    dm::Subject subject;
    subject.FabricIndex = session.FabricIndex();
    if (session.Group) {
        subject.AuthMode = dm::AuthMode::Group;
        subject.NodeID = session.GroupID;
    } else if (session.CASE) {
        subject.AuthMode = dm::AuthMode::CASE;
        subject.NodeID = session.PeerNodeID;
        subject.CATs = session.PeerCATs;
    }
    return subject;
}

request::request(std::shared_ptr<transport::Session> from, bool timed)
    : Subject(subjectOf(*from)), Timed(timed), session(std::move(from)) {}

dm::Ctx request::At(uint16_t endpoint) {
    return {.Subject = Subject,
            .Endpoint = endpoint,
            .Timed = Timed,
            .Session = this,
            .After = [this](dm::RequestEnd work) { deferred.push_back(std::move(work)); }};
}

void request::CarryOut(const frame& around, const std::function<void()>& items) {
    const struct turn {
        explicit turn(request* by) { running = by; }
        ~turn() { running = nullptr; }
    } here(this);
    items();
    around.commit();
}

void request::Finish() {
    for (const auto& work : std::exchange(deferred, {})) work(!Unfinished);
}

Bytes request::AttestationChallenge() const { return Copy(session->AttestationChallenge()); }

void request::BindFabric(uint8_t fabric) { session->BindFabric(fabric); }

}  // namespace tarnwel::server
