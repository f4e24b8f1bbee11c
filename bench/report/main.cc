#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "base/text.h"
#include "base/threads.h"
#include "bench/measure.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/color_control.h"
#include "matter/cluster/identify.h"
#include "matter/cluster/level_control.h"
#include "matter/server/server.h"
#include "matter/transport/node.h"
#include "tests/kit/fabric/administrator.h"
#include "tests/matter/peer.h"

// What it takes to tell controllers everything at the start of a subscription, with as many
// accessories as the program offers at the most.
namespace tarnwel {
namespace {

constexpr uint16_t lights = 450;
constexpr uint64_t deviceNode = 100;

class everybody final : public dm::AccessControl {
public:
    bool Allowed(const dm::Subject&, uint16_t, uint32_t, dm::Privilege) const override {
        return true;
    }
};

std::shared_ptr<const sigma::Fabric> join(const kit::Administrator& administrator, uint64_t node) {
    const auto key = crypto::P256Key::Generate();
    auto fabric = *sigma::NewFabric(administrator.Root(), {},
                                    administrator.Admit(node, key.Public()), key, Bytes(16, 1));
    fabric.Index = 1;
    return std::make_shared<const sigma::Fabric>(std::move(fabric));
}

// A node of the transport on a loopback port of its own.
class Served {
public:
    Served(Clock& clock, transport::Config config) : Node(clock, *socket, std::move(config)) {}
    ~Served() { Node.Close(); }

private:
    const std::unique_ptr<net::UdpSocket> socket =
        *net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 0}});

public:
    transport::Node Node;

private:
    Thread thread{"serve", [this] { static_cast<void>(Node.Serve()); }};
};

// A home full of colour lights.
std::shared_ptr<dm::Node> home(Clock& clock) {
    const auto node = std::make_shared<dm::Node>(clock, crypto::SystemRandom());
    for (uint16_t id = 0; id <= lights; id++) {
        const auto name = Format("Light {}", id);
        const auto onOff = std::make_shared<cluster::OnOff>(false, clock);
        dm::Endpoint endpoint{.ID = id};
        endpoint.Clusters = {
            onOff, cluster::LevelControl::New(onOff, 100, clock),
            std::make_shared<cluster::ColorControl>(onOff, true, 153, 500, cluster::Color(), clock),
            std::make_shared<cluster::Identify>(clock),
            std::make_shared<cluster::BridgedDeviceBasicInformation>("Maker", "Lamp", name, name)};
        if (!node->AddEndpoint(std::move(endpoint))) std::abort();
    }
    return node;
}

struct Told {
    std::atomic<size_t> Messages = 0;
    std::atomic<size_t> Octets = 0;
    std::atomic<size_t> Memory = 0;  // at the most
};

// Subscribes to everything and takes the first report.
void subscribe(const Context& context, transport::Session& session, Told& told) {
    const auto on = *session.NewExchange();
    const auto send = [&](im::Opcode opcode, const Bytes& payload) {
        if (!on->Send(1, static_cast<uint8_t>(opcode), payload)) std::abort();
    };
    matter::Asked everything;
    everything.Attributes = {matter::Attribute({})};
    send(im::Opcode::SubscribeRequest, matter::SubscribeRequest(everything, 0, 3600));
    for (;;) {
        const auto message = on->Receive(context);
        if (!message) std::abort();
        if (message->Opcode != static_cast<uint8_t>(im::Opcode::ReportData)) break;
        if (told.Messages++ % 100 == 0) {
            told.Memory = std::max<size_t>(told.Memory, bench::OwnMemory());
        }
        told.Octets += message->Payload.size();
        send(im::Opcode::StatusResponse, *im::StatusResponse{}.Marshal());
    }
    on->Close();
}

void firstReports(size_t controllers) {
    SystemClock clock;
    const Context life = Context::Root(clock);
    const auto node = home(clock);
    size_t attributes = 0;
    for (const auto& endpoint : node->Endpoints()) {
        for (const auto& one : endpoint->Clusters) attributes += one->Info().AttrIDs().size();
    }

    const kit::Administrator administrator(0xFAB);
    server::Server server({.Node = node, .Access = std::make_shared<everybody>()}, clock);
    Served device(clock, {.Fabrics = std::make_shared<Current<sigma::FabricList>>(
                              sigma::FabricList{join(administrator, deviceNode)}),
                          .Handler = [&](const auto& message) { server.Handle(message); }});
    std::vector<std::unique_ptr<Served>> phones;
    std::vector<std::shared_ptr<transport::Session>> sessions;
    for (size_t i = 1; i <= controllers; i++) {
        phones.push_back(std::make_unique<Served>(clock, transport::Config()));
        sessions.push_back(*phones.back()->Node.CASE(life, device.Node.LocalAddr(),
                                                     join(administrator, i), deviceNode));
    }

    Told told;
    const size_t before = bench::OwnMemory();
    const auto start = clock.Now().Mono;
    const std::clock_t work = std::clock();
    {
        Threads all;
        for (const auto& session : sessions) {
            all.Start("phone", [&] { subscribe(life, *session, told); });
        }
    }
    const auto took = std::chrono::duration<double, std::milli>(clock.Now().Mono - start).count();
    std::printf(
        "%zu attributes for %zu at once: %.0f ms (%.0f ms of processor time), %zu messages and "
        "%zu KB each, %.1f MB of memory\n",
        attributes, controllers, took,
        static_cast<double>(std::clock() - work) * 1e3 / CLOCKS_PER_SEC,
        told.Messages / controllers, told.Octets / controllers / 1024,
        static_cast<double>(told.Memory - before) / 1e6);
}

}  // namespace
}  // namespace tarnwel

int main() {
    for (const size_t controllers : {1, 3}) tarnwel::firstReports(controllers);
}
