/*
 * Presents a transport session to the clusters as one request with a subject, and keeps the work
 * that they defer until Finish.
 */
#include "matter/server/request.h"

#include <utility>

namespace tarnwel::server {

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

// Subject is declared before `session`, so `from` is read before it is moved away.
request::request(std::shared_ptr<transport::Session> from, bool timed)
    : Subject(subjectOf(*from)), Timed(timed), session(std::move(from)) {}

dm::Ctx request::At(uint16_t endpoint) {
    // The context points back to this request, which must outlive it.
    return {.Subject = Subject,
            .Endpoint = endpoint,
            .Timed = Timed,
            .Session = this,
            .After = [this](dm::RequestEnd work) { deferred.push_back(std::move(work)); },
            .Unsaved = &Unsaved};
}

void request::Finish() {
    // Takes the list out first, so work that defers more doesn't change the vector being walked.
    for (const auto& work : std::exchange(deferred, {})) work(!Unfinished);
}

Bytes request::AttestationChallenge() const { return Copy(session->AttestationChallenge()); }

void request::BindFabric(uint8_t fabric) { session->BindFabric(fabric); }

}  // namespace tarnwel::server
