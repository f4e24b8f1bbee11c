/*
 * Exercises a node through its public calls: joining and leaving, the Descriptor's lists, data
 * versions, watchers, the event queue and concurrent use. A stub cluster keeps the notifier that
 * it gets at binding, so a test can report changes and events as a real cluster would. Attribute
 * values are compared in their encoded form and errors by their text. The tests without the
 * fixture cover event numbering, a notifier whose node is gone, global attributes and privileges.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "matter/dm/node.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::dm {
namespace {

using kit::Show;

// A cluster with one attribute, 5, whose value is its own number.
class plain : public Cluster {
public:
    explicit plain(uint32_t id, std::vector<dm::Attr> attributes = {{.ID = 5}})
        : info{.ID = id, .Revision = 1, .Attributes = std::move(attributes)} {}

    const dm::Info& Info() const override { return info; }
    Result<void> Read(const Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        // Echoing the number shows which answers come from here: 0xFFFC, expected to read as 0,
        // can't be one of them.
        to.Uint(tag, attribute);
        return {};
    }
    void Bind(const Notifier& notifier) override { Told = notifier; }

    Notifier Told;

private:
    const dm::Info info;
};

// Goes through ReadAttribute() rather than Cluster::Read(), so it also reaches the global
// attributes, which a cluster doesn't list. A failure comes back as its text, so one EXPECT_EQ
// serves both outcomes.
std::string read(Cluster& cluster, uint32_t attribute) {
    tlv::Writer to;
    const auto result = ReadAttribute(cluster, {}, attribute, to, tlv::Anonymous);
    return result ? Show(to.Finish()) : result.error().Text();
}

class NodeTest : public testing::Test {
protected:
    std::string add(uint16_t id, uint16_t parent = 0,
                    std::vector<std::shared_ptr<Cluster>> clusters = {}) {
        return Show(node.AddEndpoint({.ID = id,
                                      .DeviceTypes = {{0x0100, 3}},
                                      .Parent = parent,
                                      .Clusters = std::move(clusters)}));
    }
    // The endpoint must exist. The temporary reference from Endpoint() lasts until the whole
    // expression ends, so the cluster stays alive during the read.
    std::string parts(uint16_t id) { return read(*node.Endpoint(id)->Cluster(0x1D), 3); }

    // Declared before the node, which refers to it, so it is destroyed after the node.
    kit::FakeClock clock;
    Node node{clock, crypto::SystemRandom()};
};

TEST_F(NodeTest, RefusesInconsistentEndpoints) {
    const auto cluster = [](uint32_t id) { return std::make_shared<plain>(id); };
    const auto global = std::make_shared<plain>(6, std::vector<Attr>{{.ID = 0xFFFD}});
    EXPECT_EQ(add(0, 7), "ok");  // the root is part of nothing
    EXPECT_EQ(node.Endpoint(0)->Parent, 0);
    EXPECT_EQ(add(0xFFFF), "dm: endpoint 0xFFFF is reserved");
    EXPECT_EQ(add(2, 1), "dm: endpoint 2: no parent endpoint 1");
    // Refused before anything is stored, which is why endpoint 1 can still join further down.
    EXPECT_EQ(add(1, 0, {cluster(0x1D)}),
              "dm: endpoint 1: cluster 0x1d twice (the Descriptor is added for you)");
    EXPECT_EQ(add(1, 0, {global}), "dm: endpoint 1 cluster 0x6 lists global attribute 0xfffd");
    EXPECT_EQ(add(1), "ok");
    EXPECT_EQ(add(1), "dm: endpoint 1 exists");
    EXPECT_EQ(add(2, 1), "ok");
    EXPECT_EQ(Show(node.RemoveEndpoint(1)), "dm: endpoint 1 is the parent of 2");
    EXPECT_EQ(Show(node.RemoveEndpoint(2)), "ok");
    EXPECT_EQ(Show(node.RemoveEndpoint(2)), "dm: no endpoint 2");
    EXPECT_EQ(node.Endpoints().size(), 2U);
}

TEST_F(NodeTest, DescriptorShowsTheTree) {
    add(1);
    add(0);  // the root needn't be first
    add(100, 1, {std::make_shared<plain>(6), std::make_shared<plain>(3)});
    add(101, 1);

    std::string told;
    const auto cancel =
        node.Watch([&](const Change& change) { told += change.Path.String() + " "; });
    const auto version = node.Version(0, 0x1D);
    add(102, 100);
    // Endpoint 102 is part of 100, which is part of 1, so three lists of parts change. The root
    // comes first, then the parents from the nearest outwards.
    EXPECT_EQ(told, "0/0x1d/0x3 100/0x1d/0x3 1/0x1d/0x3 ");
    EXPECT_EQ(node.Version(0, 0x1D), version + 1);
    cancel();
    cancel();
    told.clear();
    add(103);
    EXPECT_EQ(told, "");

    // The root lists indirect parts too: 1, 100, 101, 102 and 103.
    EXPECT_EQ(parts(0),
              "16040104640465046604"
              "6718");
    EXPECT_EQ(parts(1), "1604640465046618");
    EXPECT_EQ(parts(100), "16046618");
    EXPECT_EQ(parts(102), "1618");
    auto& descriptor = *node.Endpoint(100)->Cluster(0x1D);
    EXPECT_EQ(read(descriptor, 0), "1615250000012401031818");
    // The clusters went in as 6 and 3 and come out sorted, together with the added Descriptor.
    EXPECT_EQ(read(descriptor, 1),
              "160403040604"
              "1d18");
    EXPECT_EQ(read(descriptor, 2), "1618");

    // This reference keeps the removed endpoint's clusters alive, so its Descriptor can still be
    // asked and has to notice that the endpoint has left.
    const auto gone = node.Endpoint(102);
    ASSERT_TRUE(node.RemoveEndpoint(102));
    EXPECT_EQ(read(*gone->Cluster(0x1D), 0), "im: UNSUPPORTED_ENDPOINT");
    EXPECT_EQ(parts(1), "160464046518");
}

TEST_F(NodeTest, VersionRisesOncePerChange) {
    const auto cluster = std::make_shared<plain>(6);
    cluster->Told.Changed({5});  // not bound yet
    add(1, 0, {cluster});
    const auto version = node.Version(1, 6);
    std::string told;
    node.Watch([&](const Change& change) {
        told += change.Path.String() + " ";
        // The version has already risen when the first attribute is told, and it doesn't rise
        // again for the second.
        EXPECT_EQ(node.Version(1, 6), version + 1);  // no lock is held
    });
    cluster->Told.Changed({5, 7});
    EXPECT_EQ(told, "1/0x6/0x5 1/0x6/0x7 ");

    ASSERT_TRUE(node.RemoveEndpoint(1));
    told.clear();
    // The node still exists here; the report is dropped because the cluster's version entry went
    // with the endpoint.
    cluster->Told.Changed({5});
    EXPECT_EQ(told, "");
}

TEST_F(NodeTest, KeepsTheLastEvents) {
    const auto cluster = std::make_shared<plain>(6);
    add(1, 0, {cluster});
    const auto first = node.Events(0).Next;
    uint64_t told = 0;
    // change.Event can be used unchecked because nothing but events is reported from here on.
    node.Watch([&](const Change& change) { told = change.Event->Number; });
    // Two events per round make 300. The queue keeps 256, so the 44 oldest are gone, and the last
    // payload is 149, which is 0x95.
    for (uint8_t i = 0; i < 150; i++) {
        cluster->Told.Emit(1, Priority::Info);
        cluster->Told.Emit(2, Priority::Info,
                           [&](tlv::Writer& to, tlv::Tag tag) { to.Uint(tag, i); });
    }
    const auto all = node.Events(0);
    EXPECT_EQ(all.Events.size(), 256U);
    EXPECT_EQ(all.Events.front().Number, first + 44);
    EXPECT_EQ(all.Next, first + 300);
    EXPECT_EQ(told, first + 299);
    EXPECT_EQ(Show(all.Events.back().Data), "0495");
    EXPECT_EQ(node.Events(all.Next - 1).Events.size(), 1U);

    // The array is never closed, so the event is expected to be kept with empty data. By the next
    // check, told holds this event's number.
    cluster->Told.Emit(3, Priority::Info,
                       [](tlv::Writer& to, tlv::Tag tag) { to.StartArray(tag); });
    EXPECT_EQ(Show(node.Events(told).Events.back().Data), "");
}

// Devices join while others report and controllers read. This is for the thread sanitizer.
TEST_F(NodeTest, TakesManyThreads) {
    const auto cluster = std::make_shared<plain>(6);
    add(0);
    add(1, 0, {cluster});
    std::atomic<int> told = 0;
    std::atomic<bool> joined = false;
    // Declared after the atomics that the threads use, so the threads are joined before those are
    // destroyed, however the test ends.
    std::vector<std::jthread> threads;
    threads.emplace_back([&] {
        for (uint16_t id = 2; id < 60; id++) add(id, 1);
        joined = true;
    });
    threads.emplace_back([&] {
        while (!joined) cluster->Told.Emit(1, Priority::Info);
    });
    // Adds a watcher and cancels it at once, over and over, so the list changes while events are
    // being told.
    threads.emplace_back([&] {
        while (!joined) node.Watch([&](const Change&) { told++; })();
    });
    while (!joined) {
        for (const auto& endpoint : node.Endpoints()) read(*endpoint->Cluster(0x1D), 3);
        node.Events(0);
    }
    threads.clear();
    // The loop adds 58 endpoints, 2 to 59, to the first two.
    EXPECT_EQ(node.Endpoints().size(), 60U);
}

// The owner has saved where they begin; setting the clock must not move that.
TEST(Node, NumbersEventsFromTheGivenOne) {
    kit::FakeClock clock;
    EXPECT_EQ(Node(clock, crypto::SystemRandom()).Events(0).Next, 1792266108000U);
    EXPECT_EQ(Node(clock, crypto::SystemRandom(), 5000).Events(0).Next, 5000U);
}

// A cluster may outlive its node.
TEST(Notifier, OutlivesItsNode) {
    kit::FakeClock clock;
    const auto cluster = std::make_shared<plain>(6);
    {
        Node node(clock, crypto::SystemRandom());
        ASSERT_TRUE(node.AddEndpoint({.ID = 1, .Clusters = {cluster}}));
        EXPECT_NE(cluster->Told.Emit(1, Priority::Info), 0U);
    }
    cluster->Told.Changed({5});
    EXPECT_EQ(cluster->Told.Emit(1, Priority::Info), 0U);
}

TEST(Cluster, AnswersWhatAllClustersHave) {
    plain cluster(6);
    EXPECT_EQ(read(cluster, 5), "0405");
    EXPECT_EQ(read(cluster, 0xFFF8), "1618");
    EXPECT_EQ(read(cluster, 0xFFF9), "1618");
    // The cluster's own attribute 5 comes first, then the five global ones; 0xFFFA isn't among
    // them.
    EXPECT_EQ(read(cluster, 0xFFFB),
              "1604"
              "05"
              "05f8ff"
              "05f9ff"
              "05fbff"
              "05fcff"
              "05fdff"
              "18");
    EXPECT_EQ(read(cluster, 0xFFFC), "0400");
    EXPECT_EQ(read(cluster, 0xFFFD), "0401");
    EXPECT_TRUE(cluster.Info().Attr(0xFFFB)->List);
    EXPECT_FALSE(cluster.Info().Attr(0xFFFC)->List);
    EXPECT_FALSE(cluster.Info().Attr(0xFFFA));

    EXPECT_EQ(Show(cluster.Write({}, 5, {})), "im: UNSUPPORTED_WRITE");
    EXPECT_EQ(im::StatusOf(cluster.Invoke({}, 0, {})).Status, im::Status::UnsupportedCommand);
    EXPECT_EQ(AsError(ClusterStatus{im::Status::Failure, 2}).Text(),
              "dm: im: FAILURE (cluster status 0x2)");
}

TEST(Privilege, Grants) {
    // The levels aren't a plain ladder: Operate and Manage don't bring ProxyView, but Administer
    // does. The value 9 lies outside the cases above it and must grant nothing.
    const std::pair<Privilege, const char*> cases[] = {
        {Privilege::None, ""},
        {Privilege::View, "View "},
        {Privilege::ProxyView, "View ProxyView "},
        {Privilege::Operate, "View Operate "},
        {Privilege::Manage, "View Operate Manage "},
        {Privilege::Administer, "View ProxyView Operate Manage Administer "},
        {static_cast<Privilege>(9), ""},
    };
    for (const auto& [held, want] : cases) {
        std::string granted;
        for (uint8_t needed = 0; needed < 8; needed++) {
            const auto privilege = static_cast<Privilege>(needed);
            if (Grants(held, privilege)) granted += String(privilege) + " ";
        }
        EXPECT_EQ(granted, want) << String(held);
    }
}

}  // namespace
}  // namespace tarnwel::dm
