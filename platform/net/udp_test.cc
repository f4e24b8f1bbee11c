/*
 * Checks UDP sockets against the real network stack, on loopback and on interfaces made for a
 * test. The fixture's receive() turns a datagram and its path into one line of text, or gives the
 * error's text, and keeps the sender in `from` for checks and answers. Limits of a Receive follow
 * a fake clock, but waits in Send take real time, so the burst tests slow down loopback with tc.
 * Those tests change the whole machine's lo and need the right to do so, and several tests use
 * fixed ports.
 */
#include "platform/net/udp.h"

#include <gtest/gtest.h>

#include <array>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "base/thread.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/interface.h"
#include "tests/kit/octets.h"

namespace tarnwel::net {
namespace {

using std::chrono::seconds;

std::unique_ptr<UdpSocket> openUdp(const UdpOptions& options) {
    auto socket = UdpSocket::Open(options);
    EXPECT_TRUE(socket) << socket.error();
    return std::move(*socket);
}

class Udp : public testing::Test {
protected:
    // The datagram and where it arrived, or the error.
    std::string receive(UdpSocket& socket, const Context& limit, size_t room = 100) {
        Bytes buffer(room);
        const auto datagram = socket.Receive(limit, buffer);
        if (!datagram) return datagram.error().Text();
        // Changes only on success, so after an error it still names the sender before.
        from = datagram->From;
        return Format("{} to {} on {}", AsText(ByteView(buffer).first(datagram->Length)),
                      datagram->To.Text(), datagram->Interface);
    }
    std::string receive(UdpSocket& socket) { return receive(socket, context); }

    kit::FakeClock clock;
    Context context = Context::Root(clock);
    Endpoint from;
};

TEST_F(Udp, ASocketWithAPeerReceivesOnlyFromItAndOutlivesItsAbsence) {
    const Endpoint camera{Address::Loopback4(), 2018};
    const auto ours = openUdp({.Bind = {Address::Any4(), 0}, .Peer = camera});
    // The bind was to a wildcard; connecting to the peer has replaced it with the address on that
    // route.
    EXPECT_EQ(ours->Local().Host, Address::Loopback4());
    // The port is closed, so the system answers with a refusal that stays in the socket. The next
    // Send meets it and has to send all the same.
    ASSERT_TRUE(ours->Send(AsBytes("nobody is there"), camera));

    const auto peer = openUdp({.Bind = camera});
    ASSERT_TRUE(ours->Send(AsBytes("again"), camera));
    // Interface 1 is loopback on Linux.
    EXPECT_EQ(receive(*peer), "again to 127.0.0.1 on 1");

    // Goes out before the real answer, so if the socket took it, the check below would see it
    // first.
    ASSERT_TRUE(openUdp({.Bind = {Address::Any4(), 0}})->Send(AsBytes("stranger"), ours->Local()));
    ASSERT_TRUE(peer->Send(AsBytes("answer"), ours->Local()));
    EXPECT_EQ(receive(*ours), "answer to 127.0.0.1 on 1");
}

TEST_F(Udp, AnAnswerLeavesFromTheAddressThatWasAsked) {
    const auto server = openUdp({.Bind = {Address::Any6(), 5540}, .BothFamilies = true});
    const auto client = openUdp({.Bind = {Address::Any4(), 0}});
    const auto asked = *Address::Parse("127.0.0.2");
    ASSERT_TRUE(client->Send(AsBytes("question"), {asked, 5540}));
    EXPECT_EQ(receive(*server), "question to 127.0.0.2 on 1");

    // A copy, since each receive in the loop overwrites `from`.
    const auto back = from;
    const auto gone = *Address::Parse("192.0.2.1");
    // Four cases: the address that was asked, another of ours, one that isn't ours, so the first
    // try fails, and a group, which Send doesn't try as a source. In the last two the system
    // chooses, and for this client it takes 127.0.0.1.
    for (const auto& source : {asked, Address::Loopback4(), gone, *Address::Parse("224.0.0.251")}) {
        ASSERT_TRUE(server->Send(AsBytes("answer"), back, source));
        EXPECT_EQ(receive(*client), "answer to 127.0.0.1 on 1");
        EXPECT_EQ(from.Host, source == asked ? asked : Address::Loopback4()) << source.Text();
    }
}

TEST_F(Udp, OnePortForBothFamilies) {
    const auto server = openUdp({.Bind = {Address::Any6(), 5540}, .BothFamilies = true});
    const auto client4 = openUdp({.Bind = {Address::Any4(), 0}});
    const auto client6 = openUdp({.Bind = {Address::Any6(), 0}});
    ASSERT_TRUE(client4->Send(AsBytes("four"), {Address::Loopback4(), 5540}));
    EXPECT_EQ(receive(*server), "four to 127.0.0.1 on 1");
    // An IPv4 sender must appear as plain IPv4, although the server's socket is an IPv6 one. The
    // answer to `from` then shows that the way back works too.
    EXPECT_EQ(from.Text(), Format("127.0.0.1:{}", client4->Local().Port));
    ASSERT_TRUE(server->Send(AsBytes("back"), from));
    EXPECT_EQ(receive(*client4), "back to 127.0.0.1 on 1");
    ASSERT_TRUE(client6->Send(AsBytes("six"), {Address::Loopback6(), 5540}));
    EXPECT_EQ(receive(*server), "six to ::1 on 1");
    ASSERT_TRUE(client6->Send(AsBytes("too long"), {Address::Loopback6(), 5540}));
    // With room for 3 of the 8 octets, the datagram is cut and the length says 3.
    EXPECT_EQ(receive(*server, context, 3), "too to ::1 on 1");
}

TEST_F(Udp, SignalsDoNotEndAReceive) {
    // SIGUSR1 would end the process by default. With an empty handler, it only interrupts the
    // system call.
    ASSERT_NE(std::signal(SIGUSR1, [](int) {}), SIG_ERR);
    const auto socket = openUdp({.Bind = {Address::Loopback4(), 0}});
    // The capture is evaluated here, on the test's own thread, so the signals hit the one that
    // receives.
    const Thread other("other", [&, reader = pthread_self()] {
        for (int i = 0; i < 10; i++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            pthread_kill(reader, SIGUSR1);
        }
        EXPECT_TRUE(socket->Send(AsBytes("at last"), socket->Local()));
    });
    EXPECT_EQ(receive(*socket), "at last to 127.0.0.1 on 1");
}

TEST_F(Udp, PortInUse) {
    const auto first = openUdp({.Bind = {Address::Any6(), 5540}, .BothFamilies = true});
    const auto second = UdpSocket::Open({.Bind = {Address::Any6(), 5540}, .BothFamilies = true});
    ASSERT_FALSE(second);
    EXPECT_TRUE(Is(second.error(), ErrAddressInUse));
    EXPECT_EQ(second.error().Text(), "[::]:5540: address already in use");
    // Close alone gives the port back, though the object lives on.
    first->Close();
    EXPECT_TRUE(UdpSocket::Open({.Bind = {Address::Any6(), 5540}, .BothFamilies = true}));
}

TEST_F(Udp, SharedPortsAllGetMulticastOfTheirOwnGroups) {
    const kit::Interface eth("eth0");
    const struct {
        Address any;
        const char* group;
        const char* other;
    } families[] = {
        {Address::Any4(), "224.0.0.251", "224.0.0.252"},
        {Address::Any6(), "ff02::fb", "ff02::fc"},
    };
    for (const auto& family : families) {
        const UdpOptions options{.Bind = {family.any, 5353}, .Share = true, .Hops = 255};
        const auto group = Address::Parse(family.group)->WithZone(eth.Index);
        // Only the second socket joins this group. The system then takes in its datagrams for the
        // whole machine, and the first socket must still not get them.
        const auto other = Address::Parse(family.other)->WithZone(eth.Index);
        const auto one = openUdp(options);
        const auto two = openUdp(options);
        ASSERT_TRUE(one->Join(group, eth.Index));
        ASSERT_TRUE(two->Join(group, eth.Index));
        ASSERT_TRUE(two->Join(other, eth.Index));
        ASSERT_TRUE(one->SetMulticast(eth.Index, 255));
        // Sent before "hello", so a first socket that wrongly heard it would return it first.
        EXPECT_EQ(kit::Show(one->Send(AsBytes("other"), {other, 5353})), "ok");
        ASSERT_TRUE(one->Send(AsBytes("hello"), {group, 5353}));
        // The sender itself is a member, and it gets its own datagram back.
        EXPECT_EQ(receive(*one), Format("hello to {} on {}", family.group, eth.Index));
        EXPECT_EQ(receive(*two), Format("other to {} on {}", family.other, eth.Index));
        EXPECT_EQ(receive(*two), Format("hello to {} on {}", family.group, eth.Index));
        ASSERT_TRUE(two->Leave(group, eth.Index));
        // The membership is gone, so leaving once more is an error.
        EXPECT_FALSE(two->Leave(group, eth.Index));
    }
}

TEST_F(Udp, ReceiveEndsWithItsContextOrTheSocket) {
    const auto socket = openUdp({.Bind = {Address::Loopback4(), 0}});
    const Scope limited(context, seconds(5));
    // Starts a Receive on a thread, causes the event that should end it, and returns what the
    // Receive gave.
    const auto endOf = [&](const Context& limit, const std::function<void()>& end) {
        std::string got;
        Thread reader("reader", [&] { got = receive(*socket, limit); });
        std::this_thread::sleep_for(std::chrono::milliseconds(5));  // by then it waits, mostly
        end();
        reader.Join();
        return got;
    };
    EXPECT_EQ(endOf(limited, [&] { clock.Advance(seconds(5)); }), "time limit exceeded");
    // This context has no limit, so only the Close can end the wait.
    EXPECT_EQ(endOf(context, [&] { socket->Close(); }), "closed");
    EXPECT_EQ(kit::Show(socket->Send(AsBytes("late"), {Address::Loopback4(), 9})), "closed");
}

TEST_F(Udp, WhatTheSystemHasNoRoomForIsLost) {
    const kit::Interface cable("cable");
    const auto socket = openUdp({.Bind = {Address::Any4(), 0}});
    // These wait in the system, since no host is at the cable's other end.
    for (const uint8_t host : {2, 3, 4}) {
        const Endpoint absent{Address::FromOctets(Bytes{10, 7, 0, host}), 5540};
        // Each host is sent 200 times 1200, or 240,000 octets. The socket has no SendTimeout, so
        // Send must report success even when the datagram found no room.
        for (int i = 0; i < 200; i++) ASSERT_EQ(kit::Show(socket->Send(Bytes(1200), absent)), "ok");
    }
}

TEST_F(Udp, ABurstWaitsForRoomButNotForANetworkThatIsTooSlow) {
    const auto shape = [](const std::string& how) {
        return std::system(("tc qdisc " + how).c_str()) == 0;
    };
    const auto receiver = openUdp({.Bind = {Address::Loopback4(), 0}});
    const Bytes datagram(1200, 7);
    // Sends 50 datagrams in a row and counts the failures. The small send buffer holds only a few
    // of them, so it fills long before tc's queue of 1 MB does.
    const auto burst = [&](Duration timeout) {
        const auto sender = openUdp(
            {.Bind = {Address::Loopback4(), 0}, .SendBuffer = 8 << 10, .SendTimeout = timeout});
        int failed = 0;
        for (int i = 0; i < 50; i++) failed += sender->Send(datagram, receiver->Local()) ? 0 : 1;
        return failed;
    };

    // The burst is 60,000 octets or 480,000 bits, which takes about 0.1 s at this rate.
    ASSERT_TRUE(shape("add dev lo root tbf rate 5mbit burst 2k limit 1m"));
    EXPECT_EQ(burst(kit::Patience), 0);
    // The datagrams arrive in real time, so the fake clock can't limit this wait. That all 50
    // arrive shows that none was lost unreported.
    SystemClock realTime;
    const Scope patient(Context::Root(realTime), kit::Patience);
    Bytes buffer(datagram.size());
    for (int i = 0; i < 50; i++) EXPECT_TRUE(receiver->Receive(patient, buffer)) << i;

    ASSERT_TRUE(shape("replace dev lo root tbf rate 1kbit burst 2k limit 1m"));
    // One datagram has 9600 bits and takes nearly 10 s here. The first wait that runs out uses up
    // the 20 ms, and the sends after it fail without a wait of their own for 200 ms.
    EXPECT_GT(burst(std::chrono::milliseconds(20)), 30);
    // Here each wait alone would be short enough.
    ASSERT_TRUE(shape("replace dev lo root tbf rate 1mbit burst 2k limit 1m"));
    // A datagram leaves about every 10 ms, but the whole burst needs about 0.5 s. The waits
    // together may take 100 ms, so the later part fails.
    EXPECT_GT(burst(std::chrono::milliseconds(100)), 10);
    ASSERT_TRUE(shape("del dev lo root"));
}

// A camera's key frames come each second, and each may need a short wait.
TEST_F(Udp, ABurstThatWaitedTakesNothingFromTheNext) {
    constexpr auto timeout = std::chrono::milliseconds(500);
    const auto receiver = openUdp({.Bind = {Address::Loopback4(), 0}});
    const auto sender =
        openUdp({.Bind = {Address::Loopback4(), 0}, .SendBuffer = 8 << 10, .SendTimeout = timeout});
    ASSERT_EQ(std::system("tc qdisc add dev lo root tbf rate 20mbit burst 2k limit 1m"), 0);
    for (int i = 0; i < 100; i++) {
        // The first 50 take about 25 ms at 20 Mbit/s. After the sleep, the 500 ms of the first
        // burst are over, so the rest only succeeds if its first wait begins a new burst. It does,
        // as a whole timeout has passed since the last wait ended.
        if (i == 50) std::this_thread::sleep_for(timeout);
        EXPECT_EQ(kit::Show(sender->Send(Bytes(1200), receiver->Local())), "ok") << i;
    }
    ASSERT_EQ(std::system("tc qdisc del dev lo root"), 0);
}

}  // namespace
}  // namespace tarnwel::net
