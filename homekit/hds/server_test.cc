/*
 * Plays the hub against a real Server over loopback TCP. The fixture writes a setup request
 * through the service's characteristic and derives the keys; the hub then connects, says hello and
 * exchanges sealed frames, whose content it renders as short strings to compare. What the server
 * hands on goes to a Recording, so start must run before such a message arrives. Two clocks are in
 * play: the hub's waits use real time, while the server's limits use a fake clock that the tests
 * advance, often after settle has shown that the last answer is out.
 */
#include "homekit/hds/server.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/base64.h"
#include "base/wait.h"
#include "homekit/hds/recording.h"
#include "homekit/tlv8/tlv8.h"
#include "platform/crypto/hash.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::hds {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;

constexpr const char* recordingType = "ipcamera.recording";
constexpr const char* snapshotType = "ipcamera.snapshot";

// An array appears as its first element alone, which must exist, and a container inside a
// dictionary appears without its key. So a nested message becomes one flat line, with entries in
// the order received: {a: [{b: 1}], c: 2} gives "b=1 c=2".
std::string show(const Value& value) {
    if (const auto* truth = value.As<bool>()) return kit::Show(*truth);
    if (const auto* data = value.As<Bytes>()) return Format("<{}>", data->size());
    if (const auto* elements = value.As<Array>()) return show(elements->at(0));
    if (value.As<int64_t>()) return kit::Show(value.Integer());
    if (!value.As<Dictionary>()) return std::string(value.Text());
    std::string text;
    for (const auto& [key, entry] : *value.As<Dictionary>()) {
        text += (text.empty() ? "" : " ") + (entry.As<Array>() || entry.As<Dictionary>()
                                                 ? show(entry)
                                                 : Format("{}={}", key.Text(), show(entry)));
    }
    return text;
}

// The hub's side, with its own framing and keys.
struct hub {
    Context context;
    uint16_t port = 0;
    Bytes readKey = {};
    Bytes writeKey = {};
    std::unique_ptr<Stream> link = {};
    uint8_t sent = 0;
    uint8_t received = 0;

    static Bytes nonce(uint8_t counter) { return {0, 0, 0, 0, counter, 0, 0, 0, 0, 0, 0, 0}; }

    void connect() { link = net::ConnectTcp(context, {net::Address::Loopback4(), port}).value(); }

    // A frame is four octets of header, the sealed payload and a 16-octet tag. The header is a 1
    // and the payload's length, and it is authenticated along with the payload. Only the lowest
    // octet of the length is filled in, so a payload must stay below 256 octets.
    void send(Dictionary header, Dictionary body = {}) {
        const Bytes payload = *encode(std::move(header), std::move(body));
        Bytes octets{1, 0, 0, static_cast<uint8_t>(payload.size())};
        Append(octets, *crypto::SealChaCha(writeKey, nonce(sent++), payload, octets));
        EXPECT_TRUE(link->Write(context, octets));
    }

    Result<Bytes> payload() {
        Bytes header(4);
        TRY(ReadFull(context, *link, header));
        // Subtracting the leading 1 leaves the payload's length, and the tag comes on top: 01 00
        // 00 2a announces 42 + 16 = 58 octets.
        Bytes sealed(ReadBig<uint32_t>(header) - 0x01000000 + 16);
        TRY(ReadFull(context, *link, sealed));
        return crypto::OpenChaCha(readKey, nonce(received++), sealed, header);
    }

    std::string next() {
        const auto octets = payload();
        if (!octets) return octets.error().Text();
        const Message message = decode(*octets).value();
        return Format("{} {}: {}", message.Topic, message.Status, show(message.Body));
    }

    std::string hello(const char* topic = "hello") {
        connect();
        send({{"protocol", "control"}, {"request", topic}, {"id", 1}});
        return kit::Show(payload());
    }

    std::string open(const char* type, int id, const char* target = "controller") {
        send({{"protocol", "dataSend"}, {"request", "open"}, {"id", 2}},
             {{"target", target}, {"type", type}, {"streamId", id}});
        return next();
    }

    void close(int id, int reason) {
        send({{"protocol", "dataSend"}, {"event", "close"}},
             {{"streamId", id}, {"reason", reason}});
    }
};

const std::string accepted = "open 0: status=0";
const std::string hungUp = "end of input";

// Nobody can set this Signal, so the wait returns only when the context ends, by cancellation or
// by its time limit.
Result<void> untilEnded(const Context& context) { return Signal().Wait(context); }

struct DataStream : testing::Test {
    void start(RecordingOptions options) {
        options.Logf = log.Print();
        recording.emplace(std::move(options));
    }

    Result<hap::Value> write(const std::string& hex, const Bytes& shared,
                             const std::string& controller = "hub") {
        const auto setup = server.Service()->Char("131");
        return setup->OnWrite(EncodeBase64(FromHex(hex)), {controller, shared, "", pairing});
    }

    // The request is TLV8: 010100 is type 1, length 1, value 0, and 0320 begins 32 octets of salt.
    // Each hub uses the same secret and the same salt of its own, so their keys differ only
    // through the salt that the server adds. The derivation takes both salts joined, the hub's
    // first.
    hub setUpHub(const std::string& controller = "hub") {
        const Bytes shared(32, 7);
        Bytes salt(32, 9);
        const auto answer =
            *tlv8::Decode(*write("010100 020100 0320" + Hex(salt), shared, controller)->Octets());
        EXPECT_EQ(answer.Byte(1), 0);
        Append(salt, answer.GetOrEmpty(3));
        const auto key = [&](const char* info) {
            return crypto::HkdfSha512(shared, salt, AsBytes(info), 32);
        };
        return {.context = patient,
                .port = ReadLittle<uint16_t>(tlv8::Decode(answer.GetOrEmpty(2))->GetOrEmpty(1)),
                .readKey = key("HDS-Read-Encryption-Key"),
                .writeKey = key("HDS-Write-Encryption-Key")};
    }

    hub boundHub(const std::string& controller = "hub") {
        hub made = setUpHub(controller);
        EXPECT_NE(made.hello(), hungUp);
        return made;
    }

    // Returns when the server has finished its last answer. Otherwise moving the clock could exceed
    // that write's time limit.
    void settle(hub& peer) {
        // The Recording doesn't take this message, so its Handle returns false and the fixture
        // sets `settled`. The connection's thread has handled the earlier messages by then.
        peer.send({{"protocol", "test"}, {"event", "settle"}});
        EXPECT_TRUE(settled.Wait(patient));
    }

    SystemClock realTime;
    Scope patient{Context::Root(realTime), kit::Patience};
    kit::FakeClock clock;
    Scope pairing{Context::Root(clock)};
    kit::Log log;
    std::atomic<int> calls = 0;
    Signal settled;
    std::optional<Recording> recording;
    // Declared last and so destroyed first: its destructor waits for the threads whose callbacks
    // use the members above.
    Server server{clock,
                  {.Listen =
                       [] {
                           return net::TcpListener::Listen({net::Address::Loopback4(), 0});
                       },
                   .Handle =
                       [this](const ConnPtr& conn, const Message& message) {
                           if (!recording->Handle(conn, message)) settled.Set();
                       },
                   .Logf = log.Print()}};
};

TEST_F(DataStream, RefusesABadSetup) {
    EXPECT_EQ(Hex(SupportedConfiguration()), "0103010100");
    const std::string salt = "0320" + Hex(Bytes(32));
    const std::pair<std::string, Bytes> cases[] = {
        {"010101 020100" + salt, {1}},
        {"010100 020101" + salt, {1}},
        {"010100" + salt, {1}},
        {"010100 020100 031f" + Hex(Bytes(31)), {1}},
        {"0105", {1}},
        {"010100 020100" + salt, {}},
    };
    for (const auto& [request, shared] : cases) {
        const auto answer = write(request, shared);
        ASSERT_FALSE(answer) << request;
        EXPECT_EQ(hap::StatusOf(answer.error()), hap::Status::InvalidValue) << request;
    }
}

TEST_F(DataStream, ASetupAdmitsOneHelloWithinTenSeconds) {
    start({});
    hub first = setUpHub();
    hub second = setUpHub();
    hub rude = setUpHub();
    hub late = setUpHub();
    const std::string answer =
        "3de4"
        "426964330100000000000000"
        "4870726f746f636f6c47636f6e74726f6c"
        "48726573706f6e73654568656c6c6f"
        "46737461747573330000000000000000"
        "e0";
    EXPECT_EQ(second.hello(), answer);
    EXPECT_EQ(first.hello(), answer);
    // Repeats the hello with the same key and nonce as before. Only the setup, used up by the
    // first one, is missing.
    first.sent = 0;
    EXPECT_EQ(first.hello(), hungUp);  // replayed
    EXPECT_EQ(rude.hello("hi"), hungUp);
    EXPECT_EQ(log.Last(), "hds: the first message wasn't hello");
    settle(second);
    clock.Advance(11s);
    EXPECT_EQ(late.hello(), hungUp);
    EXPECT_EQ(log.Count("a connection no session expects"), 2U);
    // With the replay and the late hello, this makes 22 refusals, of which 20 are logged.
    for (int i = 0; i < 20; i++) EXPECT_EQ(late.hello(), hungUp);
    EXPECT_EQ(log.Count("a connection no session expects"), 20U);  // strangers can't fill the log
    EXPECT_EQ(second.open(snapshotType, 1), "open 6: status=4");   // no limit once it is bound
}

TEST_F(DataStream, AllOfAHubsStreamsEndWithItsPairing) {
    start({});
    hub bound = boundHub();
    hub waiting = setUpHub();
    pairing.Cancel();
    EXPECT_EQ(bound.next(), hungUp);
    EXPECT_EQ(waiting.hello(), hungUp);
    EXPECT_EQ(setUpHub().hello(), hungUp) << "asked for by a write that was on its way";
}

// There is room for 16 connections. Beside the one of "hub", 15 guests fit, and guests 16 to 20
// each replace another guest, beginning with the one in front. The 20 setups that follow compete
// in the same way and leave that of `invited` in place.
TEST_F(DataStream, OneControllerCannotTakeAllPlaces) {
    start({});
    hub bound = boundHub();
    hub invited = setUpHub();
    std::vector<hub> crowd;
    while (crowd.size() < 20) settle(crowd.emplace_back(boundHub("guest")));
    EXPECT_EQ(crowd.front().next(), hungUp);
    for (int i = 0; i < 20; i++) setUpHub("guest");
    EXPECT_NE(invited.hello(), hungUp);
    settle(bound);
}

// The first frame announces 0x100000 = 1048576 octets and is refused by its header alone, as
// nothing follows it. The second has an empty payload and a tag that doesn't match. Neither
// reaches Handle, so no Recording is needed.
TEST_F(DataStream, BadFramesEndTheConnection) {
    const std::pair<std::string, std::string> cases[] = {
        {"01100000", "hds: hds: a 1048576-byte frame"},
        {"01000000" + Hex(Bytes(16)), "hds: hds: a frame failed to decrypt"},
    };
    for (const auto& [octets, want] : cases) {
        hub peer = boundHub();
        ASSERT_TRUE(peer.link->Write(patient, FromHex(octets)));
        EXPECT_EQ(peer.next(), hungUp);
        EXPECT_EQ(log.Last(), want);
    }
}

TEST_F(DataStream, SilentConnectionsGoAndCloseEndsAll) {
    start({});
    hub bound = boundHub();
    std::vector<hub> silent;
    while (silent.size() < 17) silent.emplace_back(setUpHub()).connect();
    EXPECT_EQ(silent.front().next(), hungUp);  // one too many
    server.Close();
    EXPECT_EQ(bound.next(), hungUp);
    EXPECT_EQ(silent[1].next(), hungUp);

    hub slow = setUpHub();  // on a new listener
    slow.connect();
    hub quick = boundHub();  // accepted after it
    settle(quick);
    // The answer to `quick` shows that `slow` has been accepted too, so its ten seconds began
    // before the clock moves.
    clock.Advance(10s);
    EXPECT_EQ(slow.next(), hungUp);
    EXPECT_EQ(log.Text(), "");
}

// A chunk holds up to 262144 octets: 600000 is split into 262144 + 262144 + 75712, numbered 1 to 3
// under one data sequence number. The total size goes with a fragment's first chunk only, and
// endOfStream with its last.
TEST_F(DataStream, SendsARecordingInChunks) {
    start({.Record = [&](const Context&, const SendFragment& send) -> Result<void> {
        TRY(send({Bytes()}));
        TRY(send({Bytes(262144)}));
        TRY(send({Bytes(600000), true}));
        auto surplus = send({Bytes(1)});
        EXPECT_EQ(kit::Show(surplus), "hds: the recording stream ended");
        return surplus;
    }});
    hub peer = boundHub();
    EXPECT_EQ(peer.open(recordingType, 4), accepted);
    for (const char* want :
         {"endOfStream=false data=<0> dataChunkSequenceNumber=1 dataSequenceNumber=1 "
          "dataTotalSize=0 dataType=mediaInitialization isLastDataChunk=true",
          "endOfStream=false data=<262144> dataChunkSequenceNumber=1 dataSequenceNumber=2 "
          "dataTotalSize=262144 dataType=mediaFragment isLastDataChunk=true",
          "data=<262144> dataChunkSequenceNumber=1 dataSequenceNumber=3 dataTotalSize=600000 "
          "dataType=mediaFragment isLastDataChunk=false",
          "data=<262144> dataChunkSequenceNumber=2 dataSequenceNumber=3 dataType=mediaFragment "
          "isLastDataChunk=false",
          "endOfStream=true data=<75712> dataChunkSequenceNumber=3 dataSequenceNumber=3 "
          "dataType=mediaFragment isLastDataChunk=true"}) {
        EXPECT_EQ(peer.next(), Format("data 0: {} streamId=4", want));
    }
    EXPECT_EQ(peer.open(recordingType, 5), "open 6: status=2");
    settle(peer);
    // Waits until the server has set this timer; an earlier Advance could miss it.
    clock.AwaitTimer(12s);
    clock.Advance(12s);
    EXPECT_EQ(peer.next(), "close 0: reason=3 streamId=4");
    EXPECT_EQ(log.Text(), "");
}

// Ends a recording in three ways: by the hub's close, by Stop and by the loss of the connection.
// The Record callback returns only when its context ends, so `calls` counts the recordings that
// have ended. A close from another connection or for another id must leave the recording running,
// and meanwhile a second hub is refused with status 2.
TEST_F(DataStream, EachSideCanEndARecording) {
    start({.Record = [&](const Context& context, const SendFragment&) {
        auto ended = untilEnded(context);
        calls++;
        return ended;
    }});
    const auto endedSoFar = [&](int count) {
        return kit::Eventually([&] { return calls == count; });
    };
    hub peer = boundHub();
    hub other = boundHub();
    EXPECT_EQ(peer.open(recordingType, 1), accepted);
    other.close(1, 0);  // not its stream
    EXPECT_EQ(other.open(recordingType, 1), "open 6: status=2");
    peer.close(2, 0);
    peer.close(1, 12);
    EXPECT_TRUE(endedSoFar(1));

    EXPECT_EQ(peer.open(recordingType, 2), accepted);
    recording->Stop(Reason::NotAllowed);
    EXPECT_EQ(peer.next(), "close 0: reason=1 streamId=2");
    EXPECT_TRUE(endedSoFar(2));

    EXPECT_EQ(peer.open(recordingType, 3), accepted);
    peer.link->Close();
    EXPECT_TRUE(endedSoFar(3));
    EXPECT_EQ(other.open(recordingType, 1), accepted);
    EXPECT_EQ(log.Text(), "hds: recording stream 1: the hub sent close, reason 12 (unknown)\n");
}

// `calls` is the switch for both permissions: 0 refuses, 1 allows. A wrong target or type gives 5
// even without permission. A failure after the accepted open arrives as a close with reason 5, and
// an empty picture counts as a failure.
TEST_F(DataStream, RefusalsAndFailures) {
    start({.Allowed = [&] { return calls > 0; },
           .Record = [](const Context&, const SendFragment&) -> Result<void> {
               return Error("no camera");
           },
           .Snapshot = [](const Context&) -> Result<Bytes> { return Bytes(); },
           .SnapshotAllowed = [&] { return calls > 0; }});
    hub peer = boundHub();
    EXPECT_EQ(peer.open(recordingType, 1, "accessory"), "open 6: status=5");
    EXPECT_EQ(peer.open("ipcamera.other", 1), "open 6: status=5");
    EXPECT_EQ(peer.open(recordingType, 1), "open 6: status=1");
    EXPECT_EQ(peer.open(snapshotType, 1), "open 6: status=1");
    calls++;
    for (const char* type : {recordingType, snapshotType}) {
        EXPECT_EQ(peer.open(type, 1), accepted);
        EXPECT_EQ(peer.next(), "close 0: reason=5 streamId=1");
    }
    EXPECT_EQ(log.Text(),
              "hds: recording stream 1: no camera\nhds: snapshot stream 1: the picture is empty\n");
}

TEST_F(DataStream, ASnapshotHasTwentyFiveSeconds) {
    start({.Snapshot = [&](const Context& context) -> Result<Bytes> {
        // The first call returns at once; the second waits for its context, which the server ends
        // after 25 s.
        if (calls++ > 0) TRY(untilEnded(context));
        return Bytes(5);
    }});
    hub peer = boundHub();
    EXPECT_EQ(peer.open(snapshotType, 1), accepted);
    EXPECT_EQ(peer.next(),
              "data 0: endOfStream=true data=<5> dataChunkSequenceNumber=1 dataSequenceNumber=1 "
              "dataTotalSize=5 dataType=image isLastDataChunk=true streamId=1");
    peer.close(1, 0);
    EXPECT_EQ(peer.open(snapshotType, 2), accepted);
    settle(peer);
    clock.Advance(25s);
    EXPECT_EQ(peer.next(), "close 0: reason=6 streamId=2");
}

// Tests a Conn by itself, over a stream whose Write blocks until its context ends. A message that
// is too long is refused and leaves the connection open, whereas a write that takes 10 s ends it.
TEST_F(DataStream, AStalledWriteClosesTheConnection) {
    struct stalled : Stream {
        Result<size_t> Read(const Context&, std::span<uint8_t>) override { return ErrEnd; }
        Result<void> Write(const Context& context, ByteView) override {
            return untilEnded(context);
        }
        void Close() override {}
    };
    Conn conn(Context::Root(clock), pairing, std::make_shared<stalled>(), "hub", {});
    EXPECT_EQ(kit::Show(conn.SendEvent("p", "t", {{"data", Bytes(MaxPayload)}})),
              "hds: message too long");
    EXPECT_FALSE(conn.Done().Ended());
    // On its own thread, since SendEvent returns only after this one has moved the clock.
    Thread writer("writer", [&] {
        EXPECT_EQ(kit::Show(conn.SendEvent("p", "t", {})), "time limit exceeded");
    });
    clock.AwaitTimer(10s);
    clock.Advance(10s);
    writer.Join();
    EXPECT_TRUE(conn.Done().Ended());
}

}  // namespace
}  // namespace tarnwel::hds
