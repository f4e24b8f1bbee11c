/*
 * Tests which network interface is picked and what is derived from it: its ID, the page's address
 * and the successor when it fails. Most cases work on real interfaces, made through kit::Interface
 * or the ip command, whose addresses and routes they change before asking again. They count on a
 * system with no other usable interface, as the first expectation is that nothing is found.
 * Waiting is tested on the system clock with a short limit, and the 10 s before a change of
 * interface on a fake clock.
 */
#include "cmd/tarnwel-server/network.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "base/text.h"
#include "base/thread.h"
#include "tests/kit/clock.h"
#include "tests/kit/interface.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

TEST(Interface, IsAwaitedUntilItHasAnAddress) {
    SystemClock clock;
    const auto root = Context::Root(clock);
    EXPECT_EQ(pickInterface("").error().Text(), "no usable network interface; pass -iface");
    EXPECT_EQ(pickInterface("eth7").error().Text(), "no such network interface: eth7");
    const Logf quiet = [](const std::string&) {};
    // An unknown name fails at once. The context has no deadline, so waiting for the name to
    // appear would hang the test.
    EXPECT_FALSE(awaitInterface(root, "eth7", quiet));

    const kit::Interface eth("eth0");
    EXPECT_EQ(pickInterface("")->Name, "eth0");
    eth.Change("addr flush");
    std::string log;
    // The log function doubles as the hook: awaitInterface logs when it starts to wait, so the
    // addresses added here arrive during the wait. Comparing the whole log below also shows that
    // the line is written once.
    const auto found = awaitInterface(root, "", [&](const std::string& line) {
        log += line;
        eth.Change("addr add fd07::3/64 nodad");  // IPv6 alone isn't enough
        eth.Change("addr add 10.7.0.3/24");
    });
    ASSERT_TRUE(found) << found.error();
    EXPECT_EQ(found->Name, "eth0");
    EXPECT_EQ(log,
              "waiting for a network interface with an IPv4 address; if there is only IPv6, "
              "choose one with -iface");

    eth.Change("addr flush");
    // eth0 exists but has no address, so this call does wait, until the 20 ms are over.
    const Scope limited(root, std::chrono::milliseconds(20));
    EXPECT_TRUE(Is(awaitInterface(limited, "eth0", quiet).error(), ErrTimeout));
}

// The interface that takes over from eth0 after this change.
std::string successorAfter(const std::function<void()>& change) {
    kit::FakeClock clock;
    Result<std::string> other = "";
    // awaitOtherInterface blocks, so it runs on a thread of its own while this one makes the
    // change and moves the clock.
    Thread follower("follower", [&] { other = awaitOtherInterface(Context::Root(clock), "eth0"); });
    change();
    // The timer has to be set before the clock moves. Time that passed earlier wouldn't count
    // towards the 10 s, and the follower would wait forever.
    clock.AwaitTimer(std::chrono::seconds(10));
    clock.Advance(std::chrono::seconds(10));
    // The follower writes `other`, so it may be read only after the join.
    follower.Join();
    return kit::Show(other);
}

TEST(Interface, AnotherOneTakesOver) {
    const kit::Interface ethernet("eth0");
    const kit::Interface wifi("wlan0");
    // Without an address wlan0 is no candidate yet; it becomes one only through the change.
    wifi.Change("addr flush");
    const auto successor = successorAfter([&] {
        ethernet.Change("link set down");  // both are down: it waits for either
        wifi.Change("addr add 10.7.0.3/24");
    });
    EXPECT_EQ(successor, "wlan0");
}

TEST(Interface, TheOneWithTheDefaultRouteTakesOver) {
    const kit::Interface cameras("eth0");
    const kit::Interface home("eth1");
    // A default route needs a gateway within reach, so eth1 first moves to the network of
    // 10.8.0.1.
    home.Change("addr flush");
    home.Change("addr add 10.8.0.3/24");
    EXPECT_EQ(pickInterface("")->Name, "eth0") << "none has it";
    EXPECT_EQ(successorAfter([&] { home.Change("route add default via 10.8.0.1"); }), "eth1");
    EXPECT_EQ(pickInterface("")->Name, "eth1");
}

TEST(Interface, TheOneOfTheHomesPhonesIsTaken) {
    const struct {
        const char* name;
        std::vector<const char*> first;  // how eth0 is set up; the system lists it first
        std::vector<const char*> second;
        const char* picked;
        const char* afterFirst;  // what a program on eth0 changes to
        const char* afterSecond;
    } cases[] = {
        {"the home's router",
         {"addr add 203.0.113.9/24", "route add default via 203.0.113.1"},
         {"addr add 10.8.0.1/24"},
         "eth1",
         "eth1",
         "none"},
        {"a modem in reserve",
         {"addr add 10.7.0.3/24", "route add default via 10.7.0.1"},
         {"addr add 10.8.0.3/24", "route add default via 10.8.0.1 metric 700"},
         "eth0",
         "none",
         "eth0"},
        {"Ethernet and Wi-Fi",
         {"addr add 10.7.0.3/24", "route add default via 10.7.0.1"},
         {"addr add 10.7.0.4/24", "route add default via 10.7.0.1 metric 700"},
         "eth0",
         "none",
         "none"},
    };
    for (const auto& c : cases) {
        const kit::Interface first("eth0");
        const kit::Interface second("eth1");
        // A new kit::Interface already has an address, which would blur the cases.
        first.Change("addr flush");
        second.Change("addr flush");
        for (const auto* change : c.first) first.Change(change);
        for (const auto* change : c.second) second.Change(change);
        EXPECT_EQ(pickInterface("")->Name, c.picked) << c.name;
        EXPECT_EQ(findOther("eth0").value_or("none"), c.afterFirst) << c.name;
        EXPECT_EQ(findOther("eth1").value_or("none"), c.afterSecond) << c.name;
    }
}

TEST(Interface, OfAVpnIsTakenLast) {
    if (std::system("ip tuntap add tap0 mode tap") != 0) GTEST_SKIP() << "needs /dev/net/tun";
    ASSERT_EQ(std::system("ip link set tap0 up && ip addr add 10.9.0.2/24 dev tap0 && "
                          "ip route add default dev tap0"),
              0);
    EXPECT_EQ(pickInterface("")->Name, "tap0");
    {
        // eth0 has no default route and tap0 has one, yet eth0 wins: the kind counts before the
        // route.
        const kit::Interface home("eth0");
        EXPECT_EQ(pickInterface("")->Name, "eth0");
    }
    // This device was made with the ip command, so no destructor removes it, and later tests would
    // find it usable.
    EXPECT_EQ(std::system("ip link delete tap0"), 0);
}

TEST(Interface, OfContainersIsTakenOnlyByName) {
    const struct {
        const char* name;
        bool picked;
    } cases[] = {
        {"docker0", false},  {"br-3f2a9c01be47", false}, {"veth5a1c", false}, {"virbr0", false},
        {"podman0", false},  {"cni-podman0", false},     {"lxcbr0", false},   {"lxdbr0", false},
        {"incusbr0", false}, {"vboxnet0", false},        {"br0", true},       {"br-lan", true},
        {"br-cafe", true},
    };
    for (const auto& c : cases) {
        // It is the only candidate, so an empty name yields either this one or nothing. The prefix
        // "br-" alone doesn't rule a bridge out: br-lan and br-cafe are picked, the one with
        // twelve hex digits isn't.
        const kit::Interface only(c.name);
        EXPECT_EQ(pickInterface("").has_value(), c.picked) << c.name;
        EXPECT_TRUE(pickInterface(c.name)) << c.name;
    }
}

TEST(Interface, GivesAnID) {
    net::Interface interface;
    EXPECT_EQ(macID(interface), "");
    interface.HardwareAddress = {2, 0x42, 0xAC, 0x11, 0, 2};
    EXPECT_EQ(macID(interface), "0242AC110002");
    // An address that is zero after its first byte tells no two machines apart, so it gives no ID.
    interface.HardwareAddress = {2, 0, 0, 0, 0, 0};
    EXPECT_EQ(macID(interface), "");
}

TEST(Where, FollowsTheAddressOfThePage) {
    const kit::Interface eth("eth0");
    eth.Change("addr add 169.254.7.1/16");
    const struct {
        const char* address;
        const char* want;
    } cases[] = {
        {":8750", "[10.7.0.1]:8750"},      {"0.0.0.0:8750", "[10.7.0.1]:8750"},
        {"[::]:8750", "[10.7.0.1]:8750"},  {"192.168.1.5:80", "[192.168.1.5]:80"},
        {"[fd07::1]:80", "[fd07::1]:80"},  {"box.test:80", "[box.test]:80"},
        {"box.test:http", "[box.test]:0"}, {"", "[10.7.0.1]:0"},
        {"fd07::1", "[10.7.0.1]:0"},
    };
    for (const auto& c : cases) {
        const auto where = whereFunc(c.address, [] { return "ab"; })();
        // The brackets come from ListText, not from IPv6 notation. An empty or wildcard host
        // becomes the interface's IPv4 address, while a given host is kept. A port that isn't a
        // number gives 0, and so does "fd07::1", which has no port and is treated as if no host
        // were given.
        EXPECT_EQ(Format("{}:{}", ListText(where.Addresses), where.WebPort), c.want) << c.address;
        EXPECT_EQ(where.WebCert, "ab");
        EXPECT_FALSE(where.Host.empty());
    }
}

TEST(PageAddress, IsOneThatAnotherComputerCanOpen) {
    // The IPv6 address is listed first on purpose: a page for the whole network must still be
    // shown with the IPv4 one.
    const net::Interface lan{.Name = "eth0",
                             .Addresses = {{*net::Address::Parse("fd07::3"), 64},
                                           {*net::Address::Parse("10.7.0.3"), 24}}};
    const std::pair<const char*, const char*> cases[] = {
        {":8750", "http://10.7.0.3:8750"},
        {"0.0.0.0:80", "http://10.7.0.3:80"},
        {"[fd07::3]:8750", "http://[fd07::3]:8750"},
        {"127.0.0.1:8750", "http://127.0.0.1:8750"},
    };
    for (const auto& [page, want] : cases) {
        EXPECT_EQ(pageAddress(*net::Endpoint::Parse(page), lan), want);
    }
    EXPECT_EQ(pageAddress(*net::Endpoint::Parse(":8750"), {}), "");
}

}  // namespace
}  // namespace tarnwel
