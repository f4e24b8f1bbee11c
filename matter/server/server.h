#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/lent.h"
#include "base/log.h"
#include "base/mutex.h"
#include "base/threads.h"
#include "matter/dm/node.h"
#include "matter/im/message.h"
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
    // More are only taken of a fabric that has fewer than 3.
    size_t MaxSubscriptions = 16;
    Duration ResponseTimeout = std::chrono::seconds(30);  // for a peer's next message
    std::vector<server::Saved> Saved;                     // as OnSaved last gave them
    std::function<void(const std::vector<server::Saved>&)> OnSaved;
    std::function<std::vector<uint16_t>(uint8_t fabric, uint16_t group)> GroupEndpoints;
    // Called when all writes or commands of a message have run, before its answer leaves: what a
    // controller is told of is kept by then.
    std::function<void()> Commit;
    tarnwel::Logf Logf;
};

struct request;
struct subscription;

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
    std::vector<server::Saved> Pending();
    void Drop(uint32_t id);
    // Goes on with one over a new session with its subscriber.
    Result<void> Resume(const std::shared_ptr<transport::Session>& session,
                        const server::Saved& saved);

private:
    friend struct subscription;
    struct query;
    struct item;
    struct report;
    using send = std::function<Result<void>(im::Opcode opcode, const Bytes& payload)>;
    using exchange = std::shared_ptr<transport::Exchange>;
    struct target;

    // server.cc
    void log(const std::string& line) const;
    void reply(const transport::Message& message, im::Status status) const;
    Result<transport::Message> receive(const Context& context, const exchange& on,
                                       Duration time) const;
    Result<void> awaitStatus(const Context& context, const exchange& on) const;
    bool allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const;

    // read.cc
    void handleRead(const transport::Message& message);
    report collect(request& by, const query& wanted, const std::set<dm::Path>* dirty,
                   uint64_t firstEvent) const;
    std::set<std::pair<uint16_t, uint32_t>> knownClusters(const query& wanted) const;
    void collectChanged(request& by, const query& wanted, const std::set<dm::Path>& dirty,
                        report& to) const;
    std::optional<im::Status> eachRead(const dm::Subject& subject, const im::AttributePath& path,
                                       const std::function<void(const target&)>& found) const;
    void collectEvents(const dm::Subject& subject, const query& wanted, bool withStatuses,
                       uint64_t first, report& to) const;
    bool eventAllowed(const dm::Subject& subject, const dm::Event& event) const;
    std::optional<im::Status> eventStatus(const dm::Subject& subject,
                                          const im::EventPath& path) const;
    item readItem(request& by, bool fabricFiltered, const target& at) const;
    Result<target> lookup(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                          uint32_t attribute, bool toWrite) const;

    // report.cc
    void add(report& to, item one) const;
    Result<void> sendReport(const Context& context, const exchange& on,
                            std::vector<im::ReportData> messages,
                            std::optional<uint32_t> subscription) const;

    // write.cc
    void handleWrite(const transport::Message& message, const exchange& on, bool timed);
    void writeChunks(const exchange& on, request& by, bool timed, Bytes answer);
    Bytes applyWrites(request& by, const im::WriteRequest& wanted) const;
    im::StatusIB writeOne(request& by, const im::AttributeData& wanted) const;
    Result<target> checkWrite(const request& by, const im::AttributeData& wanted) const;
    void handleTimed(const transport::Message& message);
    void followUp(const exchange& on, MonoTime deadline);
    void finish(request& by) const;

    // invoke.cc
    void handleInvoke(const send& answer, const transport::Message& message, bool timed);
    im::InvokeResponse invokeOne(request& by, const im::CommandData& wanted) const;
    Result<std::shared_ptr<dm::Cluster>> checkInvoke(const request& by,
                                                     const im::CommandData& wanted,
                                                     tlv::Node& fields) const;
    void handleGroup(const transport::Message& message);

    // subscribe.cc
    using subscriptionPtr = std::shared_ptr<subscription>;
    void handleSubscribe(const transport::Message& message);
    bool replaceOlder(const transport::Session& by) REQUIRES(mutex);
    bool hasRoom(uint8_t fabric) const REQUIRES(mutex);
    void changed(const dm::Change& change);
    void begin(const subscriptionPtr& one, const exchange& on);
    void run(const subscriptionPtr& one);
    Result<void> prime(subscription& one, const exchange& on);
    Result<void> primeAll(subscription& one, const exchange& on);
    Result<void> serveSubscription(subscription& one);
    Result<void> reportChanges(subscription& one);
    void remove(const subscriptionPtr& one);
    std::vector<server::Saved> saved();
    void save();

    const Config config;
    Clock& clock;
    Scope life;
    Lent<Server> self{*this};  // for the node, whose clusters live longer
    std::function<void()> stopWatching;

    Mutex saving;  // lists reach OnSaved in their order; taken before `mutex`

    Mutex mutex;  // also guards whether a subscription is live
    std::map<uint32_t, subscriptionPtr> subscriptions GUARDED_BY(mutex);
    std::map<uint32_t, server::Saved> pending GUARDED_BY(mutex);

    Threads threads;
};

}  // namespace tarnwel::server
