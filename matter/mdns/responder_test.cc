/*
 * Runs a responder on a test interface and reads its multicast messages through a second socket on
 * the same port, once for each address family. The fixture creates the responder without starting
 * it, so a test can first choose what is advertised. `hear` turns the next response into a line of
 * text, and the tests compare these lines in order, so an unexpected message shows up in the next
 * comparison. Other tests let the browser and the resolver ask, or leave the interface out.
 */
#include "matter/mdns/responder.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "matter/mdns/browser.h"
#include "matter/mdns/group.h"
#include "matter/mdns/show.h"
#include "tests/kit/clock.h"
#include "tests/kit/interface.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

using std::chrono::seconds;

// A responder on an interface, and a neighbour on the same port that hears what it says.
class ResponderOnWire : public testing::TestWithParam<Family> {
protected:
    ResponderOnWire() {
        ResponderConfig config;
        config.Node.Instance = "I";
        config.Node.Host = "H";
        config.Node.CommissioningMode = 1;
        config.Interface = "eth0";
        // A logged line fails the test, so a problem that the responder would merely report
        // doesn't go unnoticed.
        config.Logf = [](const std::string& line) { ADD_FAILURE() << line; };
        responder = std::move(*Responder::New(clock, std::move(config)));
        EXPECT_TRUE(neighbour->Join(group.Host, eth.Index));
    }

    // The next message that a responder sent to everybody: only the names that have services.
    std::string hear() {
        for (;;) {
            Bytes buffer(9000);
            const auto datagram = neighbour->Receive(real, buffer);
            if (!datagram) return datagram.error().Text();
            const auto heard = Response::Parse(ByteView(buffer).first(datagram->Length));
            if (!heard) continue;  // a question
            std::string text;
            for (const auto& record : heard->Answers) {
                if (record.Type == TypePTR) continue;
                // A lifetime of 0 is a goodbye and gets a minus: Lamp's SRV record reads "SRV:Lamp
                // ", or "-SRV:Lamp " when it is taken back.
                text += Format("{}{}{} ", record.TTL == 0 ? "-" : "", showType(record.Type),
                               record.Type == TypeSRV ? ":" + record.Name.Labels[0] : "");
            }
            return text;
        }
    }

    SystemClock systemClock;
    const Scope real{Context::Root(systemClock), seconds(20)};
    // The responder keeps time by this clock, while waiting for datagrams uses the system's. The
    // repeated announcement is therefore heard after a test advances this one.
    kit::FakeClock clock;
    const kit::Interface eth{"eth0"};
    const net::Endpoint group = groupOn(GetParam(), eth.Index);
    const std::unique_ptr<net::UdpSocket> neighbour =
        std::move(*openFor(GetParam(), eth.Index, Port));
    // Declared after the clock, so it is destroyed while the clock that it refers to still exists.
    std::unique_ptr<Responder> responder;
};

INSTANTIATE_TEST_SUITE_P(, ResponderOnWire, testing::Values(Family::IPv4, Family::IPv6));

TEST_P(ResponderOnWire, SaysWhatComesAndGoes) {
    ASSERT_TRUE(responder->Advertise({}, {{1, 2}}));
    ASSERT_TRUE(responder->Start());
    // The empty window keeps the commissionable service "I" out. The host records show one IPv4
    // and two IPv6 addresses.
    const std::string node = "SRV:0000000000000001-0000000000000002 TXT A AAAA AAAA ";
    EXPECT_EQ(hear(), node);
    clock.Advance(seconds(1));
    EXPECT_EQ(hear(), node);
    ASSERT_TRUE(responder->SetServices({{"Lamp", {"_hap", "_tcp", "local"}, 80, {}}}));
    EXPECT_EQ(hear(), node);
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    // Port 0 is refused. That Lamp is still announced below shows that the failed call changed
    // nothing.
    EXPECT_FALSE(responder->SetServices({{"Lamp", {"_hap", "_tcp", "local"}, 0, {}}}));
    ASSERT_TRUE(responder->Advertise({}, {}));
    // The addresses get no goodbye here, because the new zone still has them; Close below takes
    // them back too.
    EXPECT_EQ(hear(), "-SRV:0000000000000001-0000000000000002 -TXT ");
    EXPECT_EQ(hear(), "SRV:Lamp TXT A AAAA AAAA ");
    responder->Close();
    EXPECT_EQ(hear(), "-SRV:Lamp -TXT -A -AAAA -AAAA ");
}

TEST_P(ResponderOnWire, FollowsTheAddressesOfItsInterface) {
    ASSERT_TRUE(responder->Start());
    EXPECT_EQ(hear(), "SRV:I TXT A AAAA AAAA ");
    eth.Change("addr delete 10.7.0.1/24");
    // Only the lost address is taken back. The announcement that follows carries the remaining
    // ones.
    EXPECT_EQ(hear(), "-A ");
    EXPECT_EQ(hear(), "SRV:I TXT AAAA AAAA ");
    eth.Change("addr add 10.7.0.9/24");
    EXPECT_EQ(hear(), "SRV:I TXT A AAAA AAAA ");
    EXPECT_EQ(responder->Addresses().front().Text(), "10.7.0.9");
}

TEST_P(ResponderOnWire, IsFoundByBrowserAndResolver) {
    const Operational fabric{0xab, 0xcd};
    ASSERT_TRUE(responder->Advertise({}, {fabric}));
    ASSERT_TRUE(responder->Start());
    const auto at = Resolver{"eth0"}.Resolve(real, fabric);
    ASSERT_TRUE(at) << at.error();
    EXPECT_EQ(at->Text(), "[fd07::1]:5540");
    std::vector<Instance> found;
    while (found.empty() && !real.Ended()) {
        found = *Browser{"eth0"}.Browse(real, std::chrono::milliseconds(200), {OperationalType});
    }
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found.front().Label(), "00000000000000AB-00000000000000CD");
    EXPECT_EQ(found.front().Addrs.size(), 3);
}

// Some answer everybody, whoever asked.
TEST_P(ResponderOnWire, ResolverHearsWhatIsSaidToEverybody) {
    const Operational fabric{0xab, 0xcd};
    const Name host{"H", "local"};
    Bytes server{0, 0, 0, 0, 0, 80};
    host.AppendTo(server);
    const auto answer = Response{
        0,
        {},
        {{fabric.InstanceName(), TypeSRV, ClassIN, 120, server},
         Address(host, *net::Address::Parse("fd07::9"))},
        {}}.Marshal();
    // The responder isn't started in this test, so the only answer comes from here. The
    // neighbour's socket is already open, so a question sent before this thread runs waits in it.
    const Thread other("other", [&] {
        Bytes buffer(9000);
        if (neighbour->Receive(real, buffer)) static_cast<void>(neighbour->Send(answer, group));
    });
    const auto at = Resolver{"eth0"}.Resolve(real, fabric);
    ASSERT_TRUE(at) << at.error();
    EXPECT_EQ(at->Text(), "[fd07::9]:80");
}

TEST(Responder, NeedsAnInterfaceToStart) {
    kit::FakeClock clock;
    std::string logged;
    ResponderConfig config;
    config.Node.Instance = "I";
    config.Node.Host = "H";
    config.Interface = "eth0";
    config.Logf = [&](const std::string& line) { logged += line + "\n"; };
    const auto responder = std::move(*Responder::New(clock, config));
    EXPECT_EQ(kit::Show(responder->Start()), "mdns: could not listen on IPv4 or IPv6");
    // Both families fail, yet the missing interface is logged once.
    EXPECT_EQ(logged, "mdns: no network interface eth0\n");
    // The largest value in 12 bits is 4095, so this is the first one refused, already by New.
    config.Node.Discriminator = 4096;
    EXPECT_EQ(Responder::New(clock, config).error().Text(), "mdns: discriminator is 12 bits");
}

}  // namespace
}  // namespace tarnwel::mdns
