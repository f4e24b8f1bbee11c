#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/text.h"
#include "base/thread.h"
#include "matter/cluster/on_off.h"
#include "matter/cluster/switch.h"
#include "matter/cluster/toolkit.h"
#include "matter/server/server.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"
#include "tests/matter/peer.h"

// For tests: a server with a few clusters, and controllers on sessions in memory.
namespace tarnwel::server {

using im::Opcode;
using im::Status;
using matter::Attribute;
using matter::Command;
using matter::Peer;
using namespace std::chrono_literals;

constexpr uint32_t oddID = 0xFFF1FC01;

// Unusual attributes: a list, a long text, one that needs a timed interaction, and one that nobody
// may read. It saves whatever is written.
class odd final : public dm::Cluster {
public:
    enum : uint32_t { List = 0, Text = 1, Timed = 2, Hidden = 3, Broken = 4, Own = 5 };

    const dm::Info& Info() const override {
        using dm::Privilege;
        static const dm::Info info{
            .ID = oddID,
            .Attributes = {{.ID = List, .Write = Privilege::Administer, .List = true},
                           {Text},
                           {.ID = Timed, .Write = Privilege::Operate, .Timed = true},
                           {.ID = Hidden, .Read = Privilege::None, .Write = Privilege::Operate},
                           {Broken},
                           {.ID = Own, .Write = Privilege::Operate, .FabricScoped = true}},
            .Commands = {{0}, {.ID = 1, .Timed = true}, {.ID = 2, .FabricScoped = true}},
            .Generated = {9},
            .Events = {{0}, {.ID = 1, .Read = Privilege::Administer}},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        if (onRead) onRead();
        if (attribute == Broken) return Status::Busy;
        if (attribute == Own) return {};  // writes no value, which is an error
        if (attribute != List) {
            to.String(tag, std::string(textLength, 'x'));
            return {};
        }
        to.StartArray(tag);
        for (const auto& entry : entries) to.String(tlv::Anonymous, entry);
        to.End();
        return {};
    }

    Result<void> Write(const dm::Ctx& ctx, uint32_t, const dm::WriteValue& value) override {
        ctx.AnswerWhenSaved();
        if (!value.Append) entries.clear();
        for (const tlv::Node& entry : value.Data.Kids()) entries.emplace_back(AsText(entry->Data));
        if (value.Append) entries.emplace_back(AsText(value.Data->Data));
        if (onWrite) onWrite();
        return {};
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command, const tlv::Node&) override {
        ctx.AnswerWhenSaved();
        if (deferred) ctx.Defer([work = deferred](bool) { work(); });
        if (command == 2) return dm::ClusterStatus{Status::Failure, 3};
        return dm::Response{9, cluster::Struct([](tlv::Writer& to) { to.Uint(0, 7); })};
    }

    void Bind(const dm::Notifier& bound) override { notifier = bound; }

    dm::Notifier notifier;
    std::vector<std::string> entries;
    size_t textLength = 5;
    std::function<void()> onRead;
    std::function<void()> onWrite;
    std::function<void()> deferred;
};

class rights final : public dm::AccessControl {
public:
    bool Allowed(const dm::Subject& subject, uint16_t, uint32_t,
                 dm::Privilege needed) const override {
        return (subject.NodeID == node || subject.NodeID == 88) && dm::Grants(held, needed);
    }
    std::atomic<uint64_t> node = 77;
    std::atomic<dm::Privilege> held = dm::Privilege::Administer;
};

class ServerTest : public testing::Test {
protected:
    ServerTest() {
        add(1, {light, oddCluster, button});
        start({});
    }

    void add(uint16_t id, std::vector<std::shared_ptr<dm::Cluster>> clusters) {
        dm::Endpoint endpoint;
        endpoint.ID = id;
        endpoint.Clusters = std::move(clusters);
        ASSERT_TRUE(node->AddEndpoint(std::move(endpoint)));
    }

    void start(std::vector<Saved> saved) {
        server.reset();
        Config config;
        config.Node = node;
        config.Access = access;
        config.Saved = std::move(saved);
        config.OnSaved = [this](const std::vector<Saved>& list) {
            const MutexLock lock(mutex);
            kept = list;
        };
        config.OnSilent = [this](const Saved&) { silent++; };
        config.GroupEndpoints = [](uint8_t, uint16_t group) {
            return group == 5 ? std::vector<uint16_t>{1} : std::vector<uint16_t>();
        };
        config.Flush = [this] {
            if (onFlush) onFlush();
        };
        config.Logf = log.Print();
        server = std::make_unique<Server>(std::move(config), clock);
    }

    std::unique_ptr<Peer> peer(uint64_t nodeID, bool byCASE = true, uint8_t fabric = 1) {
        transport::SessionInfo info{
            .CASE = byCASE, .FirstFabricIndex = byCASE ? fabric : uint8_t{0}, .PeerNodeID = nodeID};
        return std::make_unique<Peer>([this](const auto& message) { server->Handle(message); },
                                      info, clock);
    }

    std::vector<Saved> list() {
        const MutexLock lock(mutex);
        return kept;
    }

    // Waits until another thread has done something.
    void until(const std::function<bool()>& reached) const {
        EXPECT_TRUE(kit::Eventually(reached)) << "last logged: " << log.Last();
    }

    kit::FakeClock clock;
    const std::shared_ptr<dm::Node> node =
        std::make_shared<dm::Node>(clock, crypto::SystemRandom());
    const std::shared_ptr<rights> access = std::make_shared<rights>();
    const std::shared_ptr<cluster::OnOff> light = std::make_shared<cluster::OnOff>(false, clock);
    const std::shared_ptr<cluster::Switch> button = std::make_shared<cluster::Switch>();
    const std::shared_ptr<odd> oddCluster = std::make_shared<odd>();

    kit::Log log;
    Mutex mutex;
    std::vector<Saved> kept GUARDED_BY(mutex);
    std::atomic<int> silent = 0;  // subscribers who didn't answer
    std::function<void()> onFlush;

    std::unique_ptr<Server> server;
    const std::unique_ptr<Peer> admin = peer(77);
    const std::unique_ptr<Peer> stranger = peer(78);
    const std::unique_ptr<Peer> commissioner = peer(0, false);
};

}  // namespace tarnwel::server
