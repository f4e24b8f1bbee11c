/*
 * Runs real responders, browsers and resolvers on a test interface and checks what a neighbour's
 * socket hears from them. Responders live on a fake clock, so their repeated announcements come
 * only when a test advances it, and the messages can be compared one by one. Waiting for packets
 * uses the system clock through `real`. Tests of the fixture run once with IPv4 and once with IPv6
 * as the neighbour's family, while the responder serves both.
 */
#include "platform/mdns/responder.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/wait.h"
#include "platform/mdns/browser.h"
#include "platform/mdns/group.h"
#include "platform/mdns/show_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/interface.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

const Name host{"H", "local"};
const Name hap{"_hap", "_tcp", "local"};
const Service lamp{"Lamp", hap, 80, {}};
const Service door{"Door", hap, 81, {}};

ResponderConfig onEthernet(Logf logf) {
    return {.Host = "H", .Interface = "eth0", .Logf = std::move(logf)};
}

Result<Bytes> receive(const Context& context, net::UdpSocket& socket) {
    Bytes buffer(maxMessageSize);
    TRY(const auto datagram, socket.Receive(context, buffer));
    // Without this, a parser would take the rest of the buffer for part of the message.
    buffer.resize(datagram.Length);
    return buffer;
}

// A responder on an interface, and a neighbour on the same port that receives its messages. No
// route leads anywhere else.
class ResponderOnWire : public testing::TestWithParam<Family> {
protected:
    // The members exist before this body runs, so the responder is made before its interface. Set
    // works without sockets: it stores the services and sends nothing until Start.
    ResponderOnWire() {
        plugIn();
        EXPECT_TRUE(responder->Set("lamps", {lamp}));
    }

    // Also used when the interface returns. The new interface has another index, so the group and
    // the neighbour's socket must be made anew.
    void plugIn() {
        eth.emplace("eth0");
        group = groupOn(GetParam(), eth->Index);
        neighbour = std::move(*openFor(GetParam(), eth->Index, Port));
        EXPECT_TRUE(neighbour->Join(group.Host, eth->Index));
    }

    // Gives the next message that a responder sent to everybody: only the names that have services.
    std::string hear() {
        for (;;) {
            const auto message = receive(real, *neighbour);
            // The error becomes the text, so a comparison fails with the reason in its output.
            if (!message) return message.error().Text();
            const auto heard = Response::Parse(*message);
            if (!heard) continue;  // a question
            std::string text;
            for (const auto& record : heard->Answers) {
                if (record.Type == TypePTR) continue;
                // A lifetime of 0 marks a goodbye and is shown as "-".
                text += Format("{}{}{} ", record.TTL == 0 ? "-" : "", showType(record.Type),
                               record.Type == TypeSRV ? ":" + record.Name.Labels[0] : "");
            }
            return text;
        }
    }

    // The order of the members matters: the responder comes last, so it is destroyed first, while
    // its clock and log still exist.
    SystemClock systemClock;
    const Scope real{Context::Root(systemClock), seconds(120)};  // only for a test that hangs
    kit::FakeClock clock;
    std::optional<kit::Interface> eth;
    net::Endpoint group;
    std::unique_ptr<net::UdpSocket> neighbour;
    kit::Log log;
    const std::unique_ptr<Responder> responder =
        std::move(*Responder::New(clock, onEthernet(log.Print())));
};

INSTANTIATE_TEST_SUITE_P(, ResponderOnWire, testing::Values(Family::IPv4, Family::IPv6));

// The clock stands still, so each message heard here stems from a call and not from a repetition.
TEST_P(ResponderOnWire, AnnouncesChangesOfServices) {
    ASSERT_TRUE(responder->Start());
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    ASSERT_TRUE(responder->Set("doors", {door}));
    EXPECT_EQ(hear(), "SRV:Door TXT A AAAA AAAA ");
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    // Port 0 is refused before anything is replaced or sent, so the next message heard belongs to
    // the following Set.
    EXPECT_FALSE(responder->Set("doors", {{"Door", hap, 0, {}}}));
    ASSERT_TRUE(responder->Set("doors", {}));
    // The goodbye leaves out the host's addresses because Lamp still needs them. After Close they
    // are withdrawn too.
    EXPECT_EQ(hear(), "-SRV:Door -TXT ");
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    responder->Close();
    EXPECT_EQ(hear(), "-SRV:Lamp -TXT -A -AAAA -AAAA ");
    EXPECT_EQ(log.Text(), "");
}

// A phone that hears nothing at that moment would ask again only after an hour.
TEST_P(ResponderOnWire, AnnouncesItselfEightTimesAtDoublingDistances) {
    const std::string all = "SRV:Lamp TXT A AAAA AAAA ";
    ASSERT_TRUE(responder->Start());
    EXPECT_EQ(hear(), all);
    // The pause after announcement n is 2^(n-1) seconds. Start makes the first and these seven
    // pauses the others, the last after 127 seconds.
    for (const int pause : {1, 2, 4, 8, 16, 32, 64}) {
        clock.Advance(seconds(pause));
        EXPECT_EQ(hear(), all);
    }
    // No ninth announcement may come in this hour, or it would be heard before the goodbye.
    clock.Advance(std::chrono::hours(1));
    responder->Close();
    EXPECT_EQ(hear(), "-SRV:Lamp -TXT -A -AAAA -AAAA ");
}

TEST_P(ResponderOnWire, AnnouncesItselfWhenItsLinkIsBack) {
    ASSERT_TRUE(responder->Start());
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    // A short loss of the link can go unnoticed, and then nothing is announced, so the cable is
    // pulled again until a message comes. The initial error only lets the loop begin.
    for (Result<Bytes> heard = ErrClosed; !heard;) {
        ASSERT_FALSE(real.Ended());
        eth->PlugCable(false);
        ASSERT_TRUE(Sleep(real, milliseconds(50)));  // so that the responder sees it
        eth->PlugCable(true);
        heard = receive(Scope(real, seconds(1)), *neighbour);
    }
}

// An answer would bring back the service that has just gone.
TEST_P(ResponderOnWire, AnswersNothingAfterItsGoodbye) {
    constexpr uint16_t end = 7;
    // Whether the answer or the goodbye comes first depends on the threads, so one round would
    // prove little.
    for (int i = 0; i < 100; i++) {
        const auto leaving = std::move(*Responder::New(clock, onEthernet(log.Print())));
        ASSERT_TRUE(leaving->Start());
        ASSERT_TRUE(neighbour->Send(BrowseQuery(1, {{host, TypeA}}), group));
        leaving->Close();
        // The neighbour hears its own messages to the group. This one marks the end: whatever the
        // responder sent before closing has been read by then.
        ASSERT_TRUE(neighbour->Send(BrowseQuery(end, {{host, TypeA}}), group));
        // Not 0, so that a missing goodbye fails the test.
        uint32_t last = 1;
        for (;;) {
            const auto message = receive(real, *neighbour);
            ASSERT_TRUE(message);
            if (const auto query = ParseQuery(*message); query && query->ID == end) break;
            if (const auto heard = Response::Parse(*message)) last = heard->Answers.back().TTL;
        }
        ASSERT_EQ(last, 0U) << i;
    }
}

TEST_P(ResponderOnWire, FollowsTheAddressesOfItsInterface) {
    ASSERT_TRUE(responder->Start());
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    // The index stays the same, so the sockets stay open and can carry the goodbye for the lost
    // address.
    eth->Change("addr delete 10.7.0.1/24");
    EXPECT_EQ(hear(), "-A ");
    EXPECT_EQ(hear(), "SRV:Lamp TXT AAAA AAAA ");
    eth->Change("addr add 10.7.0.9/24");
    // Nothing was withdrawn, so no goodbye precedes this.
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    EXPECT_EQ(responder->Addresses().front().Text(), "10.7.0.9");
}

// An adapter that is plugged in again keeps its name but gets a new index.
TEST_P(ResponderOnWire, FollowsAnInterfaceThatComesBack) {
    ASSERT_TRUE(responder->Start());
    eth.reset();
    // The addresses are withdrawn before this line is logged, so the next check needs no waiting.
    EXPECT_TRUE(log.Await("mdns: no network interface eth0"));
    EXPECT_TRUE(responder->Addresses().empty());
    plugIn();
    while (responder->Addresses().size() < 3) ASSERT_TRUE(Sleep(real, milliseconds(10)));
    // An announcement may have passed before the neighbour joined. A question also shows that the
    // responder's new socket receives.
    ASSERT_TRUE(neighbour->Send(BrowseQuery(0, {{host, TypeA}}), group));
    while (hear() != "A ") ASSERT_FALSE(real.Ended());
}

TEST_P(ResponderOnWire, TakesItsPortWhenItBecomesFree) {
    const auto any = GetParam() == Family::IPv4 ? net::Address::Any4() : net::Address::Any6();
    // The neighbour shares the port and would keep the next socket from taking it for itself.
    neighbour.reset();
    auto selfish = std::move(*net::UdpSocket::Open({.Bind = {any, Port}}));
    ASSERT_TRUE(responder->Start());  // with the other family
    // Time for further attempts, every 30 seconds. They fail with the same text, which is logged
    // once.
    clock.Advance(seconds(60));
    EXPECT_EQ(log.Lines().size(), 1U) << "said once";

    selfish.reset();
    // Must join before the clock moves, as the next attempt succeeds and announces at once.
    neighbour = std::move(*joinedOn(GetParam(), eth->Index));
    clock.Advance(seconds(30));
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
}

// The host has a second network, where another program receives the group's messages.
TEST_P(ResponderOnWire, AnswersItsOwnNetworkAlone) {
    const bool is4 = GetParam() == Family::IPv4;
    const kit::Interface other("eth1");
    other.Change("addr add 10.8.0.1/24");
    other.Change("addr add fd08::1/64 nodad");
    // Joining the group on eth1 can bring that network's IPv6 messages to the responder's socket
    // as well, which must then tell them apart by interface.
    const auto listener = std::move(*joinedOn(GetParam(), other.Index));
    neighbour.reset();  // otherwise it would take the messages to this host alone
    ASSERT_TRUE(responder->Start());

    const auto far = *net::Address::Parse(is4 ? "10.8.0.1" : "fd08::1");
    const auto near = *net::Address::Parse(is4 ? "10.7.0.1" : "fd07::1");
    const auto asker = std::move(*net::UdpSocket::Open({.Bind = {far, 0}}));
    const auto ask = [&](uint16_t id, const net::Endpoint& whom, uint32_t through) {
        ASSERT_TRUE(asker->SetMulticast(through, 1));
        ASSERT_TRUE(asker->Send(BrowseQuery(id, {{host, TypeA}}), whom));
    };
    ask(1, groupOn(GetParam(), other.Index), other.Index);
    // Makes sure that the first question really arrived on eth1.
    ASSERT_TRUE(receive(real, *listener));
    ask(2, {near, Port}, 0);
    ask(3, group, eth->Index);
    const auto answer = receive(real, *asker);
    ASSERT_TRUE(answer) << answer.error();
    // An answer repeats the question's ID. One to question 1 or 2 would have arrived earlier and
    // shown here.
    EXPECT_EQ(Response::Parse(*answer)->ID, 3);
}

TEST_P(ResponderOnWire, BrowserAsksAgainUntilItsTimeIsUp) {
    Result<std::vector<Instance>> found = ErrClosed;
    Thread browser(
        "browse", [&] { found = Browser{"eth0"}.Browse(Context::Root(clock), seconds(8), {hap}); });
    std::string asked;
    // The pauses add up to the browser's 8 seconds; the last is cut from 3 to 1.
    for (const int pause : {1, 3, 3, 1}) {
        for (int socket = 0; socket < 2; socket++) {
            const auto query = ParseQuery(receive(real, *neighbour).value_or(Bytes()));
            if (!query) continue;
            asked += Format("{} {} ", query->ID, query->Questions.at(0).Name.Labels.at(0));
        }
        // The browser must be waiting before time moves, otherwise it would start its pause too
        // late and miss the advance.
        clock.AwaitTimer(seconds(pause));
        clock.Advance(seconds(pause));
    }
    // The thread writes `found`, so it must end before that is read.
    browser.Join();
    EXPECT_EQ(asked, "1 _hap 1 _hap 2 _hap 2 _hap 3 _hap 3 _hap 4 _hap 4 _hap ");
    EXPECT_TRUE(found && found->empty());
}

TEST_P(ResponderOnWire, IsFoundByBrowserAndResolver) {
    ASSERT_TRUE(responder->Start());
    const auto at = Resolver{"eth0"}.Resolve(real, lamp.InstanceName());
    // The answer carries three addresses, and the global IPv6 one ranks first, whichever family
    // the neighbour uses.
    ASSERT_TRUE(at) << at.error();
    EXPECT_EQ(at->front().Text(), "[fd07::1]:80");
    std::vector<Instance> found;
    while (found.empty() && !real.Ended()) {
        found = *Browser{"eth0"}.Browse(real, milliseconds(200), {hap});
    }
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found.front().Label(), "Lamp");
    EXPECT_EQ(found.front().Addrs.size(), 3);
}

// A question from any other port than that of multicast DNS gets a single message.
TEST_P(ResponderOnWire, BrowserFindsAllServicesOfAHost) {
    std::vector<Service> services;
    for (int i = 0; i < 60; i++) {
        services.push_back({Format("{}", i), hap, 80, {"id=1"}});
    }
    ASSERT_TRUE(responder->Set("lamps", services));
    ASSERT_TRUE(responder->Start());
    // Needs data from the SRV, TXT and address records, so an instance known by its name alone
    // doesn't count.
    const auto isComplete = [](const Instance& one) {
        return one.Port == 80 && one.Get("id") && !one.Addrs.empty();
    };
    int found = 0;
    // Counts aren't summed over the rounds: a single Browse has to complete all 60.
    while (found < 60) {
        ASSERT_FALSE(real.Ended()) << found;
        // Too short for a second question.
        const auto all = Browser{"eth0"}.Browse(real, milliseconds(900), {hap});
        found = std::ranges::count_if(*all, isComplete);
    }
}

// Some responders answer everybody, whoever asked.
TEST_P(ResponderOnWire, ResolverHearsWhatIsSaidToEverybody) {
    // SRV data: priority 0, weight 0 and port 80, two octets each, followed by the target's name.
    Bytes server{0, 0, 0, 0, 0, 80};
    host.AppendTo(server);
    const auto answer = Response{
        0,
        {},
        {{lamp.InstanceName(), TypeSRV, ClassIN, 120, server},
         Address(host, *net::Address::Parse("fd07::9"))},
        {}}.Marshal();
    // Waits for the resolver's question, then answers the group. The ID is 0 although the question
    // has 1, so the resolver must not insist on a matching ID.
    const Thread other("other", [&] {
        if (receive(real, *neighbour)) static_cast<void>(neighbour->Send(answer, group));
    });
    const auto at = Resolver{"eth0"}.Resolve(real, lamp.InstanceName());
    ASSERT_TRUE(at) << at.error();
    // This address isn't the interface's own, so it can come only from the answer above.
    EXPECT_EQ(at->front().Text(), "[fd07::9]:80");
}

TEST(Responder, NeedsAnInterfaceToStart) {
    kit::FakeClock clock;
    kit::Log logged;
    auto config = onEthernet(logged.Print());
    const auto responder = std::move(*Responder::New(clock, config));
    EXPECT_EQ(kit::Show(responder->Start()), "mdns: could not listen on IPv4 or IPv6");
    // Without the interface no socket is tried, so this is the one complaint.
    EXPECT_EQ(logged.Text(), "mdns: no network interface eth0\n");
    config.Host = "";
    // An empty host name already fails in New, which builds the first zone.
    EXPECT_EQ(Responder::New(clock, config).error().Text(),
              "mdns: instance and host names are required");
}

}  // namespace
}  // namespace tarnwel::mdns
