/*
 * Compares interfaces as single lines of text, so that one comparison covers flags, hardware
 * address and addresses together. The first test reads the list around a change to a test
 * interface. The second makes a series of changes and, after each, lets the watch's signal tell it
 * when to look again.
 */
#include "platform/net/interfaces.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "tests/kit/interface.h"
#include "tests/kit/octets.h"

namespace tarnwel::net {
namespace {

std::string describe(const Interface& interface) {
    std::string text = interface.Name;
    if (interface.Up) text += interface.Linked ? " up" : " unplugged";
    if (interface.Loopback) text += " loopback";
    if (interface.PointToPoint) text += " point";
    if (interface.Multicast) text += " multicast";
    // The number is the length of the hardware address: 6 octets for eth0, and 0 for lo, whose
    // address is cleared when it is read.
    text += Format(" {}", interface.HardwareAddress.size());
    for (const auto& [base, bits] : interface.Addresses)
        text += Format(" {}/{}", base.Text(), bits);
    return text;
}

// The interface as it is now, or nothing.
std::string look(const std::string& name) {
    const auto all = Interfaces();
    EXPECT_TRUE(all) << all.error();
    for (const auto& one : *all) {
        if (one.Name == name) return describe(one);
    }
    return "";
}

TEST(Interfaces, InTheSystemsOrder) {
    const kit::Interface eth("eth0");
    EXPECT_EQ(Interfaces()->front().Name, "lo");
    EXPECT_EQ(look("lo"), "lo up loopback multicast 0 127.0.0.1/8 ::1/128");
    EXPECT_EQ(look("eth0"), "eth0 up multicast 6 10.7.0.1/24 fd07::1/64 fe80::7%eth0/64");
    eth.Change("addr add fd07::2/64");  // the kernel still checks whether another host has it
    EXPECT_EQ(look("eth0"), "eth0 up multicast 6 10.7.0.1/24 fd07::1/64 fe80::7%eth0/64");
    EXPECT_EQ(InterfaceIndex("eth0"), eth.Index);
    EXPECT_EQ(InterfaceIndex("eth1"), 0);
}

TEST(Interfaces, WatchReportsEveryChange) {
    const kit::Interface eth("eth0");
    SystemClock clock;
    const auto context = Context::Root(clock);
    Signal changed;
    const auto watch = InterfaceWatch::Start(context, [&] { changed.Set(); });
    ASSERT_TRUE(watch) << watch.error();
    // Looks before it waits, because the change may be visible already, and again after each
    // signal, because one command can arrive as several changes. The 20 seconds are for the whole
    // loop, not for each wait.
    const auto waitFor = [&](const std::string& want) {
        const Scope limited(context, std::chrono::seconds(20));
        while (look("eth0") != want) {
            if (!changed.Wait(limited)) return false;
        }
        return true;
    };
    eth.Change("addr delete 10.7.0.1/24");
    EXPECT_TRUE(waitFor("eth0 up multicast 6 fd07::1/64 fe80::7%eth0/64"));
    eth.Change("addr add 10.8.0.1/16");
    EXPECT_TRUE(waitFor("eth0 up multicast 6 10.8.0.1/16 fd07::1/64 fe80::7%eth0/64"));
    eth.PlugCable(false);
    EXPECT_TRUE(waitFor("eth0 unplugged multicast 6 10.8.0.1/16 fd07::1/64 fe80::7%eth0/64"));
    eth.Change("link set down");
    // The kernel removes the IPv6 addresses when the interface goes down but keeps the IPv4 one.
    // Without Up, neither "up" nor "unplugged" is printed.
    EXPECT_TRUE(waitFor("eth0 multicast 6 10.8.0.1/16"));
}

}  // namespace
}  // namespace tarnwel::net
