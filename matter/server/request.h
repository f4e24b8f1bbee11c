#pragma once

#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "matter/dm/node.h"
#include "matter/transport/session.h"

namespace tarnwel::server {

// A session as clusters see it.
class sessionView final : public dm::Session {
public:
    explicit sessionView(std::shared_ptr<transport::Session> session)
        : session(std::move(session)) {}

    Bytes AttestationChallenge() const override {
        const auto& challenge = session->AttestationChallenge();
        return {challenge.begin(), challenge.end()};
    }
    void BindFabric(uint8_t fabric) override { session->BindFabric(fabric); }

private:
    const std::shared_ptr<transport::Session> session;
};

// Who acts on a session.
dm::Subject subjectOf(const transport::Session& session);

// One interaction of a controller, over all its messages.
struct request {
    request(std::shared_ptr<transport::Session> from, bool timed)
        : session(std::move(from)), subject(subjectOf(*session)), timed(timed), view(session) {}

    dm::Ctx At(uint16_t endpoint) {
        dm::Ctx ctx;
        ctx.Subject = subject;
        ctx.Endpoint = endpoint;
        ctx.Timed = timed;
        ctx.Session = &view;
        ctx.After = [this](std::function<void()> work) { after.push_back(std::move(work)); };
        return ctx;
    }

    const std::shared_ptr<transport::Session> session;
    const dm::Subject subject;
    const bool timed;
    sessionView view;
    std::vector<std::function<void()>> after;  // to be run once the answer has left
    // What was written with success: later items for it pass without another look at rights and
    // versions, or who rewrites the access list ("empty, then append") would lock himself out.
    std::set<dm::Path> written;
};

}  // namespace tarnwel::server
