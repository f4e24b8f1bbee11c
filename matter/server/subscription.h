#pragma once

#include <set>

#include "base/wait.h"
#include "matter/server/report.h"
#include "matter/server/request.h"

namespace tarnwel::server {

// Why a subscription ends that a newer one takes the place of.
inline constexpr ErrorKind errReplaced{"server: subscription replaced"};

// One controller's wish to be told of changes. It ends with its session.
struct subscription {
    subscription(const Context& server, std::shared_ptr<transport::Session> on)
        : session(std::move(on)),
          hold(session),
          subject(subjectOf(*session)),
          life(server),
          sessionEnd(session->Lifetime(), [this] { life.Cancel(session->Lifetime().Cause()); }) {}

    const std::shared_ptr<transport::Session> session;
    const transport::SessionHold hold;
    const dm::Subject subject;

    // Set before anyone else sees it.
    uint32_t id = 0;
    std::unique_ptr<const Server::query> wanted;
    uint16_t least = 0;  // seconds between two reports
    uint16_t most = 0;

    Scope life;
    const EndHook sessionEnd;
    Signal wake;

    bool live = false;  // it was told everything once; guarded by the server's mutex

    // What is new since the last report. Never taken together with the server's.
    Mutex mutex;
    std::set<dm::Path> dirty GUARDED_BY(mutex);
    bool urgent GUARDED_BY(mutex) = false;
    uint64_t nextEvent GUARDED_BY(mutex) = 0;
};

}  // namespace tarnwel::server
