/*
 * Runs the listener and both kinds of connection, accepted and opened, over real loopback sockets.
 * The fixture has its own listener on a free port, and connect() yields the two ends of one
 * connection through it. Time limits follow a fake clock that the tests advance, while the system
 * and the short sleeps of settle() run in real time. To test a blocked call, a test starts it on a
 * thread, settles, causes the event and joins the thread before it reads the result.
 */
#include "platform/net/tcp.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <atomic>

#include "base/thread.h"
#include "platform/system/error.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/threads.h"

namespace tarnwel::net {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

class Tcp : public testing::Test {
protected:
    struct Pair {
        std::unique_ptr<Stream> Client;
        std::unique_ptr<Stream> Server;
    };

    // One thread can do both steps, because the system completes the handshake for a listening
    // socket before anyone accepts.
    Pair connect() {
        auto client = ConnectTcp(context, {Address::Loopback4(), listener->Local().Port});
        EXPECT_TRUE(client) << client.error();
        auto server = listener->Accept(context);
        EXPECT_TRUE(server) << server.error();
        return {std::move(*client), std::move(*server)};
    }

    // Does a single Read of at most 100 octets. Errors come back as text, so a test compares data,
    // end of input and failures in the same way.
    std::string read(Stream& stream, const Context& limit) {
        Bytes buffer(100);
        const auto length = stream.Read(limit, buffer);
        return length ? std::string(AsText(ByteView(buffer).first(*length)))
                      : length.error().Text();
    }

    // Gives a thread that was just started time to begin its wait. The outcome is the same if it
    // doesn't.
    static void settle() { std::this_thread::sleep_for(milliseconds(5)); }

    // Stands before the context, which is built from it: members are initialized in this order and
    // destroyed in reverse.
    kit::FakeClock clock;
    Context context = Context::Root(clock);
    std::unique_ptr<TcpListener> listener = std::move(*TcpListener::Listen({Address::Any6(), 0}));
};

TEST_F(Tcp, CarriesOctetsBothWays) {
    const auto pair = connect();
    // The listener is bound to [::], where the system shows IPv4 peers in mapped form, yet both
    // ends must write the client's address alike.
    EXPECT_EQ(pair.Server->Peer(), pair.Client->Local());
    EXPECT_EQ(pair.Client->Peer(), Format("127.0.0.1:{}", listener->Local().Port));
    ASSERT_TRUE(pair.Client->Write(context, AsBytes("ask")));
    EXPECT_EQ(read(*pair.Server, context), "ask");
    ASSERT_TRUE(pair.Server->Write(context, AsBytes("answer")));
    // What was written before the Close still arrives, and only then does the client see the end.
    // The side that closed gets "closed" instead.
    pair.Server->Close();
    EXPECT_EQ(read(*pair.Client, context), "answer");
    EXPECT_EQ(read(*pair.Client, context), "end of input");
    EXPECT_EQ(read(*pair.Server, context), "closed");
}

// A client of ours that pauses a download takes nothing for a while, too.
TEST_F(Tcp, OnlyConnectionsThatWeOpenedEndAfterAMinuteOfSilence) {
    const auto pair = connect();
    // A Stream doesn't show its descriptor, so this asks the numbers 0 to 999 in turn. Where
    // getsockopt fails, as on a closed number or a file that is no socket, the value stays 0 and
    // is left out.
    const auto limits = [] {
        std::string text;
        for (int file = 0; file < 1000; file++) {
            int milliseconds = 0;
            socklen_t size = sizeof milliseconds;
            getsockopt(file, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, &size);
            if (milliseconds != 0) text += Format("{} ", milliseconds);
        }
        return text;
    };
    // A single entry shows that neither the listener nor the accepted end has a limit.
    EXPECT_EQ(limits(), "60000 ");
    LimitSilence(*pair.Client, seconds(5));
    EXPECT_EQ(limits(), "5000 ");
}

TEST_F(Tcp, WritesMoreThanTheSystemHolds) {
    const auto pair = connect();
    // Far more than the socket buffers take, so Write has to wait for the reader. On one thread,
    // the two calls would block for ever.
    const Bytes sent(20'000'000, 0x5a);
    Thread writer("writer", [&] { EXPECT_TRUE(pair.Client->Write(context, sent)); });
    Bytes received(sent.size());
    ASSERT_TRUE(ReadFull(context, *pair.Server, received));
    EXPECT_TRUE(Equal(received, sent));
}

TEST_F(Tcp, AWaitEndsWithItsLimitWhichMayMove) {
    const auto pair = connect();
    Scope limited(context, seconds(5));
    std::string got;
    Thread reader("reader", [&] { got = read(*pair.Server, limited); });
    settle();
    // The reader already waits with a limit of 5 s. At 19 s it must still be waiting, which shows
    // that the move to 20 s reached it; one more second then ends the next read.
    limited.SetLimit(seconds(20));
    clock.Advance(seconds(19));
    ASSERT_TRUE(pair.Client->Write(context, AsBytes("in time")));
    reader.Join();
    EXPECT_EQ(got, "in time");
    reader = Thread("reader", [&] { got = read(*pair.Server, limited); });
    settle();
    clock.Advance(seconds(1));
    reader.Join();
    EXPECT_EQ(got, "time limit exceeded");
    // A wait that ran out doesn't harm the connection: the next read gets the data.
    ASSERT_TRUE(pair.Client->Write(context, AsBytes("later")));
    EXPECT_EQ(read(*pair.Server, context), "later");
}

TEST_F(Tcp, CloseWakesWhoeverWaits) {
    const auto pair = connect();
    std::string read1;
    std::string write1;
    std::string accept1;
    Thread reader("reader", [&] { read1 = read(*pair.Server, context); });
    // The client never reads, so the buffers fill up and this Write is stuck when the Close comes.
    Thread writer("writer",
                  [&] { write1 = kit::Show(pair.Server->Write(context, Bytes(20'000'000))); });
    Thread acceptor("acceptor", [&] { accept1 = listener->Accept(context).error().Text(); });
    settle();
    pair.Server->Close();
    listener->Close();
    reader.Join();
    writer.Join();
    acceptor.Join();
    EXPECT_EQ(read1 + ", " + write1 + ", " + accept1, "closed, closed, closed");
}

TEST_F(Tcp, APortHasOneListenerAndIsFreeAtOnce) {
    const auto at = listener->Local();
    const auto second = TcpListener::Listen(at);
    ASSERT_FALSE(second);
    EXPECT_TRUE(Is(second.error(), system::ErrAddressInUse));
    {
        const auto pair = connect();
        pair.Server->Close();  // first, so that the port stays in TIME_WAIT
        EXPECT_EQ(read(*pair.Client, context), "end of input");
    }
    listener->Close();
    const auto refused = ConnectTcp(context, {Address::Loopback6(), at.Port});
    EXPECT_EQ(kit::Show(refused.error().Text()), Format("[::1]:{}: connection refused", at.Port));
    EXPECT_TRUE(TcpListener::Listen(at));
}

// The system also gives our servers' ports to outgoing connections.
TEST_F(Tcp, AConnectionLeavesItsPortToListeners) {
    const auto pair = connect();
    // The client's port is still in use by the open connection when the listener asks for it.
    const auto own = Endpoint::Parse(pair.Client->Local()).value();
    EXPECT_TRUE(TcpListener::Listen({Address::Any6(), own.Port}));
}

TEST_F(Tcp, AcceptWaitsOutAShortageOfFiles) {
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    auto client = ConnectTcp(context, {Address::Loopback6(), listener->Local().Port});
    ASSERT_TRUE(client);
    // New descriptors must have a number below the soft limit, so with 0 to 2 in use none can be
    // opened, while open ones go on working. The hard limit stays, so that the soft one can be
    // raised again.
    const rlimit none{3, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    std::string got;
    std::atomic<bool> done = false;
    Thread acceptor("acceptor", [&] {
        const auto server = listener->Accept(context);
        got = server ? server->get()->Peer() : server.error().Text();
        done = true;
    });
    settle();
    setrlimit(RLIMIT_NOFILE, &usual);
    // The clock moves on in small steps until Accept is through, in case it pauses on this clock
    // between its tries.
    while (!done) {
        settle();
        clock.Advance(milliseconds(100));
    }
    acceptor.Join();
    EXPECT_EQ(got, (*client)->Local());
}

TEST_F(Tcp, ConnectByName) {
    auto client = ConnectTcp(context, "localhost", listener->Local().Port);
    EXPECT_TRUE(client) << client.error();
    // Names under .invalid are reserved and never resolve.
    EXPECT_FALSE(ConnectTcp(context, "no.such.host.invalid", 80));
    const Scope ended(context, seconds(0));
    clock.Advance(seconds(0));
    EXPECT_EQ(kit::Show(ConnectTcp(ended, "localhost", 80).error().Text()), "time limit exceeded");
}

TEST_F(Tcp, ALookUpFailsIfItsThreadDoesNotStart) {
    // The look-up needs a thread, and its failure to start must come back as an error that names
    // the host.
    const auto client = kit::WithoutThreads(
        [&] { return ConnectTcp(context, "localhost", listener->Local().Port); });
    ASSERT_FALSE(client);
    EXPECT_EQ(client.error().Text(), "look up localhost: couldn't start a thread");
}

}  // namespace
}  // namespace tarnwel::net
