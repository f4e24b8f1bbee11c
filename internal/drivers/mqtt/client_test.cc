/*
 * Runs a client on a worker thread while the test plays the broker, byte by byte, over streams in
 * memory. Each dial puts the broker's end on `dialed`, and the client's callbacks put text on
 * `news`, which told() takes in order. A test first calls pickUp or accept, since `broker` is null
 * until then. The client lives by a fake clock that moves only when a test moves it; the test's
 * own waits use the real one.
 */
#include "internal/drivers/mqtt/client.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "base/worker.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::mqtt {
namespace {

using namespace std::chrono_literals;

const std::string lost = "mqtt: connection to the broker lost: ";

// A running client, and the broker's end of its connections.
class ClientTest : public testing::Test {
protected:
    // The next event from the client.
    std::string told() { return news.Pop(patience).value_or("nothing"); }

    void send(std::string_view hex) { ASSERT_TRUE(broker->Write(patience, kit::FromHex(hex))); }

    // Reads just as many bytes as it expects, so expectSent("82") checks the first byte of a
    // packet and leaves the rest in the stream.
    void expectSent(std::string_view hex) {
        const auto want = kit::FromHex(hex);
        Bytes sent(want.size());
        ASSERT_EQ(kit::Show(ReadFull(patience, *broker, sent)), "ok");
        EXPECT_EQ(Hex(sent), Hex(want));
    }

    void pickUp() {
        broker = dialed.Pop(patience).value();
        expectSent("10 0d 0004 4d515454 04 02 0004 0001 63");
    }

    // `session` is the packet ID of the subscription. It grows with each session that gets past
    // the connect answer, even one that fails later, so a test that reconnects must pass the next
    // number.
    void accept(int session = 1) {
        pickUp();
        send("20 02 0000");
        expectSent(Format("82 0a {:04x} 0001 61 00 0001 62 00", session));
        send(Format("90 04 {:04x} 00 00", session));
        EXPECT_EQ(told(), "ok");
    }

    // Checks that the client waits for this long, and moves the clock.
    void waitOut(Duration time) {
        // Waiting for the timer first keeps the clock from moving before the client has begun to
        // wait. The 1ms timer then proves that the client didn't wake early.
        clock.AwaitTimer(time);
        clock.Advance(time - 1ms);
        clock.AwaitTimer(1ms);
        clock.Advance(1ms);
    }

    SystemClock realClock;
    const Scope patience{Context::Root(realClock), kit::Patience};
    kit::FakeClock clock;
    Queue<std::string> news{100};
    Queue<std::unique_ptr<Stream>> dialed{100};
    std::unique_ptr<Stream> broker;

    Client client{{
        .Login = {"c"},
        .Topics = {"a", "b"},
        .KeepAlive = 4s,  // below the timeouts, so that AwaitTimer can tell them apart
        .Dial = [this](const Context&) -> Result<std::unique_ptr<Stream>> {
            auto [ours, theirs] = kit::MemoryStream::Pair(100);
            dialed.Offer(std::move(theirs));
            return std::unique_ptr<Stream>(std::move(ours));
        },
        .OnMessage = [this](auto topic,
                            auto payload) { news.Offer(Format("{}={}", topic, payload)); },
        .OnRefused = [this](const std::string& filter) { news.Offer("refused " + filter); },
    }};
    // Declared last, so the thread starts after the members that it uses exist, and is destroyed
    // before them.
    Worker running{Context::Root(clock), "mqtt", [this](const Context& context) {
                       client.Run(context, [this](auto state) { news.Offer(kit::Show(state)); });
                   }};
};

TEST_F(ClientTest, AcknowledgesAndDeliversInOrder) {
    accept();
    // Three publishes with QoS 0, 1 and 2, then two releases. The release without an ID gets no
    // answer, and "b=3" is delivered on its publish, without waiting for the release.
    send("30 04 0001 61 31   32 06 0001 61 1234 32   34 06 0001 62 0007 33   62 02 0007   62 00");
    expectSent("40 02 1234   50 02 0007   70 02 0007");
    for (const auto* want : {"a=1", "a=2", "b=3"}) EXPECT_EQ(told(), want);

    // QoS 1 needs a two-byte ID, but one byte is left. The error comes from the parser, so it
    // lacks the `lost` prefix.
    send("32 04 0001 61 12");
    EXPECT_EQ(told(), "mqtt: short publish");
}

TEST_F(ClientTest, PublishesOnlyInASession) {
    EXPECT_EQ(kit::Show(client.Publish("t", "on", false)), "mqtt: not connected to the broker");
    accept();
    EXPECT_EQ(kit::Show(client.Publish("t", "on", false)), "ok");
    expectSent("30 05 0001 74 6f6e");

    // The session held the only lasting reference to its connection, so its end makes Publish fail
    // and closes the broker's stream.
    running.Stop();
    EXPECT_EQ(news.Size(), 0) << "a stop is no failure";
    EXPECT_EQ(kit::Show(client.Publish("t", "on", false)), "mqtt: not connected to the broker");
    uint8_t octet = 0;
    EXPECT_EQ(kit::Show(ReadFull(patience, *broker, {&octet, 1})), "end of input");
}

TEST_F(ClientTest, PausesGrowUntilABrokerAccepts) {
    // The pause doubles up to its limit: after 32s come 60s, not 64s. A refused login never resets
    // it.
    for (const auto pause : {2s, 4s, 8s, 16s, 32s, 60s, 60s}) {
        pickUp();
        send("20 02 0004");
        EXPECT_EQ(told(), "mqtt: the broker refused the user name or password");
        waitOut(pause);
    }
    pickUp();
    send("20 02 0000");
    expectSent("82");
    broker->Close();  // without an answer to the subscription
    EXPECT_EQ(told(), lost + "end of input");
    // An accepted connect alone doesn't reset the pause either; only the answer to the
    // subscription does, hence 2s after accept(2).
    waitOut(60s);
    accept(2);
    broker->Close();
    EXPECT_EQ(told(), lost + "end of input");
    waitOut(2s);
    accept(3);
}

TEST_F(ClientTest, ARefusedFilterIsReportedOnce) {
    accept();
    // The first answer refuses b, and its third code has no filter and is ignored. The second
    // refuses b again, which isn't news. The third refuses both, so only a is reported.
    send("90 05 0001 00 80 80   90 04 0001 00 80   90 04 0001 80 80   90 01 00");
    for (const auto* want : {"refused b", "refused a", "mqtt: short suback"}) {
        EXPECT_EQ(told(), want);
    }
}

TEST_F(ClientTest, HalfAPacketIsKeptButIsNoAnswerToAPing) {
    accept();
    send("30 04 0001 61 31   30 04 00");
    EXPECT_EQ(told(), "a=1");
    waitOut(4s);
    expectSent("c0 00");

    send("01 61 32   30 04 00");
    EXPECT_EQ(told(), "a=2");
    waitOut(4s);
    expectSent("c0 00");
    // The packet "a=2" came at 4s, so silence is allowed until 4 + 6 = 10s. The ping at 8s leaves
    // 2s, and the half packet doesn't extend them.
    waitOut(2s);
    EXPECT_EQ(told(), lost + "time limit exceeded");
}

TEST_F(ClientTest, ABrokerThatReadsNothingFailsTheWrite) {
    accept();
    Result<void> published;
    Thread writer("writer", [&] { published = client.Publish("t", std::string(999, 'x'), false); });
    // The first byte shows that the write has begun, and with it its time limit; only then may the
    // clock jump.
    expectSent("30");
    clock.Advance(10s);
    writer.Join();
    EXPECT_FALSE(published);
    EXPECT_TRUE(told().starts_with(lost));
}

}  // namespace
}  // namespace tarnwel::mqtt
