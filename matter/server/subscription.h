#pragma once

#include <memory>
#include <set>
#include <string>

#include "base/wait.h"
#include "matter/server/conversation.h"

namespace tarnwel::server {

// One controller's wish to be told of changes. It ends with its session, and with the server.
//
// One thread at a time reports: first with Prime or Resume, then with Serve. Any may call the rest.
class subscription {
public:
    subscription(const frame& around, uint32_t id, std::shared_ptr<transport::Session> session,
                 im::SubscribeRequest wanted);

    // Tell everything that it covers: as the answer to its request, or unasked after a restart.
    Result<void> Prime(const conversation& on);
    Result<void> Resume();
    // Reports changes, or that there are none, until it ends; returns why.
    Error Serve();

    void Mark(const dm::Change& change);  // for the next report, if it is wanted
    void End(const Error& why) { life.Cancel(why); }

    // Whether it is the same controller's, who may have come back on a new session.
    bool IsOf(const transport::Session& peer) const;
    server::Saved Saved() const;
    std::string Intervals() const;  // "intervals 1s to 2m0s"

    const uint32_t ID;
    const std::shared_ptr<transport::Session> Session;
    const uint8_t FabricIndex;  // at the time of the request

private:
    std::set<dm::Path> take();
    Result<void> reportAll(const conversation& on);
    Result<void> reportNews();
    Result<void> awaitTurn(MonoTime lastReport);

    const frame& around;
    const im::SubscribeRequest wanted;
    const transport::SessionHold hold;
    Scope life;
    const EndHook sessionEnd;

    uint64_t nextEvent = 0;  // the first that was not reported; the reporting thread's

    // What is new since the last report.
    Mutex mutex;
    std::set<dm::Path> dirty GUARDED_BY(mutex);
    bool urgent GUARDED_BY(mutex) = false;  // an event that shall not wait
    Signal wake;
};

}  // namespace tarnwel::server
