#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "matter/dm/node.h"
#include "matter/server/saved.h"
#include "matter/transport/session.h"

namespace tarnwel::server {

// The subscription was resumed or ended in another way.
inline constexpr ErrorKind ErrNotWaiting{"server: subscription not waiting to be resumed"};
// The subscription still waits.
inline constexpr ErrorKind ErrNoAnswer{"server: the subscriber doesn't answer"};

struct Config {
    std::shared_ptr<dm::Node> Node;  // the endpoints that it serves
    // Access checks. Without it only commissioners, on PASE sessions, are served.
    std::shared_ptr<const dm::AccessControl> Access;
    size_t MaxPayload = 1024;  // of a report's message
    // When all places are taken, a fabric with fewer than 3 subscriptions still gets a new one.
    // Other newcomers replace a subscription of a node that has more, and end its session. Saved
    // subscriptions are resumed in any case.
    size_t MaxSubscriptions = 64;
    Duration ResponseTimeout = std::chrono::seconds(30);  // for a peer's next message
    std::vector<server::Saved> Saved;                     // as last passed to OnSaved
    std::function<void(const std::vector<server::Saved>&)> OnSaved;
    // A subscriber doesn't answer any more. Its subscription waits to be resumed; see
    // Server::Resume.
    std::function<void(const server::Saved&)> OnSilent;
    std::function<std::vector<uint16_t>(uint8_t fabric, uint16_t group)> GroupEndpoints;
    // Returns when everything that was changed so far is on the disk. An answer waits for it if a
    // cluster has called dm::Ctx::AnswerWhenSaved; other requests are served meanwhile.
    std::function<void()> Flush;
    tarnwel::Logf Logf;
};

class sharedState;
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

    // Subscriptions that wait to be resumed: those of an earlier run, and those whose subscriber
    // didn't answer.
    std::vector<Saved> Pending();
    void Drop(uint32_t id);
    // Resumes one over a new session with its subscriber, and returns after the first full report.
    // Afterwards it no longer waits, unless the session belongs to somebody else or the subscriber
    // doesn't answer.
    Result<void> Resume(const std::shared_ptr<transport::Session>& session, const Saved& saved);

private:
    const std::unique_ptr<sharedState> shared;
    const std::unique_ptr<subscriptions> table;
};

}  // namespace tarnwel::server
