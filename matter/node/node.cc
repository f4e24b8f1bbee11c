/*
 * Puts a device together from its parts and keeps them in step. The device holds the fabrics,
 * groups and commissioning window; the transport carries sessions, and hands their messages to the
 * server, which acts on the shared tree of endpoints. The parts are joined by callbacks: when the
 * device's state changes, the node updates the transport's keys, the joined multicast groups and
 * the advertised services. New builds everything, Serve runs until the transport ends, and Close
 * stops all of it. Since a fabric's index can be used again, much of the code here removes or
 * refuses what belonged to an earlier fabric.
 */
#include "matter/node/node.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/cluster/diagnostics.h"

namespace tarnwel::node {

namespace {

bool hasCode(const device::Window& window) { return window.Iterations > 0; }

}  // namespace

Result<std::unique_ptr<Node>> Node::New(Clock& clock, net::UdpSocket& conn, Config config) {
    if (!config.Basic || !config.Network || config.Attestation.DAC.empty()) {
        return Error("node: Conn, Basic, Network and Attestation are required");
    }
    // Without a fabric nobody can connect, and without a code nobody can add one.
    if (config.State.Fabrics.empty() && !hasCode(config.Start)) {
        return Error("node: a node without fabrics needs a passcode verifier");
    }
    if (!config.Diagnostics) {
        config.Diagnostics = std::make_shared<cluster::GeneralDiagnostics>(clock, 0, 0, nullptr);
    }
    if (!config.Logf) config.Logf = [](const std::string&) {};
    // Eight random octets, or 16 hex digits, so each node made gets a new instance name.
    config.Advertised.Instance = HexUpper(crypto::SystemRandom().Octets(8));
    config.Advertised.Port = conn.Local().Port;
    config.Advertised.VendorID = config.Attestation.VendorID;
    config.Advertised.ProductID = config.Attestation.ProductID;
    config.Advertised.Params = config.Params;
    auto made = std::unique_ptr<Node>(new Node(clock, conn, std::move(config)));
    // If this fails, the destructor runs on a half-built node, which is why Close tests `server`
    // and `transport` for null.
    TRY(made->assemble());
    return made;
}

Node::Node(Clock& clock, net::UdpSocket& conn, Config given)
    : clock(clock),
      conn(conn),
      config(std::move(given)),
      life(Context::Root(clock)),
      tree(std::make_shared<dm::Node>(clock, crypto::SystemRandom(), config.FirstEvent)) {}

Node::~Node() { Close(); }

// The order matters: the server's configuration takes the device, and the transport's reads its
// window and fabrics. The event watch comes first, so that it also sees what is recorded while the
// rest is built.
Result<void> Node::assemble() {
    if (config.OnNextEvent) stayAheadOfEvents();
    TRY(device, device::Device::Create(deviceConfig(), clock, config.State));
    server = std::make_unique<server::Server>(serverConfig(), clock);
    transport = std::make_unique<transport::Node>(clock, conn, transportConfig());

    dm::Endpoint root;
    root.DeviceTypes = {{.ID = 0x0016, .Revision = 3}};
    root.Clusters = device->Clusters();
    // The configured clusters go in front of the device's own.
    root.Clusters.insert(root.Clusters.begin(), {config.Basic, config.Network, config.Diagnostics});
    TRY(AddEndpoint(std::move(root)));
    transport->DropStaleResumptions();  // left by a commissioning that a power cut has ended
    // The callbacks report only later changes, so the state that the node starts with is applied
    // here.
    refreshGroups();
    advertise();
    return {};
}

// The callbacks use `device` and `transport`, which assemble sets one after the other, so none of
// them may run before both exist.
device::Config Node::deviceConfig() {
    device::Config own{.Attestation = config.Attestation, .Node = tree};
    if (hasCode(config.Start)) own.Start = config.Start;
    own.OnState = [this](const device::State& state) {
        // The state is handed out before the groups are refreshed, as joining may take a while or
        // fail.
        if (config.OnState) config.OnState(state);
        refreshGroups();
    };
    // The transport learns of the window before the network does. If it refuses the verifier, the
    // error goes back to the device and nothing new is advertised. No window means an empty
    // verifier with 0 iterations.
    own.OnWindow = [this](const std::optional<device::Window>& window) -> Result<void> {
        if (window) {
            TRY(transport->SetPASE(window->Verifier, window->Salt, window->Iterations));
        } else {
            TRY(transport->SetPASE({}, {}, 0));
        }
        advertise();
        return {};
    };
    own.ClosePASE = [this] {
        // Sessions without CASE are the ones opened with the passcode; those of fabrics stay.
        closeSessions([](const transport::Session& session) { return !session.CASE; });
    };
    own.OnFabrics = [this] {
        transport->DropStaleResumptions();
        advertise();
    };
    own.OnCountry = [this](const std::string& country) { config.Basic->SetLocation(country); };
    own.OnFabricRemoved = [this](uint8_t fabric) { forget(fabric); };
    own.OnCommissioned = [this](uint8_t fabric) {
        config.Logf("node: commissioned on fabric {}", fabric);
    };
    own.OnFailSafeExpired = [this] { config.Logf("node: fail-safe expired"); };
    return own;
}

server::Config Node::serverConfig() {
    server::Config own;
    own.Node = tree;
    own.Access = device;
    own.Saved = config.Subscriptions;
    own.OnSaved = config.OnSubscriptions;
    // A subscriber that has gone silent is called back in the same way as those left pending at
    // the start of Serve.
    own.OnSilent = [this](const server::Saved& one) { callBack({one.FabricIndex, one.NodeID}); };
    own.GroupEndpoints = [this](uint8_t fabric, uint16_t group) {
        return device->GroupEndpoints(fabric, group);
    };
    own.Flush = config.Flush;
    own.Logf = config.Logf;
    return own;
}

transport::Config Node::transportConfig() {
    transport::Config own;
    // A window that is already open is passed on here, because OnWindow tells the transport only
    // about later changes.
    if (const auto window = device->Window()) {
        own.Verifier = window->Verifier;
        own.Salt = window->Salt;
        own.Iterations = window->Iterations;
    }
    own.Fabrics = device->Fabrics();
    own.Resumptions = config.Resumptions;
    own.OnResumptions = config.OnResumptions;
    own.Params = config.Params;
    own.OnSession = [this](const auto& session) { admit(session); };
    // Asked again for each message, since the fabric may have been removed after its session was
    // admitted. Such a message is dropped without an answer.
    own.Handler = [this](const transport::Message& message) {
        if (!isOfFormerFabric(*message.Session)) server->Handle(message);
    };
    own.Logf = config.Logf;
    own.Trace = config.Trace;
    return own;
}

Result<void> Node::AddEndpoint(dm::Endpoint endpoint) {
    return tree->AddEndpoint(std::move(endpoint));
}

Result<void> Node::Serve(std::function<void(const Context&)> settle) {
    const auto callAllBack = [this, settle = std::move(settle)] {
        // The caller's own work comes first, and the subscribers are called back only when it has
        // returned.
        if (settle) settle(life);
        for (const auto& one : server->Pending()) callBack({one.FabricIndex, one.NodeID});
    };
    // Without a thread the same work is done in place, which delays the transport's start but
    // leaves nothing out.
    if (!threads.Start("matter settle", callAllBack)) callAllBack();
    // Groups are also joined on an interface that appears later or comes back.
    const auto watch = net::InterfaceWatch::Start(life, [this] {
        refreshGroups();
        const MutexLock lock(calling);
        // Counted under the lock, so that a thread which compares the count while holding
        // `calling` can't miss a change.
        networkChanges++;
        networkChanged.NotifyAll();
    });
    // Not fatal: the groups are still refreshed when the device's state changes.
    if (!watch) config.Logf("node: {}", watch.error());
    auto ended = transport->Serve();
    Close();  // again: a request or this start may have been under way during the first time
    return ended;
}

// May run several times: from outside, at the end of Serve and in the destructor. Join comes last,
// because the threads may be waiting for something that only the steps before it end.
void Node::Close() {
    life.Cancel();
    if (server) server->Close();
    if (transport) transport->Close();
    threads.Join();
}

// The window may have closed, or the fabric may have gone, while the session was being opened.
void Node::admit(const std::shared_ptr<transport::Session>& session) {
    const bool welcome = session->CASE ? !isOfFormerFabric(*session) : device->AdmitCommissioner();
    if (!welcome) session->Close();
}

// Rights depend on the fabric's index, which another fabric may have by now.
bool Node::isOfFormerFabric(const transport::Session& session) const {
    // A session opened with the passcode belongs to no fabric yet.
    if (!session.CASE) return false;
    return std::ranges::none_of(*device->Fabrics()->Get(), [&](const auto& fabric) {
        // The index alone proves nothing, and neither does the fabric ID: two homes may both use
        // 0xFAB and get the same index one after the other. The root's public key tells them
        // apart.
        return fabric->Index == session.FabricIndex() &&
               fabric->Root.PublicKey == session.Fabric->Root.PublicKey &&
               fabric->FabricID == session.Fabric->FabricID;
    });
}

// Removes everything that belonged to a fabric, so that the next one with its index doesn't get it.
void Node::forget(uint8_t fabric) {
    config.Logf("node: fabric {} removed", fabric);
    // Sessions go first, so that none of them can still ask for the events dropped next.
    closeSessions(
        [&](const transport::Session& session) { return session.FabricIndex() == fabric; });
    tree->DropEvents(fabric);
    refreshGroups();
}

void Node::closeSessions(const std::function<bool(const transport::Session&)>& which) {
    for (const auto& session : transport->Sessions()) {
        if (which(*session)) session->Close();
    }
}

// Hands out an event number that lies ahead of those in use, so that a restart from it doesn't
// repeat any. With EventsAhead at 1000 and a first number of 5000, event 5499 makes `next` 5500
// and hands out 6500. The next call comes at 6000, while 500 numbers are still in hand.
// EventsAhead must be at least 2, since half of it is the divisor.
void Node::stayAheadOfEvents() {
    const uint64_t first = tree->Events(0).Next;
    tree->Watch([this, first, watching = self.Get()](const dm::Change& change) {
        // The tree is shared and may outlast this node, so the watch does nothing once `self` is
        // gone.
        const auto here = watching.lock();
        if (!here || change.Event == nullptr) return;
        const uint64_t next = change.Event->Number + 1;
        if ((next - first) % (config.EventsAhead / 2) != 0) return;
        // The event's thread may be the clock's, which must not wait.
        threads.Start("matter events",
                      [this, next] { config.OnNextEvent(next + config.EventsAhead); });
    });
}

void Node::advertise() {
    if (!config.Advertise) return;
    // Held until the list has been handed over. Otherwise a slower call could publish an older
    // list after a newer one.
    const MutexLock lock(advertising);
    const auto& self = config.Advertised;
    std::vector<mdns::Service> services;
    // Each call passes the complete list, so a closed window disappears by being left out.
    if (const auto window = device->Window()) {
        services.push_back(self.Service(advertise::Commissioning{
            .Mode = window->ByAdministrator ? 2 : 1, .Discriminator = window->Discriminator}));
    }
    const auto fabrics = device->Fabrics()->Get();
    for (const auto& fabric : *fabrics) {
        services.push_back(
            self.Service(advertise::Operational{fabric->CompressedID, fabric->NodeID}));
    }
    // A failure is only logged: the node still works for those who know its address.
    if (const auto told = config.Advertise(std::move(services)); !told) {
        config.Logf("node: advertise: {}", told.error());
    }
}

// Gives the transport the groups' keys, and joins their addresses.
void Node::refreshGroups() {
    // Callbacks and the interface watch may both come here, and `joined` has to match what the
    // socket has really joined.
    const MutexLock lock(grouping);
    std::vector<transport::GroupKey> keys;
    std::set<membership> wanted;
    for (const auto& heard : device->GroupReceptions()) {
        // Each key carries all groups of its entry, while memberships are counted per group and
        // interface: 2 keys, 3 groups and 2 interfaces give 2 keys and 6 memberships.
        for (const auto& key : heard.Keys) keys.push_back({heard.FabricIndex, key, heard.Groups});
        for (const uint16_t group : heard.Groups) {
            const auto address = transport::GroupMulticastAddr(heard.FabricID, group);
            for (const auto& name : config.GroupInterfaces) {
                // A name without an index is an interface that isn't there now. It is skipped, and
                // the watch in Serve leads back here when it appears.
                if (const auto index = net::InterfaceIndex(name)) {
                    wanted.insert({address, index, name});
                }
            }
        }
    }
    transport->SetGroupKeys(keys);

    // The system limits the number of joined groups, so leave old ones first.
    std::erase_if(joined, [&](const membership& old) {
        if (wanted.contains(old)) return false;
        // The entry is forgotten even if leaving fails, as it may when the interface itself has
        // gone. If it were kept, the group wouldn't be joined again once it is wanted.
        if (const auto left = conn.Leave(old.group, old.interface); !left) {
            config.Logf("node: leave {}: {}", old.group.Text(), left.error());
        }
        return true;
    });
    for (const membership& next : wanted) {
        if (joined.contains(next)) continue;
        const auto where = Format("{} on {}", next.group.Text(), next.name);
        if (const auto done = conn.Join(next.group, next.interface); !done) {
            config.Logf("node: join {}: {}", where, done.error());
            // A failed join isn't recorded in `joined`, so the next refresh tries it again, and
            // the other groups are still joined now.
            continue;
        }
        joined.insert(next);
        config.Logf("node: joined " + where);
    }
}

}  // namespace tarnwel::node
