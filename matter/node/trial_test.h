/*
 * Runs a complete node inside a test, on a real UDP socket and a thread of its own. Trial fills
 * the node's configuration from a Disk and writes changes back through hooks, so a second Trial on
 * the same Disk acts as the node after a restart. Other hooks turn announcements and log lines
 * into text in two queues, from which the test takes them in order. The Disk must outlive the
 * Trial, as the hooks keep a reference to it.
 */
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/diagnostics.h"
#include "matter/cluster/on_off.h"
#include "matter/node/node.h"
#include "tests/matter/hub.h"

// For tests: a node with one lamp, and what it keeps over a restart.
namespace tarnwel::node {

constexpr uint32_t Passcode = 20202021;
constexpr uint32_t OnOff = 6;

// The node's saved state.
struct Disk {
    device::State State;
    std::vector<server::Saved> Subscriptions;
    std::vector<sigma::Resumption> Resumptions;
};

// A socket that can be cut off from the network.
class Cable final : public net::UdpSocket {
public:
    explicit Cable(std::unique_ptr<net::UdpSocket> socket) : socket(std::move(socket)) {}

    Result<net::Datagram> Receive(const Context& context, std::span<uint8_t> into) override {
        return socket->Receive(context, into);
    }
    Result<void> Send(ByteView octets, const net::Endpoint& to, const net::Address& from) override {
        // An unplugged cable reports success, so the node sees no error, just as when a datagram
        // is lost on its way.
        return Unplugged ? Result<void>() : socket->Send(octets, to, from);
    }
    void Close() override { socket->Close(); }
    net::Endpoint Local() const override { return socket->Local(); }
    Result<void> Join(const net::Address& group, uint32_t interface) override {
        return socket->Join(group, interface);
    }
    Result<void> Leave(const net::Address& group, uint32_t interface) override {
        return socket->Leave(group, interface);
    }
    Result<void> SetMulticast(uint32_t interface, int hops) override {
        return socket->SetMulticast(interface, hops);
    }

    // Atomic because a test may change it while the node's thread is sending.
    std::atomic<bool> Unplugged = false;

private:
    const std::unique_ptr<net::UdpSocket> socket;
};

// The order of the members matters. The queues and the socket are declared before node, so they
// exist when it is built and are destroyed after it; serving comes last and is destroyed first.
class Trial {
public:
    Trial(Clock& clock, Disk& disk, const std::function<void(Config&)>& edit = {})
        : Lamp(std::make_shared<cluster::OnOff>(false, clock)) {
        // The salt and the count of 1000 are given twice below: once to make the verifier and once
        // for the node to tell the controller, which must derive its secrets from the same values.
        const Bytes salt(32, 1);
        Config config{
            .Basic =
                std::make_shared<cluster::BasicInformation>(cluster::BasicInformation::Product{}),
            .Network = std::make_shared<cluster::Ethernet>("lo"),
            .Attestation = *attest::BuiltIn(),
            .Start = {*spake2p::NewVerifier(Passcode, salt, 1000), salt, 1000, 3840},
            .State = disk.State,
            .OnState = [&disk](const auto& state) { disk.State = state; },
            .Subscriptions = disk.Subscriptions,
            .OnSubscriptions =
                [this, &disk](const auto& all) {
                    // Disk is updated before the line is offered, so a test that has read the line
                    // finds the new list there.
                    disk.Subscriptions = all;
                    log.Offer(Format("{} subscriptions kept", all.size()));
                },
            .Resumptions = disk.Resumptions,
            .OnResumptions = [&disk](const auto& all) { disk.Resumptions = all; },
            .Advertise = [this](const auto& services) -> Result<void> {
                // Sums up all services in one line: "closed, 1 fabrics" if there is just one
                // operational service. Any other service replaces "closed" with two of its TXT
                // entries, so it needs at least three of them.
                std::string window = "closed";
                int fabrics = 0;
                for (const auto& service : services) {
                    if (service.Type.Equal(advertise::OperationalType)) {
                        fabrics++;
                    } else {
                        window = Format("{} {}", service.TXT.at(2), service.TXT.at(0));
                    }
                }
                advertised.Offer(Format("{}, {} fabrics", window, fabrics));
                return {};
            },
            .Logf =
                [this](const std::string& line) {
                    // Lines of other parts are left out, so that tests can compare the log line by
                    // line.
                    if (line.starts_with("node: ")) log.Offer(line);
                },
        };
        // Runs after all defaults are set and before the node takes the configuration, so a test
        // can replace any field, even the hooks.
        if (edit) edit(config);
        node = *Node::New(clock, Cable, std::move(config));
        dm::Endpoint lamp;
        lamp.ID = 1;
        lamp.Clusters = {Lamp, node->Device().Groups({})};
        // The endpoint is added before the thread starts to serve, so no controller meets a node
        // without its lamp.
        if (!node->AddEndpoint(std::move(lamp))) std::abort();
        serving = Thread("node", [this] { static_cast<void>(node->Serve()); });
    }
    // Close must come before the members are destroyed, while the thread may still be in Serve.
    ~Trial() { node->Close(); }

    net::Endpoint Address() const { return {net::Address::Loopback6(), Cable.Local().Port}; }

    // Give the next announcement on the network, and the next log line.
    std::string Advertised() { return next(advertised); }
    std::string Log() { return next(log); }
    // Wait for this text and skip all others before it.
    bool Advertises(const std::string& what) { return comes(advertised, what); }
    bool Logs(const std::string& line) { return comes(log, line); }

    Node& Own() { return *node; }

    // Shared with the node's endpoint, so a test sees the same lamp that a controller switches.
    const std::shared_ptr<cluster::OnOff> Lamp;
    // Port 0 lets the system choose a free one, which Address then reads back. Several trials can
    // thus run side by side.
    node::Cable Cable{
        *net::UdpSocket::Open({.Bind = {net::Address::Any6(), 0}, .BothFamilies = true})};

private:
    // What is skipped is lost for later calls. Each line gets the full patience anew, so the whole
    // wait can be longer than that.
    static bool comes(Queue<std::string>& of, const std::string& what) {
        for (auto told = next(of); told != what; told = next(of)) {
            if (told == "nothing") return false;
        }
        return true;
    }
    // Waits in real time even if the node has a fake clock; otherwise a missing line would block
    // the test forever. After that time the result is "nothing".
    static std::string next(Queue<std::string>& of) {
        SystemClock clock;
        return of.Pop(Scope(Context::Root(clock), kit::Patience)).value_or("nothing");
    }

    Queue<std::string> advertised{100};
    Queue<std::string> log{100};
    std::unique_ptr<Node> node;
    Thread serving;
};

}  // namespace tarnwel::node
