#pragma once

#include <memory>
#include <set>
#include <vector>

#include "matter/dm/node.h"
#include "matter/transport/session.h"

namespace tarnwel::server {

// The peer of a session, for access checks.
dm::Subject subjectOf(const transport::Session& session);

// One interaction of a controller, including all its messages, as the clusters see it. Only one
// thread at a time may use it.
class request final : private dm::Session {
public:
    explicit request(std::shared_ptr<transport::Session> from, bool timed = false);
    request(const request&) = delete;
    request& operator=(const request&) = delete;

    dm::Ctx At(uint16_t endpoint);
    // Runs the clusters' deferred work. That may close the session, so send the answer and close
    // its exchange first: only then is a lost answer repeated.
    void Finish();

    const dm::Subject Subject;
    const bool Timed;
    // The attributes written so far. Later items for them skip the checks of rights and versions:
    // otherwise a controller that rewrites the access list ("empty, then append") would lock itself
    // out.
    std::set<dm::Path> Written;
    bool Unfinished = false;  // its last message announced more
    bool Unsaved = false;     // the answer must wait for the disk

private:
    Bytes AttestationChallenge() const override;
    void BindFabric(uint8_t fabric) override;

    const std::shared_ptr<transport::Session> session;
    std::vector<dm::RequestEnd> deferred;
};

}  // namespace tarnwel::server
