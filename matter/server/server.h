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

// Somebody else has taken up the subscription, or given it up.
inline constexpr ErrorKind ErrNotWaiting{"server: subscription not waiting to be resumed"};

struct Config {
    std::shared_ptr<dm::Node> Node;  // what it serves
    // Who may do what. Without it only commissioners, on PASE sessions, are served.
    std::shared_ptr<const dm::AccessControl> Access;
    size_t MaxPayload = 1024;  // of a report's message
    // More are only taken of a fabric that has fewer than 3. Else a newcomer gets the place of a
    // node that has more.
    size_t MaxSubscriptions = 16;
    Duration ResponseTimeout = std::chrono::seconds(30);  // for a peer's next message
    std::vector<server::Saved> Saved;                     // as OnSaved last gave them
    std::function<void(const std::vector<server::Saved>&)> OnSaved;
    std::function<std::vector<uint16_t>(uint8_t fabric, uint16_t group)> GroupEndpoints;
    // Called when all writes or commands of a message have run, to hand over what is to be kept. It
    // never waits for the disk.
    std::function<void()> Commit;
    // Returns when that is on the disk. Whoever asked FlushedBeforeAnswer is answered after it,
    // while others are served.
    std::function<void()> Flush;
    tarnwel::Logf Logf;
};

// For those who keep what a write or command changes. True while one runs on this thread: then its
// answer waits for Config::Flush, and nobody else has to.
bool FlushedBeforeAnswer();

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

    // The transport's handler. It returns without waiting for a peer: conversations go on threads
    // of their own.
    void Handle(const transport::Message& message);
    // Ends all conversations and subscriptions and waits for their threads. What is saved stays.
    void Close();

    size_t Subscriptions();

    // Subscriptions of an earlier run wait here until their subscriber is found again.
    std::vector<Saved> Pending();
    void Drop(uint32_t id);
    // Goes on with one over a new session with its subscriber, and returns when that has been told
    // everything. Unless the session is somebody else's, it waits no more afterwards.
    Result<void> Resume(const std::shared_ptr<transport::Session>& session, const Saved& saved);

private:
    const std::unique_ptr<frame> around;
    const std::unique_ptr<subscriptions> table;
};

}  // namespace tarnwel::server
