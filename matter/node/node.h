#pragma once

#include <compare>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/lent.h"
#include "base/log.h"
#include "base/mutex.h"
#include "base/threads.h"
#include "matter/device/device.h"
#include "matter/mdns/service.h"
#include "matter/server/server.h"
#include "matter/transport/node.h"
#include "platform/net/interfaces.h"

namespace tarnwel::node {

struct Config {
    // Clusters of the root endpoint; the device brings the others.
    std::shared_ptr<dm::Cluster> Basic;
    std::shared_ptr<dm::Cluster> Network;
    std::shared_ptr<dm::Cluster> Diagnostics;  // none: one that knows of no interface
    attest::Credentials Attestation;

    device::Window Start;  // the printed code; it counts while no home controls the node

    // What is kept over a restart, and who keeps it. These calls don't wait for the disk: an answer
    // that tells of a change waits for Flush, if they have asked server::FlushedBeforeAnswer.
    std::function<void()> Flush;
    device::State State;
    std::function<void(const device::State&)> OnState;
    std::vector<server::Saved> Subscriptions;
    std::function<void(const std::vector<server::Saved>&)> OnSubscriptions;
    std::vector<sigma::Resumption> Resumptions;
    std::function<void(const std::vector<sigma::Resumption>&)> OnResumptions;
    // Controllers don't listen to events whose numbers they have heard before. So the owner keeps a
    // number that this run won't reach, FirstEvent + EventsAhead, as the least of the next run. It
    // is given a higher one whenever half of what lay ahead is used up.
    std::optional<uint64_t> FirstEvent;  // none: the time in milliseconds
    uint64_t EventsAhead = 1 << 20;
    std::function<void(uint64_t min)> OnNextEvent;

    // Makes the node known on the network. Called first by New, and never waits.
    std::function<Result<void>(const std::optional<mdns::Commissioning>& window,
                               std::vector<mdns::Operational> fabrics)>
        Advertise;
    // Finds the subscribers of an earlier run. Without it they have to come by themselves.
    std::function<Result<net::Endpoint>(const Context& context, const mdns::Operational& node)>
        Resolve;
    int ResumeRetries = 10;
    Duration ResumeWait = std::chrono::seconds(5);  // doubles with each try

    std::vector<std::string> GroupInterfaces;  // where messages to groups are received
    pase::SessionParams Params = pase::DefaultParams;
    tarnwel::Logf Logf;
    std::function<void(const transport::TraceEvent&)> Trace;  // see transport::Config
};

// The whole Matter node: its endpoints, the homes that control it and their messages.
//
// Any thread may call it.
class Node {
public:
    // `clock` and `conn` must outlive the node.
    static Result<std::unique_ptr<Node>> New(Clock& clock, net::UdpSocket& conn, Config config);
    ~Node();  // only after Serve has returned

    Result<void> AddEndpoint(dm::Endpoint endpoint);
    const device::Device& Device() const { return *device; }

    // Runs until Close, or until the socket fails: then that is the result.
    Result<void> Serve();
    // What is kept stays. Closes the socket too.
    void Close();

private:
    // A group's address on an interface.
    struct membership {
        net::Address group;
        uint32_t interface = 0;
        std::string name;  // the interface's
        auto operator<=>(const membership&) const = default;
    };
    // A controller that had subscriptions when the program ended.
    struct subscriber {
        uint8_t fabric = 0;
        uint64_t node = 0;
        auto operator<=>(const subscriber&) const = default;
    };

    Node(Clock& clock, net::UdpSocket& conn, Config config);
    Result<void> assemble();

    device::Config deviceConfig();
    server::Config serverConfig();
    transport::Config transportConfig();

    void admit(const std::shared_ptr<transport::Session>& session);
    bool isOfFormerFabric(const transport::Session& session) const;
    void forget(uint8_t fabric);
    void closeSessions(const std::function<bool(const transport::Session&)>& which);
    void stayAheadOfEvents();
    void advertise();
    void refreshGroups();

    // resume.cc
    void resumeSubscriptions();
    void resume(const subscriber& of);
    std::vector<server::Saved> pendingOf(const subscriber& one);
    void drop(const std::vector<server::Saved>& all);
    Result<std::shared_ptr<transport::Session>> reach(
        const std::shared_ptr<const sigma::Fabric>& fabric, uint64_t node);

    Clock& clock;
    net::UdpSocket& conn;
    const Config config;
    Scope life;

    Mutex advertising;  // the network hears of changes in their order
    Mutex grouping;
    std::set<membership> joined GUARDED_BY(grouping);

    // The device goes first: its timers call the transport.
    std::unique_ptr<transport::Node> transport;
    const std::shared_ptr<dm::Node> tree;
    std::shared_ptr<device::Device> device;
    std::unique_ptr<server::Server> server;
    Threads threads;
    Lent<Node> self{*this};  // for the clusters, which can live longer
};

}  // namespace tarnwel::node
