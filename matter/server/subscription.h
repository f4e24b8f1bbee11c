#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "base/late_work.h"
#include "matter/server/report.h"

namespace tarnwel::server {

// One controller's subscription. It ends with its session, and with the server.
//
// Call Prime and Confirm, or Resume, and then Start. Any thread may call the rest. It has a thread
// only while it reports, for which the destructor waits.
class subscription {
public:
    // `onEnd` is called when it ends, for whatever reason. It must not wait.
    subscription(const sharedState& shared, uint32_t id,
                 std::shared_ptr<transport::Session> session, im::SubscribeRequest wanted,
                 std::function<void()> onEnd);

    // Both report everything that it covers: Prime to a new subscriber, Resume to one who was
    // called back.
    Result<void> Prime(const conversation& on);
    Result<void> Resume();
    // Answers the request: from now on, the subscriber relies on it.
    Result<void> Confirm(const conversation& on);
    // From now on it reports changes, or sends empty reports, until it ends.
    void Start();

    void Mark(const dm::Change& change);  // for the next report, if the subscription covers it
    void End(const Error& why) { life.Cancel(why); }
    std::optional<Error> Ended() const;  // the reason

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
    Result<void> send(report all, const conversation& on);
    void makeReport();
    void plan() REQUIRES(mutex);

    const sharedState& shared;
    const im::SubscribeRequest wanted;
    const transport::SessionHold hold;
    Scope life;
    const EndHook sessionEnd;
    const EndHook ownEnd;

    // The first that the subscriber hasn't confirmed. Only the reporting thread changes it.
    std::atomic<uint64_t> nextEvent;

    Mutex mutex;
    std::optional<MonoTime> lastReport GUARDED_BY(mutex);  // none before Start
    // Changes since the last report.
    std::set<dm::Path> dirty GUARDED_BY(mutex);
    bool urgent GUARDED_BY(mutex) = false;  // an event that must not wait

    LateWork reporting;
};

}  // namespace tarnwel::server
