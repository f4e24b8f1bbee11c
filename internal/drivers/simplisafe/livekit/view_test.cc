/*
 * Plays the server, and for live tests also the camera, against a real view. Watch runs on a
 * thread of its own because it returns only when video arrives or the start fails; meanwhile the
 * test writes and reads signalling messages at the other end of an in-memory socket. Time is a
 * fake clock, while the media connection is a real one over loopback, so live tests must keep the
 * clock moving as they wait.
 */
#include "internal/drivers/simplisafe/livekit/view.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "media/webrtc/peer.h"
#include "platform/json/value.h"
#include "platform/protobuf/protobuf.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::simplisafe::livekit {
namespace {

using namespace std::chrono_literals;
using protobuf::Writer;

// The server's side of a starting view.
struct Room : testing::Test {
    // Can be called again within a test, once outcome has joined the previous thread; each call
    // makes a new pair of sockets.
    void watch(const hapcam::Sink& sink = {}) {
        auto ends = kit::MemoryStream::Pair();
        server = std::make_unique<ws::Conn>(std::move(ends.first), Bytes(), clock);
        ours = std::make_unique<ws::Conn>(std::move(ends.second), Bytes(), clock);
        starting = Thread("watch", [this, sink] {
            view = Watch(context, std::move(ours), sink, {net::Address::Loopback4()});
        });
    }
    std::string outcome() {
        // The join comes first because the thread writes `view`.
        starting.Join();
        return view ? "playing" : view.error().Text();
    }
    void send(ByteView message) { EXPECT_TRUE(server->WriteBinary(context, message)); }
    std::string hear() { return server->Read(context).value_or(ws::Message()).Payload; }

    kit::FakeClock clock;
    Scope context{Context::Root(clock), 1min};
    std::unique_ptr<ws::Conn> server, ours;
    Result<std::unique_ptr<hapcam::Stream>> view;
    Thread starting;
};

TEST_F(Room, FailuresDuringTheStart) {
    // In hex, 0a is a join, 1a an offer and 42 a leave; "0a05" promises five octets and has none.
    // Two joins in a row are fine, so in the last case only the closed socket is left to report.
    const std::pair<std::vector<const char*>, const char*> cases[] = {
        {{"1a03 120176"}, "simplisafe: livekit: offer before join"},
        {{"0a00", "4200"}, "simplisafe: livekit: room closed"},
        {{"0a00", "0a05"}, "simplisafe: bad livekit message"},
        {{"0a00", "0a00"}, "ws: closed"},
    };
    for (const auto& [messages, want] : cases) {
        watch();
        for (const auto* message : messages) send(kit::FromHex(message));
        // Closes in every case. The first three must still name their own reason, which shows that
        // the socket's failure waits behind the messages.
        server->Close();
        EXPECT_EQ(outcome(), want);
    }
}

TEST_F(Room, PingsAndLeavesWithoutVideo) {
    watch();
    // The 30 s for the first video run from here, before the room has said anything.
    clock.AwaitTimer(30s);
    // A join with a ping interval of 20 s (hex 14).
    send(kit::FromHex("0a02 5814"));
    clock.AwaitTimer(20s);
    clock.Advance(20s);
    EXPECT_EQ(Hex(AsBytes(hear())).substr(0, 8), "82010708");
    // This makes 30 s in all, so the start gives up before the second ping, due at 40 s, and the
    // next message is the goodbye.
    clock.Advance(10s);
    EXPECT_EQ(Hex(AsBytes(hear())), "4200");
    EXPECT_EQ(outcome(), "simplisafe: live view: no video");
}

struct LiveRoom : Room {
    // Moves the clock while it waits, at the speed of real time.
    bool eventually(const std::function<bool()>& holds) {
        return kit::Eventually([&] {
            clock.Advance(1ms);
            return holds();
        });
    }
    bool isAboutToEnd() {
        // A deadline on Done shows that the view has noticed the loss and is waiting for another
        // join.
        return eventually([&] { return (*view)->Done().Deadline().has_value(); });
    }
    // Both sides send their candidates separately, the camera even before its offer.
    std::unique_ptr<webrtc::Peer> joinWithCamera() {
        // The payload type differs from the view's 96, so the two sides have to agree on one.
        const sdp::Codec h264{102, "H264", 90000, 0, "packetization-mode=1", {"nack", "nack pli"}};
        auto camera =
            webrtc::Peer::Open(
                clock, {.Media = {{.Kind = webrtc::Kind::Video, .Sends = true, .Codecs = {h264}}},
                        .Addresses = {net::Address::Loopback4()},
                        .Handlers = {.OnKeyFrameRequest = [this] { keyFrames++; }}})
                .value();
        // An empty join asks for no pings, so the next two messages from the view can only be its
        // answer and a candidate.
        send(kit::FromHex("0a00"));
        const auto offer = withoutCandidates(camera->Offer().value());
        for (const auto& candidate : camera->AwaitCandidates(context)) {
            const auto init = json::Encode(json::Value::Object({{"candidate", candidate.Text}}));
            // Field 4 is a trickle, and target 1 the connection that receives; with another target
            // the view would ignore it.
            send(Writer().Inner(4, Writer().Text(1, init).Varint(2, 1)).Encoded());
        }
        send(Writer().Inner(3, Writer().Text(2, offer)).Encoded());

        // The view's candidates aren't passed on: it must connect with the camera's early ones.
        EXPECT_TRUE(camera->Accept(withoutCandidates(hearText(2, 2))));
        EXPECT_TRUE(hearText(3, 1).starts_with(R"({"candidate":"candidate:)"));
        return camera;
    }
    static std::string withoutCandidates(std::string_view description) {
        std::string kept;
        for (const auto line : Split(description, '\n')) {
            // Drops the candidates from the description, so that the trickled ones are all the
            // other side gets.
            if (line.find("candidate") == std::string_view::npos) kept += Format("{}\n", line);
        }
        return kept;
    }
    std::string hearText(int outer, int inner) {
        const auto message = hear();
        return protobuf::Message::Parse(AsBytes(message))->Inner(outer)->Text(inner);
    }
    bool shows(webrtc::Peer& camera) {
        // Sends until one packet gets through, as the first may leave before the connection is up.
        // Comparing the source makes sure that it came from this camera and not from an earlier
        // one.
        return eventually([&] {
            (void)camera.Send(webrtc::Kind::Video,
                              {.Sequence = sequence++, .Payload = AsBytes("x")});
            return lastSource == camera.SSRC(webrtc::Kind::Video);
        });
    }

    // These two are atomic because callbacks of the peers write them while the test reads.
    std::atomic<uint32_t> lastSource = 0;
    std::atomic<int> keyFrames = 0;
    uint16_t sequence = 0;
};

TEST_F(LiveRoom, PlaysAlsoAfterASecondJoin) {
    watch({.Video = [&](const rtp::Packet& packet) { lastSource = packet.SSRC; }});
    auto camera = joinWithCamera();
    EXPECT_TRUE(shows(*camera));
    ASSERT_EQ(outcome(), "playing");
    EXPECT_TRUE(eventually([&] { return keyFrames == 1; }));

    camera->Close();
    ASSERT_TRUE(isAboutToEnd());
    // The second join falls within the 5 s of grace, as each try while waiting moves the clock by
    // only 1 ms.
    camera = joinWithCamera();
    EXPECT_TRUE(shows(*camera));
    // The new connection has asked for a key frame of its own.
    EXPECT_TRUE(eventually([&] { return keyFrames == 2; }));

    camera->Close();
    ASSERT_TRUE(isAboutToEnd());
    // Nobody joins this time, so the whole grace period passes and the view ends with the state of
    // the lost connection as its cause.
    clock.Advance(5s);
    ASSERT_TRUE((*view)->Done().Ended());
    EXPECT_EQ((*view)->Done().Cause().Text(), "simplisafe: livekit: connection closed");
    (*view)->Close();
}

}  // namespace
}  // namespace tarnwel::simplisafe::livekit
