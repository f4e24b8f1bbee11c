/*
 * Runs a whole node against one or two simulated controllers and checks what they hear, what the
 * node advertises and logs, and what it saves. The fixture holds what outlives a node: the system
 * clock, the saved state and a first controller. So a second Trial on the same disk stands for a
 * restart of the program. Tests that depend on long times give the Trial a fake clock and advance
 * it themselves. Advertised and Log take one entry per call, so the order of these calls matters.
 */
#include "matter/node/node.h"

#include <gmock/gmock.h>

#include "matter/cluster/switch.h"
#include "matter/node/trial_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/interface.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::node {
namespace {

using matter::With;
using namespace std::chrono_literals;

// Clusters of endpoint 0, except for the last number, which is a command of Credentials.
constexpr uint32_t AccessControl = 0x1F;
constexpr uint32_t GeneralCommissioning = 0x30;
constexpr uint32_t AdminCommissioning = 0x3C;
constexpr uint32_t Credentials = 0x3E;
constexpr uint32_t RemoveFabric = 0x0A;

class NodeTest : public testing::Test {
protected:
    // Whether the node closes the controller's newest session.
    bool showsOut(const matter::Hub& one) {
        // The sleep is cut short when the session's lifetime ends. If the session stays open, the
        // sleep runs its full time and the result is false.
        const auto& life = one.Session()->Lifetime();
        return !Sleep(life, kit::Patience) && life.Ended();
    }

    // Also limits the waits of tests whose node has a fake clock, because that clock stands still
    // while they wait.
    SystemClock clock;
    Disk disk;
    matter::Hub hub{0xFAB};
};

TEST_F(NodeTest, JoinsAHomeAndResumesItsSubscription) {
    {
        // The block destroys the first node before the second one starts with the same disk.
        Trial home(clock, disk);
        // Three announcements follow each other: the printed code's window without a fabric, the
        // new fabric while the window is still open, then the closed window.
        EXPECT_EQ(home.Advertised(), "CM=1 D=3840, 0 fabrics");
        ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
        // It can already be reached by its new name.
        EXPECT_EQ(home.Advertised(), "CM=1 D=3840, 1 fabrics");
        EXPECT_EQ(home.Advertised(), "closed, 1 fabrics");
        EXPECT_EQ(home.Log(), "node: commissioned on fabric 1");

        EXPECT_EQ(hub.Invoke(1, OnOff, 1), "ok");
        EXPECT_TRUE(home.Lamp->On());
        // The answer to a subscription already carries the current value, true since the command
        // above.
        EXPECT_EQ(hub.Subscribe({.Attributes = {matter::Attribute(1, OnOff, 0)}}, 0, 60),
                  "1/0x6/0x0 = true");
        home.Lamp->Set(false);
        EXPECT_EQ(hub.Heard(), Format("#{}: 1/0x6/0x0 = false", hub.Subscription));
    }

    // The subscription goes on without a message from the hub.
    Trial again(clock, disk, [&](Config& config) {
        // Called when the node looks for the subscriber. The name must be the one under which the
        // hub itself would be advertised, made of its compressed fabric and its node ID.
        config.Resolve = [&](const Context&, const mdns::Name& whom) {
            const advertise::Operational peer{hub.CompressedFabric(), matter::Hub::OwnNode};
            EXPECT_TRUE(whom.Equal(peer.InstanceName()));
            // There is no route to the first address.
            return std::vector{net::Endpoint{*net::Address::Parse("2001:db8::1"), 5540},
                               hub.Address()};
        };
    });
    EXPECT_EQ(again.Advertised(), "closed, 1 fabrics");
    // The value is the same as in the last report, but it is sent again under the old subscription
    // number. A new subscription would have another number.
    EXPECT_EQ(hub.Heard(), Format("#{}: 1/0x6/0x0 = false", hub.Subscription));
    again.Lamp->Set(true);
    EXPECT_EQ(hub.Heard(), Format("#{}: 1/0x6/0x0 = true", hub.Subscription));

    // The fabric was saved as well, so the hub gets a new session without being commissioned
    // again.
    EXPECT_EQ(hub.Connect(again.Address()), "ok");
    EXPECT_EQ(hub.Invoke(1, OnOff, 0), "ok");
}

// The hub would wait for the next report, an hour or longer.
TEST_F(NodeTest, AfterAnOutageTheSubscriberIsCalledBack) {
    kit::FakeClock time;
    // Declared before it is filled, because the callback below refers to it. The callback runs
    // only once there is a subscription to resume.
    std::unique_ptr<Trial> home;
    home = std::make_unique<Trial>(time, disk, [&](Config& config) {
        config.Resolve = [&](const Context&, const mdns::Name&) {
            // The lookup itself ends the outage. So the report can only get through after the node
            // has given up on the old session and begun to call back.
            home->Cable.Unplugged = false;
            return std::vector{hub.Address()};
        };
    });
    ASSERT_EQ(hub.Commission(home->Address(), Passcode), "ok");
    EXPECT_EQ(hub.Subscribe({.Attributes = {matter::Attribute(1, OnOff, 0)}}, 0, 3600),
              "1/0x6/0x0 = false");
    // Unplugged before the lamp changes, so that the report of this change is lost.
    home->Cable.Unplugged = true;
    home->Lamp->Set(true);
    std::string heard;
    // The handshake takes real time, so the clock stands still from then on.
    for (int seconds = 0; seconds < 60 && home->Cable.Unplugged; seconds++) {
        time.Advance(1s);
        heard = hub.Heard(100ms);
    }
    // The report may have come in the last round already; it must not be waited for twice.
    if (heard.empty()) heard = hub.Heard();
    EXPECT_EQ(heard, Format("#{}: 1/0x6/0x0 = true", hub.Subscription));
}

TEST_F(NodeTest, ASecondControllerComesAndGoes) {
    Trial home(clock, disk);
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    // Passes over the earlier announcements, so that the next one taken belongs to the window
    // opened below.
    ASSERT_TRUE(home.Advertises("closed, 1 fabrics"));

    EXPECT_EQ(hub.OpenWindow(34567890, 77), "ok");
    // CM=2 marks a window that a controller has opened, CM=1 that of the printed code. D is the
    // number given to OpenWindow.
    EXPECT_EQ(home.Advertised(), "CM=2 D=77, 1 fabrics");
    matter::Hub guest(0xFAC);
    // While the hub's window is open, the printed passcode isn't accepted, only the one that the
    // hub chose.
    EXPECT_NE(guest.Commission(home.Address(), Passcode), "ok");
    ASSERT_EQ(guest.Commission(home.Address(), 34567890), "ok");
    EXPECT_EQ(home.Advertised(), "CM=2 D=77, 2 fabrics");
    EXPECT_EQ(home.Advertised(), "closed, 2 fabrics");
    ASSERT_TRUE(home.Logs("node: commissioned on fabric 2"));

    // When a controller leaves, its sessions and subscriptions end; the other's go on.
    guest.Subscribe({.Attributes = {matter::Attribute(1, OnOff, 0)}}, 0, 60);
    // Wait until the subscription is saved. Otherwise the count of 0 below wouldn't show that the
    // removal ended it.
    ASSERT_TRUE(home.Logs("1 subscriptions kept"));
    // The guest removes its own fabric, number 2, and still gets the answer: status 0 and the
    // fabric's number.
    EXPECT_EQ(guest.Invoke(0, Credentials, RemoveFabric, With(2)), "0x8 {0: 0, 1: 2}");
    EXPECT_EQ(home.Log(), "node: fabric 2 removed");
    EXPECT_EQ(home.Log(), "0 subscriptions kept");
    EXPECT_EQ(hub.Invoke(1, OnOff, 1), "ok");
    EXPECT_EQ(home.Advertised(), "closed, 1 fabrics");

    // When no fabric is left, the printed code is valid again.
    EXPECT_EQ(hub.Invoke(0, Credentials, RemoveFabric, With(1)), "0x8 {0: 0, 1: 1}");
    // Can be read at once, because a change is flushed before it is answered.
    EXPECT_TRUE(disk.State.Fabrics.empty());
    // The same passcode was refused above, while the hub's window was open.
    EXPECT_EQ(guest.Commission(home.Address(), Passcode), "ok");
}

// The requests are written out as octets, so an error that the encoder and the decoder share would
// still show.
TEST_F(NodeTest, KnownOctets) {
    Trial home(clock, disk);
    const auto plug = std::make_shared<cluster::OnOff>(false, clock);
    ASSERT_TRUE(home.Own().AddEndpoint({.ID = 102, .Clusters = {plug}}));
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    // Sends the octets on the hub's session and gives the answer's opcode and payload in hex, or
    // "nothing" if no answer comes in time.
    const auto ask = [&](uint8_t opcode, const char* octets) {
        const Scope patience(Context::Root(clock), kit::Patience);
        const auto answer = hub.Session()->Request(patience, 1, opcode, kit::FromHex(octets));
        return answer ? Format("{} {}", answer->Opcode, Hex(answer->Payload)) : "nothing";
    };
    // A pattern, because the data version may differ in value and length from run to run.
    EXPECT_THAT(ask(2, "15 36 00 17 24 02 00 24 03 28 24 04 00 18 18 28 03 24 ff 0c 18"),
                testing::MatchesRegex("5 153601153501"
                                      "2[456]00(..)+"  // the data version
                                      "370124020024032824040018"
                                      "2402.."  // the revision of the data model
                                      "181818290424ff0c18"));
    // The expected octets go through FromHex and Hex, so that spaces and the case of letters don't
    // matter.
    EXPECT_EQ(ask(8,
                  "15 28 00 28 01 36 02 15 37 00 24 00 66 24 01 06 24 02 01 18 35 01 18 18 18"
                  "24 ff 0c 18"),
              "9 " + Hex(kit::FromHex("15 28 00 36 01 15 35 01 37 00 24 00 66 24 01 06 24 02 01 18"
                                      "35 01 24 00 00 18 18 18 18 24 ff 0c 18")));
    // The answer only reports success; this shows that the command reached the added endpoint.
    EXPECT_TRUE(plug->On());
}

TEST_F(NodeTest, TheCountryThatAHubSetsIsItsLocation) {
    Trial home(clock, disk);
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    constexpr uint32_t general = 0x30, setRegulatoryConfig = 2;
    EXPECT_EQ(hub.Invoke(0, general, setRegulatoryConfig, With(1, "DE", 0)),
              R"(0x3 {0: 0, 1: ""})");
    // The country was given to one cluster and is read from another, the basic information, so the
    // node has to pass it on.
    EXPECT_EQ(hub.Read({.Attributes = {matter::Attribute(0, 0x28, 6)}}), R"(0/0x28/0x6 = "DE")");
}

// Later, some of what it saves may be gone.
TEST_F(NodeTest, ACommandDuringCloseIsSavedBeforeServeReturns) {
    const Scope patience(Context::Root(clock), kit::Patience);
    Signal begun;
    Signal goOn;
    Signal saved;
    std::atomic<bool> closed = false;
    Trial home(clock, disk, [&](Config& config) {
        // Holds the node in the middle of the hub's write. Calls with an empty label come from
        // elsewhere and must not block.
        config.Basic->OnChange = [&](const std::string& label, const auto&) {
            if (label.empty()) return;
            begun.Set();
            EXPECT_TRUE(goOn.Wait(patience));
        };
        config.Flush = [&] {
            // Flushes before Close don't count, as commissioning causes some too.
            if (closed) saved.Set();
        };
    });
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    // On its own thread, because the write isn't answered until goOn is set.
    const Thread busy("hub",
                      [&] { hub.Write(matter::Attribute(0, 0x28, 5), matter::Text("Den")); });
    ASSERT_TRUE(begun.Wait(patience));
    // Must return although the command is still held: goOn is only set afterwards.
    home.Own().Close();
    // Set before the command goes on, so that its flush is sure to be counted.
    closed = true;
    goOn.Set();
    EXPECT_TRUE(saved.Wait(patience));
}

// The caller may then destroy what `settle` uses.
TEST_F(NodeTest, ServeWaitsForSettleEvenIfTheStopCameFirst) {
    const Scope patience(Context::Root(clock), kit::Patience);
    const auto socket = *net::UdpSocket::Open({.Bind = {net::Address::Loopback6(), 0}});
    const Bytes salt(32, 1);
    // Made without a Trial, because the test has to call Close before Serve.
    const auto node = *Node::New(
        clock, *socket,
        {.Basic = std::make_shared<cluster::BasicInformation>(cluster::BasicInformation::Product{}),
         .Network = std::make_shared<cluster::Ethernet>("lo"),
         .Attestation = *attest::BuiltIn(),
         .Start = {*spake2p::NewVerifier(Passcode, salt, 1000), salt, 1000, 3840}});
    node->Close();
    Signal returned;
    std::atomic<bool> isLate = false;
    // Only this thread sets `returned`, and only after Serve. If Serve came back early, settle
    // would see the signal within its 100 ms and isLate would become true.
    EXPECT_TRUE(node->Serve([&](const Context&) {
        isLate = *returned.WaitFor(patience, 100ms);  // runs out when Serve has to wait
    }));
    returned.Set();
    node->Close();
    EXPECT_FALSE(isLate);
}

TEST_F(NodeTest, NeedsItsClustersAndAPasscode) {
    const auto socket = *net::UdpSocket::Open({.Bind = {net::Address::Loopback6(), 0}});
    // Basic is missing here, and so is the verifier, but the missing cluster is reported first.
    Config config{.Network = std::make_shared<cluster::Ethernet>("lo"),
                  .Attestation = *attest::BuiltIn()};
    EXPECT_EQ(Node::New(clock, *socket, config).error().Text(),
              "node: Conn, Basic, Network and Attestation are required");
    config.Basic =
        std::make_shared<cluster::BasicInformation>(cluster::BasicInformation::Product{});
    EXPECT_EQ(Node::New(clock, *socket, config).error().Text(),
              "node: a node without fabrics needs a passcode verifier");
}

TEST_F(NodeTest, ACommissionerHasAMinuteToBegin) {
    kit::FakeClock time;
    Trial home(time, disk);
    // Pair proves the passcode and opens a session, but doesn't complete the commissioning.
    ASSERT_EQ(hub.Pair(home.Address(), Passcode), "ok");
    EXPECT_EQ(hub.Invoke(1, OnOff, 1), "ok");
    // At 59 s commands still work; at 60 s the time is up. The commands in between don't extend
    // it.
    time.Advance(59s);
    EXPECT_EQ(hub.Invoke(1, OnOff, 0), "ok");
    time.Advance(1s);
    EXPECT_EQ(home.Log(), "node: fail-safe expired");
    EXPECT_TRUE(showsOut(hub));
    // The printed code must work again after the failed attempt.
    EXPECT_EQ(hub.Commission(home.Address(), Passcode), "ok");
}

TEST_F(NodeTest, ACommissionerGetsItsAnswerBeforeTheSessionCloses) {
    Trial home(clock, disk);
    ASSERT_EQ(hub.Pair(home.Address(), Passcode), "ok");
    // A fail-safe of 0 seconds ends at once and takes the session with it. The answer has to be
    // sent before that.
    EXPECT_EQ(hub.Invoke(0, GeneralCommissioning, 0, With(0, 0)), R"(0x1 {0: 0, 1: ""})");
    EXPECT_TRUE(showsOut(hub));

    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    ASSERT_EQ(hub.OpenWindow(34567890, 77), "ok");
    matter::Hub guest(0xFAC);
    ASSERT_EQ(guest.Pair(home.Address(), 34567890), "ok");
    // The guest closes the very window through which it came. Its session ends, but the hub's,
    // checked last, goes on.
    EXPECT_EQ(guest.Invoke(0, AdminCommissioning, 2, {}, true), "ok");  // revoked
    EXPECT_TRUE(showsOut(guest));
    EXPECT_EQ(hub.Invoke(1, OnOff, 1), "ok");
}

TEST_F(NodeTest, ACommissionerWhoseWindowHasClosedIsNotLetIn) {
    kit::FakeClock time;
    Signal waiting;
    Signal goOn;
    Trial home(time, disk);
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    ASSERT_EQ(hub.OpenWindow(34567890, 77), "ok");
    // The node is busy with a command while the guest proves its passcode and the window closes.
    const Scope patience(Context::Root(clock), kit::Patience);
    // Runs while the node handles the hub's command, and so keeps it busy until goOn is set.
    home.Lamp->OnChange = [&](bool) {
        waiting.Set();
        EXPECT_TRUE(goOn.Wait(patience));
    };
    const Thread busy("hub", [&] { hub.Invoke(1, OnOff, 1); });
    ASSERT_TRUE(waiting.Wait(patience));
    matter::Hub guest(0xFAC);
    ASSERT_EQ(guest.Pair(home.Address(), 34567890), "ok");
    // The window closes after 180 s. The guest has already finished its part, so only the node can
    // still turn it away.
    time.Advance(180s);
    goOn.Set();
    EXPECT_TRUE(showsOut(guest));
}

TEST_F(NodeTest, ThePrintedCodeIsValidAgainAfterAnUnusedWindow) {
    kit::FakeClock time;
    Trial home(time, disk);
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    ASSERT_EQ(hub.OpenWindow(34567890, 77), "ok");
    // The hub leaves while its own window is open. The window outlives the fabric, and the printed
    // code has to wait for its end.
    EXPECT_EQ(hub.Invoke(0, Credentials, RemoveFabric, With(1)), "0x8 {0: 0, 1: 1}");
    ASSERT_TRUE(home.Advertises("CM=2 D=77, 0 fabrics"));
    ASSERT_TRUE(showsOut(hub));
    time.Advance(180s);
    EXPECT_TRUE(home.Advertises("CM=1 D=3840, 0 fabrics"));
    EXPECT_EQ(hub.Commission(home.Address(), Passcode), "ok");
}

// Controllers empty the access list and then append to it, sometimes in several messages.
TEST_F(NodeTest, AnInterruptedRewriteOfTheAccessListLocksNobodyOut) {
    kit::FakeClock time;
    const auto beginRewrite = [&] {
        const auto on = *hub.Session()->NewExchange();
        // Only the first half of a rewrite: the list is emptied and nothing is appended.
        const im::AttributeData empty{
            {}, matter::Attribute(0, AccessControl, 0), Copy(im::EmptyArray)};
        EXPECT_TRUE(on->Send(1, 6, matter::WriteRequest({empty}, false, true)));
        EXPECT_TRUE(on->Receive(Scope(Context::Root(clock), kit::Patience)));
        // With an empty list not even the hub, the only administrator, has access.
        EXPECT_EQ(hub.Invoke(1, OnOff, 1), "im: UNSUPPORTED_ACCESS");
    };
    {
        Trial home(time, disk);
        ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
        beginRewrite();
        int seconds = 0;
        // Tries once per second of the node's time until the hub has its access back.
        for (; seconds < 1000 && hub.Invoke(1, OnOff, 1) != "ok"; seconds++) time.Advance(1s);
        // A slow controller needs time to append its entries, so the old list must not return too
        // early.
        EXPECT_GE(seconds, 30);
        ASSERT_LT(seconds, 1000);
        beginRewrite();  // then the program ends
    }
    // The entry from before the rewrite is what the disk keeps; an empty list would lock the hub
    // out after a restart.
    EXPECT_EQ(disk.State.ACL.size(), 1U);
}

TEST_F(NodeTest, EventNumbersAreNotReusedAfterALongRun) {
    Queue<uint64_t> kept(10);
    Trial home(clock, disk, [&](Config& config) {
        config.FirstEvent = 1000;
        // Half of the range is 50 events, which is 25 presses. At 1050 the owner gets 1050 + 100 =
        // 1150, and at 1100 it gets 1200.
        config.EventsAhead = 100;
        config.OnNextEvent = [&](uint64_t min) { kept.Offer(min); };
    });
    const auto button = std::make_shared<cluster::Switch>();
    ASSERT_TRUE(home.Own().AddEndpoint({.ID = 2, .Clusters = {button}}));
    for (const uint64_t min : {1150, 1200}) {
        for (int i = 0; i < 25; i++) button->Press();  // two events each
        // If no number comes in time, the 0 makes the comparison fail.
        EXPECT_EQ(kept.Pop(Scope(Context::Root(clock), kit::Patience)).value_or(0), min);
    }
}

// A group's commands arrive on an interface that appeared after the group was made.
TEST_F(NodeTest, ReceivesGroupCommands) {
    constexpr uint32_t groupKeys = 0x3F;
    constexpr uint32_t groups = 4;
    constexpr uint16_t hall = 7;
    const Bytes epoch(16, 5);
    // There is no eth0 yet; it is made further down, once the group exists.
    Trial home(clock, disk, [](Config& config) { config.GroupInterfaces = {"eth0"}; });
    ASSERT_EQ(hub.Commission(home.Address(), Passcode), "ok");
    EXPECT_EQ(home.Log(), "node: commissioned on fabric 1");
    // Stores the epoch key as key set 42. The fields that aren't used must be present as null.
    EXPECT_EQ(hub.Invoke(0, groupKeys, 0,
                         [&](tlv::Writer& to) {
                             to.StartStruct(0);
                             With(42, 0, epoch, 1)(to);
                             for (const uint8_t empty : {4, 5, 6, 7}) to.Null(empty);
                             to.End();
                         }),
              "ok");
    const auto entry = [](tlv::Writer& to, int privilege, int mode, uint64_t subject) {
        to.StartStruct();
        // The arguments are numbered from 0, and nullopt leaves its number out. So privilege is
        // field 1 and mode field 2.
        With(std::nullopt, privilege, mode)(to);
        to.StartArray(3);
        to.Uint(tlv::Anonymous, subject);
        to.End();
        to.Null(4);
        to.End();
    };
    EXPECT_EQ(hub.Write(matter::Attribute(0, AccessControl, 0), matter::Value([&](auto& to) {
                            to.StartArray();
                            // The write replaces the whole list. Without its own entry the hub
                            // couldn't make the next changes.
                            entry(to, 5, 2, matter::Hub::OwnNode);
                            entry(to, 3, 3, hall);  // the group may operate
                            to.End();
                        })),
              "ok");
    // Ties the group to key set 42, so that its messages can be decrypted.
    EXPECT_EQ(hub.Write(matter::Attribute(0, groupKeys, 0), matter::Value([](tlv::Writer& to) {
                            to.StartArray();
                            to.StartStruct();
                            to.Uint(1, hall);
                            to.Uint(2, 42);
                            to.End();
                            to.End();
                        })),
              "ok");
    // Adds endpoint 1, the lamp's, to the group.
    EXPECT_EQ(hub.Invoke(1, groups, 0, With(hall, "hall")), "0x0 {0: 0, 1: 7}");

    // The node has to notice the new interface and join the group there without another command.
    const kit::Interface eth("eth0");
    const auto address = transport::GroupMulticastAddr(0xFAB, hall);
    EXPECT_EQ(home.Log(), Format("node: joined {} on eth0", address.Text()));
    // Derived here just as the node does it, from the epoch key and the compressed fabric.
    const auto key = *message::GroupOperationalKey(epoch, hub.CompressedFabric());
    const auto on = *message::Cipher(key).Seal(
        {.SessionID = message::GroupSessionID(key),
         .SessionType = message::SessionType::Group,
         .MessageCounter = 1,
         .Source = matter::Hub::OwnNode,
         .DestGroup = hall},
        matter::Hub::OwnNode, {.Initiator = true, .Opcode = 8, .ProtocolID = 1},
        matter::InvokeRequest({matter::Command({}, OnOff, 1)}, false, true));
    // A group command isn't answered, so the lamp is the only sign that it arrived.
    Signal switched;
    home.Lamp->OnChange = [&](bool) { switched.Set(); };
    const auto sender = *net::UdpSocket::Open({.Bind = {net::Address::Any6(), 0}});
    // Sends through eth0; the system might otherwise choose another interface.
    ASSERT_TRUE(sender->SetMulticast(eth.Index, 1));
    ASSERT_TRUE(sender->Send(on, {address, home.Address().Port}));
    EXPECT_TRUE(switched.Wait(Scope(Context::Root(clock), kit::Patience)));
}

}  // namespace
}  // namespace tarnwel::node
