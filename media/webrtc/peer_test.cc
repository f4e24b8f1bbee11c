/*
 * Connects two peers in one process over loopback: a camera that only sends video and a viewer
 * that only receives it. connect() passes the offer and answer between them and waits until both
 * are connected; then a test sends from the camera and checks what the viewer's handlers recorded.
 * Handlers may run on other threads, so they write to atomics and a queue, and the tests wait for
 * results with Eventually or Pop. The last test opens only a camera, with a relay that doesn't
 * answer.
 */
#include "media/webrtc/peer.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "base/wait.h"
#include "platform/net/tcp.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"

namespace tarnwel::webrtc {
namespace {

// One flag gives both ends matching configs: true makes the video send-only, false receive-only.
Config configOf(bool sends, Handlers handlers = {}) {
    const sdp::Codec h265{99, "H265", 90000, 0, "profile-id=1", {"nack", "ccm fir"}};
    return {.Media = {{Kind::Video, sends, !sends, {h265}}},
            .OnlyIPv4 = sends,
            .Addresses = {net::Address::Loopback4()},
            .Handlers = std::move(handlers)};
}

struct Call : testing::Test {
    // Returns when both sides have their keys.
    void connect(Handlers ofViewer) {
        camera = Peer::Open(clock, configOf(true, {.OnState = [&](State now) { cameraState = now; },
                                                   .OnKeyFrameRequest = [&] { keyFrames++; }}))
                     .value();
        // Replaces an OnState that the test may have passed, because the wait below depends on
        // viewerState.
        ofViewer.OnState = [&](State now) { viewerState = now; };
        viewer = Peer::Open(clock, configOf(false, std::move(ofViewer))).value();
        // Sending before the keys exist must fail. It still uses up sequence number 0, so the
        // first packet that arrives in a test carries 1.
        EXPECT_EQ(kit::Show(send()), ErrNotConnected.Text);
        ASSERT_TRUE(camera->Accept(viewer->Answer(camera->Offer().value()).value()));
        ASSERT_TRUE(kit::Eventually(
            [&] { return cameraState == State::Connected && viewerState == State::Connected; }));
    }

    Result<void> send() {
        return camera->Send(Kind::Video, {.Marker = true,
                                          .Sequence = sequence++,
                                          .Timestamp = 9,
                                          .Payload = AsBytes("picture")});
    }

    SystemClock clock;
    const Scope context{Context::Root(clock), kit::Patience};
    std::atomic<State> cameraState = State::New;
    std::atomic<State> viewerState = State::New;
    std::atomic<int> keyFrames = 0;
    std::atomic<int> packets = 0;
    Queue<std::string> events{8};
    uint16_t sequence = 0;
    // The peers are declared after the state that their handlers write to, so they are destroyed
    // before it.
    std::unique_ptr<Peer> camera;
    std::unique_ptr<Peer> viewer;
};

TEST_F(Call, CarriesPacketsOneWayAndRequestsTheOther) {
    connect({.OnTrack =
                 [&](const Track& track) {
                     events.Offer(Format("{} {} {}", Text(track.Kind), track.Codec, track.SSRC));
                     viewer->RequestKeyFrame();
                 },
             .OnPacket =
                 [&](const Track&, const rtp::Packet& p) {
                     events.Offer(Format("{} {} {} {} {}", p.PayloadType, p.Marker, p.Sequence,
                                         p.Timestamp, AsText(p.Payload)));
                 }});
    ASSERT_TRUE(send());
    EXPECT_EQ(kit::Show(events.Pop(context)), Format("video H265 {}", camera->SSRC(Kind::Video)));
    EXPECT_EQ(kit::Show(events.Pop(context)), "99 true 1 9 picture");
    EXPECT_TRUE(kit::Eventually([&] { return keyFrames == 1; }));
    // The viewer is connected, but its config sends no video, which gives the same error.
    EXPECT_EQ(kit::Show(viewer->Send(Kind::Video, {})), ErrNotConnected.Text);
}

TEST_F(Call, AFrameLargerThanTheSocketsBufferArrivesWhole) {
    const auto shape = [](const std::string& how) {
        ASSERT_EQ(std::system(("tc qdisc " + how).c_str()), 0);
    };
    connect({.OnPacket = [&](const Track&, const rtp::Packet&) { packets++; }});
    // Throttles loopback only once the connection is up. The 600 payloads of 1100 bytes make
    // 660,000 bytes, about 130 ms at 40 Mbit/s, and fit into the limit of 4 MB, so the shaper has
    // room to queue them.
    shape("add dev lo root tbf rate 40mbit burst 4k limit 4m");
    constexpr int count = 600;
    const Bytes payload(1100);
    for (int i = 0; i < count; i++) {
        ASSERT_TRUE(camera->Send(Kind::Video, {.Sequence = sequence++, .Payload = payload}));
    }
    EXPECT_TRUE(kit::Eventually([&] { return packets == count; })) << packets;
    shape("del dev lo root");
}

TEST_F(Call, AHandlerMayCloseItAndIsTheLast) {
    connect({.OnTrack = [&](const Track&) { viewer->Close(); },
             .OnPacket = [&](const Track&, const rtp::Packet&) { packets++; }});
    ASSERT_TRUE(send());
    EXPECT_TRUE(kit::Eventually([&] { return cameraState == State::Closed; }));
    viewer.reset();
    EXPECT_EQ(packets, 0);
    // The camera was told of the close, but the viewer's own OnState isn't called for a Close of
    // its own.
    EXPECT_EQ(viewerState, State::Connected);
}

TEST_F(Call, CloseFromOtherThreadsWaitsForTheRunningHandler) {
    Signal entered;
    connect({.OnPacket = [&](const Track&, const rtp::Packet&) {
        entered.Set();
        // Waits until the other side has noticed the close: by then Close is waiting, or has
        // returned.
        EXPECT_TRUE(kit::Eventually([&] { return cameraState == State::Closed; }));
        packets++;
    }});
    // The first packet keeps the handler busy; the second must not reach it after the close. So
    // packets is 1 when either Close returns: 0 would mean that it hadn't waited.
    ASSERT_TRUE(send() && send());
    ASSERT_TRUE(entered.Wait(context));
    const auto close = [&] {
        viewer->Close();
        EXPECT_EQ(packets, 1);
    };
    const Thread other("closer", close);
    close();
}

TEST_F(Call, ARelayThatStallsDelaysNeitherCandidatesNorTheClose) {
    const auto listener = net::TcpListener::Listen({net::Address::Loopback4(), 0}).value();
    auto config =
        configOf(true, {.OnCandidate = [&](const Candidate& c) { events.Offer(c.Text); }});
    config.Servers = {{{"turns:" + listener->Local().Text()}}};
    camera = Peer::Open(clock, config).value();
    // Held open but left without a reply, so the camera is stuck in the TLS handshake.
    const auto stalled = listener->Accept(context).value();
    EXPECT_EQ(camera->Offer().value().find("end-of-candidates"), std::string::npos);
    EXPECT_TRUE(kit::Show(events.Pop(context)).ends_with("typ host"));
    camera->Close();
    EXPECT_EQ(camera->AwaitCandidates(context).size(), 1U);
    // The wait was ended by Close and not by the test's time limit.
    EXPECT_FALSE(context.Ended());

    config.Servers = {{{"turn:host:port"}}};
    EXPECT_FALSE(Peer::Open(clock, config));
}

}  // namespace
}  // namespace tarnwel::webrtc
