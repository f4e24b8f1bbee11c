#pragma once

#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "matter/dm/node.h"
#include "matter/transport/session.h"

namespace tarnwel::server {

class frame;

// Who acts on a session.
dm::Subject subjectOf(const transport::Session& session);

// One interaction of a controller, over all its messages, as the clusters meet it. One thread at a
// time.
class request final : private dm::Session {
public:
    explicit request(std::shared_ptr<transport::Session> from, bool timed = false);
    request(const request&) = delete;
    request& operator=(const request&) = delete;

    dm::Ctx At(uint16_t endpoint);
    // Runs `items`, the writes or commands of a message, and commits what they have changed.
    void CarryOut(const frame& around, const std::function<void()>& items);
    // Runs what the clusters have deferred. That may close the session, so the answer has to be
    // sent and its exchange closed before: only then is it repeated when it gets lost.
    void Finish();

    const dm::Subject Subject;
    const bool Timed;
    // What was written with success. Later items for it pass without another look at rights and
    // versions, or who rewrites the access list ("empty, then append") would lock the home out.
    std::set<dm::Path> Written;
    bool Unfinished = false;  // its last message said that more would come
    bool Unflushed = false;   // its answer has to wait for the disk

private:
    Bytes AttestationChallenge() const override;
    void BindFabric(uint8_t fabric) override;

    const std::shared_ptr<transport::Session> session;
    std::vector<dm::RequestEnd> deferred;
};

}  // namespace tarnwel::server
