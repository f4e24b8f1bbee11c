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
#include "matter/advertise/advertise.h"
#include "matter/cluster/basic_information.h"
#include "matter/device/device.h"
#include "matter/server/server.h"
#include "matter/transport/node.h"
#include "platform/net/interfaces.h"

namespace tarnwel::node {

struct Config {
    // Clusters of the root endpoint; the device adds the others.
    std::shared_ptr<cluster::BasicInformation> Basic;
    std::shared_ptr<dm::Cluster> Network;
    std::shared_ptr<dm::Cluster> Diagnostics;  // optional
    attest::Credentials Attestation;

    device::Window Start;  // for the printed code; it is open while no home controls the node

    // Saved state, and the functions that save it. They don't wait for the disk: Flush does, before
    // a change is answered.
    std::function<void()> Flush;
    device::State State;
    std::function<void(const device::State&)> OnState;
    std::vector<server::Saved> Subscriptions;
    std::function<void(const std::vector<server::Saved>&)> OnSubscriptions;
    std::vector<sigma::Resumption> Resumptions;
    std::function<void(const std::vector<sigma::Resumption>&)> OnResumptions;
    // Controllers ignore events whose numbers they have already seen. So the owner saves a number
    // that this run won't reach, FirstEvent + EventsAhead, and the next run starts there.
    // OnNextEvent gives a higher one whenever half of the range is used up.
    std::optional<uint64_t> FirstEvent;  // none: the time in milliseconds
    uint64_t EventsAhead = 1 << 20;
    std::function<void(uint64_t min)> OnNextEvent;

    // New adds the instance, the port, the maker and the session's parameters.
    advertise::Node Advertised;
    // Advertises the node's services on the network. New calls it first. It must not wait.
    std::function<Result<void>(std::vector<mdns::Service>)> Advertise;
    // Finds the addresses of subscribers who must be called back, the best first. Without it they
    // have to connect by themselves.
    std::function<Result<std::vector<net::Endpoint>>(const Context& context,
                                                     const mdns::Name& instance)>
        Resolve;
    int ResumeRetries = 10;
    Duration ResumeWait = std::chrono::seconds(5);  // doubles with each try

    std::vector<std::string> GroupInterfaces;  // where messages to groups are received
    pase::SessionParams Params = pase::DefaultParams;
    tarnwel::Logf Logf;
    std::function<void(const transport::TraceEvent&)> Trace;  // see transport::Config
};

// The whole Matter node: its endpoints, its fabrics and their messages.
//
// Any thread may call it.
class Node {
public:
    // `clock` and `conn` must outlive the node.
    static Result<std::unique_ptr<Node>> New(Clock& clock, net::UdpSocket& conn, Config config);
    ~Node();  // only after Serve has returned

    Result<void> AddEndpoint(dm::Endpoint endpoint);
    const device::Device& Device() const { return *device; }

    // Runs until Close, or until the socket fails: then that is the result. Afterwards it calls
    // neither Flush nor `settle`. The last run's subscribers are called back once `settle` has
    // returned, on another thread.
    Result<void> Serve(std::function<void(const Context&)> settle = {});
    // Keeps the saved state. Also closes the socket.
    void Close();

private:
    // A group's address on an interface.
    struct membership {
        net::Address group;
        uint32_t interface = 0;
        std::string name;  // the interface's
        auto operator<=>(const membership&) const = default;
    };
    // A controller with subscriptions that wait to be resumed.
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
    void callBack(const subscriber& one);
    void resume(const subscriber& of);
    Result<void> resume(const std::shared_ptr<const sigma::Fabric>& fabric,
                        const std::vector<server::Saved>& waiting);
    std::vector<server::Saved> pendingOf(const subscriber& one);
    void drop(const std::vector<server::Saved>& all);
    bool awaitNetwork(Duration longest, uint64_t changesBefore);
    Result<std::shared_ptr<transport::Session>> reach(
        const std::shared_ptr<const sigma::Fabric>& fabric, uint64_t node);

    Clock& clock;
    net::UdpSocket& conn;
    const Config config;
    Scope life;

    Mutex advertising;  // keeps the announcements in order
    Mutex grouping;
    std::set<membership> joined GUARDED_BY(grouping);

    Mutex calling;
    Condition networkChanged;
    uint64_t networkChanges GUARDED_BY(calling) = 0;
    std::set<subscriber> called GUARDED_BY(calling);  // each has a thread

    // The device is destroyed first: its timers call the transport.
    std::unique_ptr<transport::Node> transport;
    const std::shared_ptr<dm::Node> tree;
    std::shared_ptr<device::Device> device;
    std::unique_ptr<server::Server> server;
    Threads threads;
    Lent<Node> self{*this};  // for clusters, which may outlive the node
};

}  // namespace tarnwel::node
