#include "matter/server/server.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "matter/cluster/on_off.h"
#include "matter/cluster/switch.h"
#include "matter/cluster/toolkit.h"
#include "matter/server/shape.h"
#include "platform/json/record.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"
#include "tests/matter/peer.h"

namespace tarnwel::server {
namespace {

using im::Opcode;
using im::Status;
using matter::Attribute;
using matter::Command;
using matter::Peer;
using namespace std::chrono_literals;

// Attributes of all kinds: a list, a long text, one that needs a timed interaction, one nobody may
// read.
class odd final : public dm::Cluster {
public:
    enum : uint32_t { List = 0, Text = 1, Timed = 2, Hidden = 3, Broken = 4 };

    const dm::Info& Info() const override {
        using dm::Privilege;
        static const dm::Info info{
            .ID = 0xFFF1FC01,
            .Attributes = {{.ID = List, .Write = Privilege::Administer, .List = true},
                           {Text},
                           {.ID = Timed, .Write = Privilege::Operate, .Timed = true},
                           {.ID = Hidden, .Read = Privilege::None, .Write = Privilege::Operate},
                           {Broken}},
            .Commands = {{0}, {.ID = 1, .Timed = true}, {.ID = 2, .FabricScoped = true}},
            .Generated = {9},
        };
        return info;
    }

    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        if (attribute == Broken) return Status::Busy;
        if (attribute != List) {
            to.String(tag, std::string(textLength, 'x'));
            return {};
        }
        to.StartArray(tag);
        for (const auto& entry : entries) to.String(tlv::Anonymous, entry);
        to.End();
        return {};
    }

    Result<void> Write(const dm::Ctx&, uint32_t, const dm::WriteValue& value) override {
        if (!value.Append) entries.clear();
        for (const tlv::Node& entry : value.Data.Kids()) entries.emplace_back(AsText(entry->Data));
        if (value.Append) entries.emplace_back(AsText(value.Data->Data));
        if (onWrite) onWrite();
        return {};
    }

    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command, const tlv::Node&) override {
        ctx.Defer([this] { deferred++; });
        if (command == 2) return dm::ClusterStatus{Status::Failure, 3};
        return dm::Response{9, cluster::Struct([](tlv::Writer& to) { to.Uint(0, 7); })};
    }

    std::vector<std::string> entries;
    size_t textLength = 5;
    std::function<void()> onWrite;
    std::atomic<int> deferred = 0;
};

class rights final : public dm::AccessControl {
public:
    bool Allowed(const dm::Subject& subject, uint16_t, uint32_t,
                 dm::Privilege needed) const override {
        return subject.NodeID == node && dm::Grants(held, needed);
    }
    uint64_t node = 77;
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
            saves++;
        };
        config.GroupEndpoints = [](uint8_t, uint16_t group) {
            return group == 5 ? std::vector<uint16_t>{1} : std::vector<uint16_t>();
        };
        config.Logf = [this](const std::string& line) {
            const MutexLock lock(mutex);
            log = line;
        };
        server = std::make_unique<Server>(std::move(config), clock);
    }

    std::unique_ptr<Peer> peer(uint64_t nodeID, bool byCASE = true, uint8_t fabric = 1) {
        transport::SessionInfo info{
            .CASE = byCASE, .FirstFabricIndex = byCASE ? fabric : uint8_t{0}, .PeerNodeID = nodeID};
        return std::make_unique<Peer>([this](const auto& message) { server->Handle(message); },
                                      info, clock);
    }

    std::string lastLog() {
        const MutexLock lock(mutex);
        return log;
    }

    std::vector<Saved> list() {
        const MutexLock lock(mutex);
        return kept;
    }

    // Waits for what another thread is about to do.
    template <class Condition>
    void until(Condition reached) {
        for (int i = 0; i < 10000 && !reached(); i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_TRUE(reached());
    }

    kit::FakeClock clock;
    const std::shared_ptr<dm::Node> node =
        std::make_shared<dm::Node>(clock, crypto::SystemRandom());
    const std::shared_ptr<rights> access = std::make_shared<rights>();
    const std::shared_ptr<cluster::OnOff> light = std::make_shared<cluster::OnOff>(false, clock);
    const std::shared_ptr<cluster::Switch> button = std::make_shared<cluster::Switch>();
    const std::shared_ptr<odd> oddCluster = std::make_shared<odd>();

    Mutex mutex;
    std::string log GUARDED_BY(mutex);
    std::vector<Saved> kept GUARDED_BY(mutex);
    int saves GUARDED_BY(mutex) = 0;

    std::unique_ptr<Server> server;
    const std::unique_ptr<Peer> admin = peer(77);
    const std::unique_ptr<Peer> stranger = peer(78);
    const std::unique_ptr<Peer> commissioner = peer(0, false);
};

constexpr uint32_t oddID = 0xFFF1FC01;

std::string statuses(const std::string& report) {
    std::string all;
    for (size_t at = 0; (at = report.find("], 1: {0: ", at)) != std::string::npos; at++) {
        all += report.substr(at + 10, report.find_first_of(",}", at + 10) - at - 10) + " ";
    }
    return all;
}

TEST_F(ServerTest, KnownOctets) {
    // As controllers really send them: the node's maker, and On.
    auto on = commissioner->Say(
        Opcode::InvokeRequest,
        kit::FromHex("15 28 00 28 01 36 02 15 37 00 24 00 01 24 01 06 24 02 01 18 35 01 18 18 18 "
                     "24 ff 0c 18"));
    EXPECT_EQ(commissioner->Hear(on), "9 {0: false, 1: [{1: {0: [1, 6, 1], 1: {0: 0}}}], 255: 12}");
    EXPECT_TRUE(light->On());
}

TEST_F(ServerTest, StatusesOfConcretePaths) {
    const struct {
        const Peer& by;
        im::AttributePath path;
        const char* status;  // decimal, as it stands in the report
    } cases[] = {
        {*admin, Attribute(9, 6, 0), "127 "},
        {*admin, Attribute(1, 7, 0), "195 "},
        {*admin, Attribute(1, 6, 99), "134 "},
        {*admin, Attribute(1, oddID, odd::Hidden), "143 "},
        {*admin, Attribute(1, oddID, odd::Broken), "156 "},
        {*stranger, Attribute(1, 6, 0), "126 "},
        {*stranger, Attribute(1, 6, 99), "126 "},
        {*commissioner, Attribute(1, 6, 99), "134 "},
        {*admin, Attribute(9), ""},
        {*stranger, Attribute({}), ""},
    };
    for (const auto& c : cases) {
        const auto report = const_cast<Peer&>(c.by).Ask(
            Opcode::ReadRequest, matter::ReadRequest({.Attributes = {c.path}}));
        EXPECT_EQ(statuses(report), c.status) << c.path.String() << report;
    }
    EXPECT_EQ(admin->Ask(Opcode::ReadRequest, matter::ReadRequest({})), "1 {0: 128, 255: 12}");
    EXPECT_EQ(admin->Ask(Opcode::ReportData, {}), "1 {0: 128, 255: 12}");
    EXPECT_NE(lastLog().find("unexpected IM opcode 0x5"), std::string::npos);
}

TEST_F(ServerTest, ReadsEachAttributeOnceAndOnlyWhatIsNew) {
    const uint32_t version = node->Version(1, 6);
    const auto read = [&](const matter::Asked& what) {
        return admin->Ask(Opcode::ReadRequest, matter::ReadRequest(what));
    };
    EXPECT_EQ(
        read({.Attributes = {Attribute(1, 6, 0), Attribute(1, 6, 0)}}),
        Format("5 {{1: [{{1: {{0: {}, 1: [1, 6, 0], 2: false}}}}], 4: true, 255: 12}}", version));
    const matter::Asked known{.Attributes = {Attribute(1, 6)}, .Versions = {{{1, 6, 0}, version}}};
    EXPECT_EQ(read(known), "5 {4: true, 255: 12}");
    light->Set(true);
    EXPECT_NE(read(known).find("2: true"), std::string::npos);
}

TEST_F(ServerTest, LongListsTravelInPieces) {
    for (int i = 0; i < 40; i++) oddCluster->entries.push_back(std::string(50, 'a'));
    oddCluster->entries.push_back(std::string(1100, 'b'));
    oddCluster->textLength = 1200;
    const auto on = admin->Say(
        Opcode::ReadRequest, matter::ReadRequest({.Attributes = {Attribute(1, oddID, odd::List),
                                                                 Attribute(1, oddID, odd::Text)}}));
    std::string all;
    int messages = 0;
    for (;;) {
        const auto chunk = admin->Hear(on);
        ASSERT_NE(chunk, "nothing");
        all += chunk;
        messages++;
        if (chunk.find("3: true") == std::string::npos) break;
        Peer::Confirm(on);
    }
    EXPECT_GT(messages, 2);
    EXPECT_EQ(statuses(all), "137 137 ") << "the long entry and the long text";
    size_t entries = 0;
    for (size_t at = 0; (at = all.find("\"aaaa", at)) != std::string::npos; at++) entries++;
    EXPECT_EQ(entries, 40U);

    const auto broken = admin->Say(
        Opcode::ReadRequest, matter::ReadRequest({.Attributes = {Attribute(1, oddID, odd::List)}}));
    admin->Hear(broken);
    Peer::Confirm(broken, Status::Failure);
    EXPECT_EQ(admin->Hear(broken), "nothing");
}

im::AttributeData value(const im::AttributePath& path, const tlv::Node& node,
                        std::optional<uint32_t> version = {}) {
    return {version, path, Copy(node.Raw())};
}

TEST_F(ServerTest, Writes) {
    auto append = Attribute(1, 6, 0x4001);
    append.ListAppend = true;
    const auto time = Attribute(1, 6, 0x4001);
    const struct {
        Peer& by;
        im::AttributeData write;
        const char* status;
    } cases[] = {
        {*admin, value(time, matter::Uint(1)), "0 "},
        {*admin, value(Attribute(1, 6), matter::Uint(1)), "128 "},
        {*admin, value(Attribute(1, 6, 0), matter::Uint(1)), "136 "},
        {*admin, value(Attribute(1, 6, 0xFFFD), matter::Uint(1)), "136 "},
        {*stranger, value(Attribute(1, 6, 0), matter::Uint(1)), "126 "},
        {*admin, value(append, matter::Uint(1)), "128 "},
        {*admin, value(time, matter::Uint(1), node->Version(1, 6) + 9), "146 "},
        {*admin, value(time, matter::Truth(true)), "141 "},
        {*admin, value(Attribute(1, oddID, odd::Timed), matter::Uint(1)), "198 "},
    };
    for (const auto& c : cases) {
        const auto answer = c.by.Ask(Opcode::WriteRequest, matter::WriteRequest({c.write}));
        EXPECT_EQ(statuses(answer), c.status) << answer;
    }
    EXPECT_EQ(admin->Ask(Opcode::WriteRequest,
                         matter::WriteRequest({value(time, matter::Uint(1))}, true)),
              "1 {0: 201, 255: 12}");
}

// "Empty, then append", as controllers rewrite the access list.
TEST_F(ServerTest, WhoRewritesAListKeepsHisRightsToTheEnd) {
    oddCluster->onWrite = [&] {
        access->held = dm::Privilege::View;  // for all but who is writing
    };
    const auto path = Attribute(1, oddID, odd::List);
    auto append = path;
    append.ListAppend = true;
    const uint32_t version = node->Version(1, oddID);
    const auto on = admin->Say(Opcode::WriteRequest,
                               matter::WriteRequest({value(path, matter::Value([](tlv::Writer& to) {
                                                               to.StartArray();
                                                               to.End();
                                                           }),
                                                           version),
                                                     value(append, matter::Text("a"), version)},
                                                    false, true));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 0 ");
    on->Send(static_cast<uint8_t>(Opcode::WriteRequest),
             matter::WriteRequest({value(append, matter::Text("b"), version)}));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 ");
    EXPECT_EQ(ListText(oddCluster->entries), "[a b]");
    EXPECT_EQ(statuses(admin->Ask(Opcode::WriteRequest,
                                  matter::WriteRequest({value(append, matter::Text("c"))}))),
              "126 ");
}

TEST_F(ServerTest, Commands) {
    const struct {
        const char* name;
        Peer& by;
        std::vector<im::CommandData> commands;
        const char* want;
    } cases[] = {
        {"data",
         *admin,
         {Command(1, oddID, 0, 4)},
         "9 {0: false, 1: [{0: {0: [1, 4294048769, 9], 1: {0: 7}, 2: 4}}], 255: 12}"},
        {"a cluster's own status",
         *admin,
         {Command(1, oddID, 2)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 2], 1: {0: 1, 1: 3}}}], 255: 12}"},
        {"everywhere",
         *admin,
         {Command({}, 6, 1)},
         "9 {0: false, 1: [{1: {0: [6, 1], 1: {0: 128}}}], 255: 12}"},
        {"no rights",
         *stranger,
         {Command(1, 6, 77)},
         "9 {0: false, 1: [{1: {0: [1, 6, 77], 1: {0: 126}}}], 255: 12}"},
        {"not timed",
         *admin,
         {Command(1, oddID, 1)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 1], 1: {0: 198}}}], 255: 12}"},
        {"no fabric yet",
         *commissioner,
         {Command(1, oddID, 2)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 2], 1: {0: 126}}}], 255: 12}"},
        {"none", *admin, {}, "1 {0: 128, 255: 12}"},
        {"two without references",
         *admin,
         {Command(1, 6, 1), Command(1, 6, 0)},
         "1 {0: 128, 255: 12}"},
        {"the same twice",
         *admin,
         {Command(1, 6, 1, 1), Command(1, 6, 1, 2)},
         "1 {0: 128, 255: 12}"},
        {"two",
         *admin,
         {Command(1, 6, 1, 1), Command(1, 6, 0, 2)},
         "9 {0: false, 1: [{1: {0: [1, 6, 1], 1: {0: 0}, 2: 1}}, {1: {0: [1, 6, 0], 1: {0: 0}, 2: "
         "2}}], 255: 12}"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.by.Ask(Opcode::InvokeRequest, matter::InvokeRequest(c.commands)), c.want)
            << c.name;
    }
    EXPECT_EQ(oddCluster->deferred, 2) << "after their answers";
    admin->Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(1, oddID, 0)}, false, true));
    EXPECT_EQ(oddCluster->deferred, 3) << "also without one";
}

TEST_F(ServerTest, TimedInteractions) {
    const auto begin = [&](uint16_t milliseconds) {
        const auto on = admin->Say(Opcode::TimedRequest, [&] {
            tlv::Writer to;
            to.StartStruct();
            to.Uint(0, milliseconds);
            to.End();
            return *to.Finish();
        }());
        EXPECT_EQ(admin->Hear(on), "1 {0: 0, 255: 12}");
        return on;
    };
    const auto send = [](const Peer::Exchange& on, Opcode opcode, const Bytes& payload) {
        on->Send(static_cast<uint8_t>(opcode), payload);
    };
    const Bytes command = matter::InvokeRequest({Command(1, oddID, 1)}, true);
    auto on = begin(5000);
    send(on, Opcode::InvokeRequest, command);
    EXPECT_NE(admin->Hear(on).find("1: {0: 7}"), std::string::npos);

    on = begin(5000);
    send(on, Opcode::WriteRequest,
         matter::WriteRequest({value(Attribute(1, oddID, odd::Timed), matter::Uint(1))}, true));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 ");

    on = begin(5000);
    send(on, Opcode::InvokeRequest, matter::InvokeRequest({Command(1, oddID, 1)}));
    EXPECT_EQ(admin->Hear(on), "1 {0: 201, 255: 12}") << "must say that it is timed";

    on = begin(5000);
    clock.Advance(5001ms);
    send(on, Opcode::InvokeRequest, command);
    EXPECT_EQ(admin->Hear(on), "1 {0: 148, 255: 12}");

    on = begin(5000);
    send(on, Opcode::ReadRequest, {});
    EXPECT_EQ(admin->Hear(on), "1 {0: 128, 255: 12}");
}

TEST_F(ServerTest, Groups) {
    transport::SessionInfo info{.Group = true, .FirstFabricIndex = 1, .GroupID = 5};
    Peer group([this](const auto& message) { server->Handle(message); }, info, clock);
    access->node = 5;
    group.Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(99, 6, 1)}));
    EXPECT_TRUE(light->On()) << "the endpoint of the sender is not used";
    group.Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(1, 6, 0)}, true));
    EXPECT_TRUE(light->On());
    group.Say(Opcode::ReadRequest, {});
    EXPECT_NE(lastLog().find("IM opcode 0x2 can't be sent to a group"), std::string::npos);
}

class SubscriptionTest : public ServerTest {
protected:
    // The priming report and its answers, up to "established".
    void establish(Peer& by, const matter::Asked& what, uint16_t min, uint16_t max,
                   bool keep = false) {
        const auto on =
            by.Say(Opcode::SubscribeRequest, matter::SubscribeRequest(what, min, max, keep));
        std::string heard = by.Hear(on);
        while (heard.starts_with("5 ")) {
            Peer::Confirm(on);
            heard = by.Hear(on);
        }
        ASSERT_TRUE(heard.starts_with("4 ")) << heard;
        until([&] { return lastLog().find("established") != std::string::npos; });
        const MutexLock lock(mutex);
        log.clear();
    }

    // Moves the clock until the device calls, which must not be before so many seconds.
    Peer::Exchange after(Peer& by, int seconds) {
        for (int gone = 0; gone < 10000; gone++) {
            if (auto on = by.Called(1ms)) {
                EXPECT_GE(gone, seconds);
                return on;
            }
            clock.Advance(1s);
        }
        return nullptr;
    }

    const matter::Asked light1{.Attributes = {Attribute(1, 6, 0)}};
};

TEST_F(SubscriptionTest, ChangesJoinAReportAndSilenceIsBroken) {
    establish(*admin, light1, 2, 60);
    light->Set(true);
    light->Set(false);
    light->Set(true);
    auto on = after(*admin, 2);
    ASSERT_TRUE(on);
    EXPECT_NE(admin->Hear(on).find("2: true"), std::string::npos);
    Peer::Confirm(on);
    on = after(*admin, 60);
    ASSERT_TRUE(on);
    const auto idle = admin->Hear(on);
    EXPECT_EQ(idle.find("1: ["), std::string::npos) << idle;
    Peer::Confirm(on, Status::Failure);
    until([&] { return server->Subscriptions() == 0; });
    EXPECT_TRUE(list().empty());
}

TEST_F(SubscriptionTest, OnlyUrgentEventsHurry) {
    establish(*admin, {.Events = {matter::Event(1, 0x3B, 1, true), matter::Event(1)}}, 0, 600);
    button->Press();
    const auto on = admin->Called();
    ASSERT_TRUE(on);
    const auto report = admin->Hear(on);
    EXPECT_NE(report.find("[1, 59, 1]"), std::string::npos) << report;
    Peer::Confirm(on);
}

TEST_F(SubscriptionTest, ItEndsWithItsSession) {
    establish(*admin, light1, 0, 600);
    EXPECT_TRUE(admin->Session->Held());
    admin->Session->Close();
    until([&] { return server->Subscriptions() == 0; });
    until([&] { return !admin->Session->Held(); });
}

TEST_F(SubscriptionTest, PlacesAndReplacement) {
    for (int i = 0; i < 16; i++) establish(*admin, light1, 0, 600, true);
    const Bytes more = matter::SubscribeRequest(light1, 0, 600, true);
    EXPECT_EQ(admin->Ask(Opcode::SubscribeRequest, more), "1 {0: 137, 255: 12}");
    const auto other = peer(77, true, 2);
    for (int i = 0; i < 3; i++) establish(*other, light1, 0, 600, true);
    EXPECT_EQ(other->Ask(Opcode::SubscribeRequest, more), "1 {0: 137, 255: 12}");
    const auto again = peer(77);  // the same controller on a new session
    establish(*again, light1, 0, 600);
    until([&] { return server->Subscriptions() == 4; });
    EXPECT_EQ(again->Ask(Opcode::SubscribeRequest, matter::SubscribeRequest({}, 0, 1)),
              "1 {0: 128, 255: 12}");
    EXPECT_EQ(again->Ask(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 2, 1)),
              "1 {0: 128, 255: 12}");
}

TEST_F(SubscriptionTest, WithoutAThreadItLeavesItsPlace) {
    SetThreadStacks(size_t{1} << 46);  // more than there is
    const auto on = admin->Say(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 0, 600));
    SetThreadStacks(size_t{8} << 20);
    EXPECT_EQ(admin->Hear(on), "nothing");
    EXPECT_EQ(server->Subscriptions(), 0U);
    establish(*admin, light1, 0, 600);
}

TEST_F(SubscriptionTest, ItOutlivesARestart) {
    establish(*commissioner, light1, 0, 600);
    EXPECT_TRUE(list().empty()) << "not over PASE";
    establish(*admin, light1, 1, 600);
    until([&] { return list().size() == 1; });
    const auto text = json::Encode(list());
    start(*json::Decode<std::vector<Saved>>(text));
    EXPECT_EQ(json::Encode(list()), text) << "closing changed nothing";

    const auto saved = server->Pending().at(0);
    EXPECT_NE(kit::Show(server->Resume(stranger->Session, saved)).find("isn't to subscriber 0x4d"),
              std::string::npos);
    const auto back = peer(77);
    Thread resume("resume",
                  [&] { EXPECT_EQ(kit::Show(server->Resume(back->Session, saved)), "ok"); });
    auto on = back->Called();
    ASSERT_TRUE(on);
    EXPECT_NE(back->Hear(on).find(Format("0: {}", saved.ID)), std::string::npos);
    Peer::Confirm(on);
    resume.Join();
    EXPECT_EQ(kit::Show(server->Resume(back->Session, saved)),
              "server: subscription not waiting to be resumed");
    light->Set(true);
    on = after(*back, 1);
    ASSERT_TRUE(on);
    EXPECT_NE(back->Hear(on).find("2: true"), std::string::npos);
}

// The clusters live on, and one of them may be on its way to the server when that goes.
TEST_F(ServerTest, GoesWhileAClusterChanges) {
    server.reset();
    Signal arrived;
    Scope held(Context::Root(clock));
    const auto stop = node->Watch([&](const dm::Change&) {
        arrived.Set();
        EXPECT_FALSE(Sleep(held, 1h));
    });
    start({});  // hears of changes after the one above
    const Thread driver("driver", [&] { light->Set(true); });
    ASSERT_TRUE(arrived.Wait(held));
    server.reset();
    held.Cancel();
}

TEST(Shape, TellsNoContents) {
    const auto node = matter::Value([](tlv::Writer& to) {
        to.StartStruct();
        to.Uint(0, 1);
        to.String(1, "abc");
        to.StartArray(2);
        to.Null(tlv::Anonymous);
        to.Bool(tlv::Anonymous, true);
        to.End();
        to.End();
    });
    EXPECT_EQ(Shape(node), "{0:uint(0x1) 1:string[3] 2:[null bool(true)]}");
}

}  // namespace
}  // namespace tarnwel::server
