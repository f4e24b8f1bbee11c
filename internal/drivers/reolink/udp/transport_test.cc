/*
 * Tests DialUDP, FindUDP and the Stream over real loopback sockets, with the test in the camera's
 * part. A dial runs on its own thread, because it blocks until the test answers. hearCall has to
 * come before an answer: it learns the caller's id and address, which answer and send use. The
 * transport's timers follow a fake clock that the tests advance, while waits on the test's own
 * sockets are limited by a real one.
 */
#include "internal/drivers/reolink/udp/transport.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "internal/drivers/reolink/udp/link.h"
#include "platform/net/udp.h"
#include "platform/xml/xml.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"
#include "tests/kit/threads.h"

namespace tarnwel::reolink::udp {
namespace {

using namespace std::chrono_literals;
using kit::Show;

constexpr std::string_view uid = "95270000ABCDEFGH";

net::Address address(std::string_view text) { return net::Address::Parse(text).value(); }

std::unique_ptr<net::UdpSocket> socketAt(std::string_view host, uint16_t port) {
    return net::UdpSocket::Open({.Bind = {address(host), port}}).value();
}

// The test acts as the camera on loopback. It gets calls on port 2015 and answers from another
// port.
class Transport : public testing::Test {
protected:
    // Ends a call still going on in the caller thread if a test stops early.
    ~Transport() override { context.Cancel(); }

    void dial() {
        caller = Thread("caller", [this] { dialed = DialUDP(context, address("127.0.0.2"), uid); });
    }
    void open() {
        dial();
        hearCall();
        answer(*camera, self, 0);
        ASSERT_EQ(outcome(), "ok");
        stream = *std::move(dialed);
    }
    std::string outcome() {
        caller.Join();
        return dialed ? "ok" : dialed.error().Text();
    }

    // A Data's payload points into buffer, so it's good until the next hear. The sender becomes
    // the target of send.
    Packet hear(net::UdpSocket& socket) {
        const auto datagram = socket.Receive(patience, buffer).value();
        client = datagram.From;
        return Decode(ByteView(buffer).first(datagram.Length)).value();
    }
    std::string hearCall() {
        const auto call = std::get<Negotiation>(hear(*listener)).Body;
        self = std::stoi(xml::Parse(call)->TextOf("C2D_C/cid"));
        return call;
    }
    void answer(net::UdpSocket& from, int32_t to, int response) {
        send(from, Negotiation{9, Format("<P2P><D2C_C_R><rsp>{}</rsp><cid>{}</cid><did>80</did>"
                                         "</D2C_C_R></P2P>",
                                         response, to)});
    }
    void send(net::UdpSocket& from, const auto& packet) {
        EXPECT_TRUE(from.Send(Encode(packet), client));
    }
    std::string read(const Context& limit) {
        uint8_t octet = 0;
        const auto count = stream->Read(limit, {&octet, 1});
        return count ? std::string(1, static_cast<char>(octet)) : count.error().Text();
    }

    SystemClock realClock;
    Scope patience{Context::Root(realClock), kit::Patience};
    kit::FakeClock clock;
    Scope context{Context::Root(clock)};
    const std::unique_ptr<net::UdpSocket> listener = socketAt("0.0.0.0", 2015);
    const std::unique_ptr<net::UdpSocket> camera = socketAt("127.0.0.2", 0);
    const std::unique_ptr<net::UdpSocket> stranger = socketAt("127.1.0.3", 0);
    Bytes buffer = Bytes(2048);
    net::Endpoint client;
    int32_t self = 0;
    Result<std::unique_ptr<Stream>> dialed;
    std::unique_ptr<Stream> stream;
    Thread caller;
};

TEST_F(Transport, RepeatsItsCallUntilItsCameraAnswers) {
    dial();
    const auto call = hearCall();
    EXPECT_EQ(call,
              Format("<P2P>\n<C2D_C>\n<uid>95270000ABCDEFGH</uid>\n<cli>\n<port>{}</port>\n"
                     "</cli>\n<cid>{}</cid>\n<mtu>1350</mtu>\n<debug>false</debug>\n<p>MAC</p>\n"
                     "</C2D_C>\n</P2P>\n",
                     client.Port, self));
    // The timer must be set before the clock moves, or the advance would come too early to end the
    // attempt.
    clock.AwaitTimer(500ms);
    clock.Advance(500ms);
    EXPECT_EQ(hearCall(), call);
    // Success from the wrong host and success for another id must both be passed over; either
    // would make the outcome ok. Only the camera's refusal ends the dial.
    answer(*stranger, self, 0);
    answer(*camera, self ^ 1, 0);
    answer(*camera, self, -3);
    EXPECT_EQ(outcome(), "reolink: the camera turned the connection down (-3)");
}

TEST_F(Transport, StopsCallingWhenItsContextEnds) {
    dial();
    hearCall();
    context.Cancel();
    EXPECT_EQ(outcome(),
              "reolink: no answer from the camera over UDP (is the UID right, and is the camera "
              "awake?): cancelled");
}

TEST_F(Transport, FailsWithoutAThreadForTheConnection) {
    dial();
    hearCall();
    // The caller thread runs already when threads are barred, so it's the connection's receiver
    // that can't start.
    kit::WithoutThreads([&] {
        answer(*camera, self, 0);
        EXPECT_EQ(outcome(),
                  "reolink: can't listen to the camera: Resource temporarily unavailable");
    });
}

TEST_F(Transport, FindsACameraByBroadcast) {
    Result<Found> found;
    caller = Thread("caller", [&] {
        // The /8 is the network that leads to the listener. The stranger is inside it, so just the
        // list of strangers rules it out.
        found = FindUDP(context, {{address("10.9.0.1"), 24}, {address("127.0.0.1"), 8}}, uid,
                        {address("127.1.0.3")});
    });
    hearCall();
    answer(*stranger, self, 0);
    answer(*camera, self, -3);
    answer(*camera, self, 0);
    caller.Join();
    ASSERT_TRUE(found) << found.error();
    EXPECT_EQ(found->Address.Text(), "127.0.0.2");
}

TEST_F(Transport, SaysWhyItCannotCall) {
    const auto find = [&](const std::vector<net::Prefix>& networks, std::string_view label) {
        return FindUDP(context, networks, label).error().Text();
    };
    const net::Prefix away{address("10.9.0.1"), 24};
    // A /31, a /7 and an IPv6 network give no broadcast address, so no host is left to call.
    EXPECT_EQ(find({{away.Base, 31}, {away.Base, 7}, {address("fd00::1"), 16}}, uid),
              "reolink: no home network to look for the camera on");
    EXPECT_TRUE(find({away}, uid).starts_with("reolink: can't reach the camera: 10.9.0.255:2018"));
    // Ten characters pass the length test, so this one fails on its characters; the next has
    // seven, one too few.
    EXPECT_EQ(find({away}, "9527</uid>"), "reolink: the UID has only letters and digits");
    EXPECT_TRUE(find({away}, "9527000").starts_with("reolink: the UID is the 16 or so"));
}

TEST_F(Transport, ReadsAllDataFromBeforeTheCamerasGoodbye) {
    open();
    context.Cancel();  // doesn't affect the stream
    EXPECT_EQ(read(Scope(patience, 0s)), "time limit exceeded");
    EXPECT_TRUE(stream->Write(patience, AsBytes("hello")));
    const auto hello = std::get<Data>(hear(*camera));
    EXPECT_EQ(Format("{} {}", hello.Receiver, AsText(hello.Payload)), "80 hello");

    // Has the same number as the camera's first packet: had it been taken, the read would give x.
    send(*stranger, Data{self, 0, AsBytes("x")});
    send(*camera, Data{self, 1, AsBytes("b")});
    send(*camera, Data{self, 0, AsBytes("a")});
    EXPECT_EQ(read(patience), "a");
    send(*camera, Negotiation{1, "<P2P><D2C_DISC/></P2P>"});
    // The receiver thread handles the goodbye in its own time, and an empty write shows when the
    // failure is set. The Close after it then can't replace that error.
    EXPECT_TRUE(kit::Eventually([&] { return !stream->Write(patience, {}); }));
    stream->Close();
    EXPECT_EQ(read(patience), "b");
    EXPECT_EQ(read(patience), "reolink: the camera ended the connection");
}

TEST_F(Transport, WakesItsReaderWhenTheCameraHasDied) {
    open();
    // Exactly 10 s of silence is still allowed: this tick sends its acknowledgement, and a tick 10
    // ms later fails.
    clock.Advance(10s);
    EXPECT_TRUE(std::holds_alternative<Ack>(hear(*camera)));
    EXPECT_TRUE(stream->Write(patience, {}));
    const Thread time("time", [&] { clock.Advance(10ms); });
    EXPECT_EQ(read(patience), "reolink: the camera stopped answering");
}

TEST_F(Transport, SaysGoodbyeOnce) {
    open();
    {
        const Thread closer("closer", [&] { stream->Close(); });
        EXPECT_EQ(read(patience), "closed");
    }
    // This would bring acknowledgements if the ticks went on. The destructor then closes a second
    // time, which must send nothing.
    clock.Advance(1s);
    stream.reset();
    EXPECT_EQ(
        std::get<Negotiation>(hear(*camera)).Body,
        Format("<P2P>\n<C2D_DISC>\n<cid>{}</cid>\n<did>80</did>\n</C2D_DISC>\n</P2P>\n", self));
    // Serves as a marker: it must be the next datagram after the goodbye.
    EXPECT_TRUE(stranger->Send(Encode(Ack{}), camera->Local()));
    hear(*camera);
    EXPECT_EQ(client, stranger->Local());  // no other datagram came in between
}

}  // namespace
}  // namespace tarnwel::reolink::udp
