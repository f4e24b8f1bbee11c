/*
 * Tests the connection from two sides. RealBus starts a dbus-daemon in a temporary folder and
 * exchanges real messages with it, which shows that another implementation accepts what is written
 * here. ScriptedBus plays the daemon over a pair of memory streams, to produce late, misdirected
 * and malformed answers in a fixed order. There a second thread speaks for the daemon while the
 * test's own thread blocks in Connect or in calls.
 */
#include "platform/dbus/conn.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/line_reader.h"
#include "base/thread.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::dbus {
namespace {

using namespace std::chrono_literals;

std::string outcome(const auto& result) { return result ? "ok" : result.error().Text(); }

// Uses the real daemon, which hangs up when a client sends a malformed message.
class RealBus : public testing::Test {
protected:
    // Waits for the printed address before connecting, so the daemon is up by then. The address
    // goes through the environment to take SystemBus along its usual path.
    void SetUp() override {
        folder.Write("bus.conf", Format(R"(<busconfig><listen>unix:path={}</listen>
            <policy context="default">
              <allow user="*"/><allow send_destination="*"/><allow receive_sender="*"/>
            </policy></busconfig>)",
                                        folder / "bus"));
        auto started = process::Child::Start(
            context, {.Program = "dbus-daemon",
                      .Arguments = {"--config-file=" + folder / "bus.conf", "--print-address"},
                      .Output = process::Feed::Pipe});
        ASSERT_TRUE(started) << started.error();
        daemon = *std::move(started);
        const auto printed = LineReader(daemon->Output(), 1000).Next(context);
        ASSERT_TRUE(printed) << printed.error();
        address = *printed;  // with ",guid=…"
        // Overwrites the value that an earlier test left, which names a folder of its own.
        setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
        auto connected = SystemBus(context);
        ASSERT_TRUE(connected) << connected.error();
        bus = *std::move(connected);
    }

    // The next signal after the daemon's own greeting.
    Result<Message> nextSignal() {
        // The greeting arrives because of Hello, so without this loop each test would meet it
        // first.
        for (;;) {
            TRY(auto signal, bus->Signal(context));
            if (signal.Member != "NameAcquired") return signal;
        }
    }

    // The order matters: `bus` is destroyed before the daemon, the folder and the clock, which has
    // to outlive the connection.
    SystemClock clock;
    const Scope context{Context::Root(clock), kit::Patience};
    kit::TemporaryFolder folder;
    std::unique_ptr<process::Child> daemon;
    std::string address;
    std::unique_ptr<Bus> bus;
};

TEST_F(RealBus, TakesOurCallsAndAnswers) {
    // The arguments cover the awkward alignments: an empty array of uint64 still has padding after
    // its length, and the double in "(yd)" needs seven octets after the byte.
    const Value options(Dict{{"type", MakeVariant("request")}, {"at", MakeVariant(uint64_t{1})}});
    const auto answer =
        bus->Call(context, {"org.absent", "/a/b", "org.absent.I", "Write", "aya{sv}at(yd)"},
                  {Bytes{1, 2, 3}, options, Value(List{}), Value(List{uint8_t{1}, 0.5})});
    // Being told that the service is unknown is the success here: the daemon has read the whole
    // message and looked for its destination.
    ASSERT_FALSE(answer);
    EXPECT_TRUE(IsNamed(answer.error(), "org.freedesktop.DBus.Error.ServiceUnknown"))
        << answer.error();
    EXPECT_EQ(kit::Show(bus->NameOwner(context, "org.freedesktop.DBus")), "org.freedesktop.DBus");

    daemon->Kill();
    // Returns once the failure is recorded, so the AddMatch below is refused before it sends
    // anything.
    EXPECT_EQ(outcome(nextSignal()), "dbus: connection closed");
    EXPECT_EQ(outcome(bus->AddMatch(context, "")), "dbus: connection closed");
}

TEST_F(RealBus, DeliversAnotherProgramsSignals) {
    // Comes before dbus-send, because the daemon passes a broadcast signal only to connections
    // with a matching rule at that moment.
    ASSERT_TRUE(bus->AddMatch(context, "type='signal',interface='org.test.I'"));
    const auto sent = process::Run(
        context, "dbus-send",
        {"--bus=" + address, "/a", "org.test.I.Changed", "array:byte:1,2,3",
         "dict:string:int16:RSSI,-60,Power,4", "dict:uint16:double:1,0.5", "variant:objpath:/b"});
    ASSERT_TRUE(sent) << sent.error();
    const auto signal = nextSignal();
    ASSERT_TRUE(signal) << signal.error();
    // Stops the test on a mismatch, because the indices below rely on four values.
    ASSERT_EQ(signal->Signature, "aya{sn}a{qd}v");
    EXPECT_EQ(signal->Path, "/a");
    EXPECT_TRUE(signal->Sender.starts_with(":1."));
    EXPECT_EQ(signal->Body[0].Or(Bytes{}), (Bytes{1, 2, 3}));
    EXPECT_EQ(signal->Body[1]["RSSI"].Or<int16_t>(0), -60);
    // Taken by position: operator[] compares texts, and a uint16 key has none.
    EXPECT_EQ(signal->Body[2].Entries().at(0).Value.Or(0.0), 0.5);
    EXPECT_EQ(signal->Body[3].If<Variant>()->Content->Text(), "/b");
}

// A bus whose answers the test writes.
class ScriptedBus : public testing::Test {
protected:
    void say(const Message& message) { EXPECT_TRUE(daemon->Write(context, *Encode(message))); }

    // Reads exactly one message, so it also serves to wait until the client has sent its next
    // call.
    uint32_t nextSerial() {
        Bytes octets(FixedHeaderSize);
        EXPECT_TRUE(ReadFull(context, *daemon, octets));
        octets.resize(*MessageSize(octets));
        EXPECT_TRUE(ReadFull(context, *daemon, std::span(octets).subspan(FixedHeaderSize)));
        return Decode(octets)->Serial;
    }

    // A signal follows the "OK" in the same write.
    std::unique_ptr<Bus> connect() {
        // Has to run beside Connect, which blocks until the reply to Hello comes.
        const Thread greeter("daemon", [this] {
            auto greeting = Copy(AsBytes("OK 1234\r\n"));
            // These octets may already be buffered by the line reader when it returns "OK 1234".
            // They would be lost if the message reader took its input straight from the stream.
            Append(greeting, *Encode({.Type = MessageType::Signal, .Serial = 1}));
            EXPECT_TRUE(daemon->Write(context, greeting));
            // The nul is made separately, as a literal would end at it. "31303030" is "1000" in
            // hex.
            const auto want = std::string(1, '\0') + "AUTH EXTERNAL 31303030\r\nBEGIN\r\n";
            Bytes heard(want.size());
            EXPECT_TRUE(ReadFull(context, *daemon, heard));
            EXPECT_EQ(AsText(heard), want);
            say({.Type = MessageType::Return, .ReplySerial = nextSerial()});
        });
        return *Connect(context, std::move(ends.first), 1000);
    }

    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    kit::MemoryStream::Ends ends = kit::MemoryStream::Pair();
    Stream* daemon = ends.second.get();
};

TEST_F(ScriptedBus, RefusesTheSignIn) {
    // Written before Connect begins, so this test needs no second thread.
    EXPECT_TRUE(daemon->Write(context, AsBytes("REJECTED EXTERNAL\r\n")));
    EXPECT_EQ(outcome(Connect(context, std::move(ends.first), 0)),
              "dbus: sign-in refused: REJECTED EXTERNAL");
}

TEST_F(ScriptedBus, AnswersLateAndThenWithNonsense) {
    const auto bus = connect();
    // Takes the signal of the greeting, so that the script below starts with an empty queue.
    EXPECT_EQ(bus->Signal(context)->Serial, 1U);
    const Thread script("daemon", [this] {
        // The clock may move only after the first call was sent; otherwise that call could end
        // before it had a serial to answer.
        const auto abandoned = nextSerial();
        clock.Advance(1s);
        const auto awaited = nextSerial();
        // The caller has given up and its slot is gone, so this reply must not reach the second
        // call.
        say({.Type = MessageType::Return, .ReplySerial = abandoned});
        // Carries the right serial but is no reply, so the second call must go on waiting.
        say({.Type = MessageType::Call, .ReplySerial = awaited});
        // One more than the queue holds, so the signal with serial 1 falls out.
        for (uint32_t i = 1; i <= 4097; i++) say({.Type = MessageType::Signal, .Serial = i});
        // Sent last, so all the signals are queued by the time the second call returns.
        say({.Type = MessageType::Error, .ErrorName = "org.No", .ReplySerial = awaited});
        nextSerial();
        // An 'x' is neither of the two byte orders, so the reader gives up and the third call gets
        // its error.
        EXPECT_TRUE(daemon->Write(context, Bytes(FixedHeaderSize, 'x')));
    });
    EXPECT_EQ(outcome(bus->AddMatch(Scope(context, 1s), "")), "time limit exceeded");
    EXPECT_EQ(outcome(bus->AddMatch(context, "")), "org.No");
    EXPECT_EQ(outcome(bus->AddMatch(context, "")), "dbus: bad byte order");
    // The queue outlives the failure, and its oldest signal is now number 2.
    EXPECT_EQ(bus->Signal(context)->Serial, 2U);
}

}  // namespace
}  // namespace tarnwel::dbus
