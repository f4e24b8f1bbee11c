#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "matter/dm/node.h"
#include "matter/server/saved.h"
#include "matter/transport/exchange.h"

namespace tarnwel::server {

// The subscription was resumed or ended in another way.
inline constexpr ErrorKind ErrNotWaiting{"server: subscription not waiting to be resumed"};

struct Config {
    std::shared_ptr<dm::Node> Node;  // the endpoints that it serves
    // Access checks. Without it only commissioners, on PASE sessions, are served.
    std::shared_ptr<const dm::AccessControl> Access;
    size_t MaxPayload = 1024;  // of a report's message
    // When all places are taken, a fabric with fewer than 3 subscriptions still gets a new one.
    // Other newcomers replace a subscription of a node that has more.
    size_t MaxSubscriptions = 16;
    Duration ResponseTimeout = std::chrono::seconds(30);  // for a peer's next message
    std::vector<server::Saved> Saved;                     // as last passed to OnSaved
    std::function<void(const std::vector<server::Saved>&)> OnSaved;
    std::function<std::vector<uint16_t>(uint8_t fabric, uint16_t group)> GroupEndpoints;
    // Returns when everything that was changed so far is on the disk. An answer waits for it if a
    // cluster has called dm::Ctx::AnswerWhenSaved; other requests are served meanwhile.
    std::function<void()> Flush;
    tarnwel::Logf Logf;
};

class frame;
class subscriptions;

// Answers the interaction model: reads, writes, commands and subscriptions of controllers.
//
// Any thread may call it.
class Server {
public:
    // `clock` must outlive the server.
    Server(Config config, Clock& clock);
    ~Server();  // closes it

    // Handles a message of the transport. It returns without waiting for a peer: conversations go
    // on on threads of their own.
    void Handle(const transport::Message& message);
    // Ends all conversations and subscriptions and waits for their threads. Saved subscriptions are
    // kept.
    void Close();

    size_t Subscriptions();

    // Subscriptions of an earlier run that still wait for their subscriber.
    std::vector<Saved> Pending();
    void Drop(uint32_t id);
    // Resumes one over a new session with its subscriber, and returns after the first full report.
    // Afterwards it no longer waits, unless the session belongs to somebody else.
    Result<void> Resume(const std::shared_ptr<transport::Session>& session, const Saved& saved);

private:
    const std::unique_ptr<frame> around;
    const std::unique_ptr<subscriptions> table;
};

}  // namespace tarnwel::server
