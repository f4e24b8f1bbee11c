#pragma once

#include <memory>
#include <set>
#include <string>

#include "base/wait.h"
#include "matter/server/conversation.h"

namespace tarnwel::server {

// One controller's subscription. It ends with its session, and with the server.
//
// Only one thread at a time may report: first with Prime or Resume, then with Serve. Any thread may
// call the rest.
class subscription {
public:
    subscription(const frame& around, uint32_t id, std::shared_ptr<transport::Session> session,
                 im::SubscribeRequest wanted);

    // Both report everything that it covers: Prime as the answer to its request, Resume after a
    // restart.
    Result<void> Prime(const conversation& on);
    Result<void> Resume();
    // Reports changes, or sends empty reports, until it ends. Returns the reason.
    Error Serve();

    void Mark(const dm::Change& change);  // for the next report, if the subscription covers it
    void End(const Error& why) { life.Cancel(why); }

    // Whether it belongs to the same controller, maybe on an earlier session.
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

    uint64_t nextEvent = 0;  // the first that was not reported; only for the reporting thread

    // Changes since the last report.
    Mutex mutex;
    std::set<dm::Path> dirty GUARDED_BY(mutex);
    bool urgent GUARDED_BY(mutex) = false;  // an event that must not wait
    Signal wake;
};

}  // namespace tarnwel::server
