/*
 * Tests remote views from the controller's side: requests go in as TLV8 writes, and a real WebRTC
 * peer plays the viewer. `connect` takes an offer, answers it and waits until media can flow; then
 * a test feeds frames through the fake driver and reads the packets that reach the viewer. The
 * clock moves only when a test or `eventually` advances it, so time limits are exact. Most checks
 * read the log, since the reason for an end shows nowhere else.
 */
#include "base/threads.h"
#include "internal/hapcam/fake_home_test.h"
#include "internal/hapcam/remote_media.h"
#include "media/webrtc/peer.h"
#include "tests/kit/interface.h"
#include "tests/kit/threads.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;
using fake::Inside;
using fake::Nested;
using tlv8::Byte;
using webrtc::Kind;

// The rate of 1001 kbit/s gives a peak of 1001 * 3 / 2 = 1501, rounded down, hence `AS:1501` and
// 1501000 bit/s. The limits follow the `c=` line, or the `m=` line if there is none, and the layer
// closes the video section. The header extension takes the next free number, 3 after 1 and 2,
// unless the description already has it, as with 9. Audio sections stay as they are.
TEST(RemoteOffer, GetsOneLayer) {
    const std::string uri = " urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id|";
    const std::string limits = "b=AS:1501|b=TIAS:1501000|";
    const std::string layer =
        "a=rid:1 send max-width=640;max-height=480;max-fps=15;max-br=1501000|a=simulcast:send 1|";
    const struct {
        std::string in;
        std::string out;
    } cases[] = {
        {"v=0|m=audio|c=1|", "v=0|m=audio|c=1|"},
        {"m=video|c=1|a=x|m=audio|c=2|",
         "m=video|c=1|" + limits + "a=x|a=extmap:1" + uri + layer + "m=audio|c=2|"},
        {"m=audio|c=2|a=extmap:1 a|a=extmap:2/sendonly b|m=video|",
         "m=audio|c=2|a=extmap:1 a|a=extmap:2/sendonly b|m=video|" + limits + "a=extmap:3" + uri +
             layer},
        {"m=video|a=extmap:9" + uri, "m=video|" + limits + "a=extmap:9" + uri + layer},
    };
    // Each bar in the cases stands for a line end, CR and LF.
    const auto lines = [](const std::string& text) {
        std::string joined;
        for (const char c : text) joined += c == '|' ? "\r\n" : std::string(1, c);
        return joined;
    };
    for (const auto& c : cases) {
        EXPECT_EQ(addRID(lines(c.in), {"", 640, 480, 15, 1001}), lines(c.out));
    }
}

struct RemoteView : fake::Home {
    struct packet {
        Kind kind;
        uint32_t ssrc;
        bool marker;
        uint16_t sequence;
        uint32_t timestamp;
        Bytes payload;
    };

    RemoteView() { Make(Secure{.ID = "cam:1"}); }

    tlv8::Items solicit() { return Ask(camera->WebRTC, "8053", {Nested(1, {Byte(1, 1)})}); }
    // Sends a request about the session in `offer` and returns the status: 0 for success, 1 for an
    // unknown session, 3 for a failure.
    int ask(hap::TypeCode point, const tlv8::Item& request) {
        return Ask(camera->WebRTC, point, {{1, offer.GetOrEmpty(1)}, request}).Byte(2);
    }
    int64_t active() { return camera->WebRTC->Char("8057")->Value().WholeOr(); }

    // Waits for something that needs the peers' timers.
    bool eventually(const std::function<bool()>& holds) {
        return kit::Eventually([&] {
            if (holds()) return true;
            // The count runs over the whole test, so all calls together move the clock by at most
            // 100 * 5 ms = 500 ms.
            if (ticks++ < 100) clock.Advance(5ms);  // always less than the tests' own steps
            return false;
        });
    }

    void connect() {
        offer = solicit();
        ASSERT_EQ(offer.Byte(4), 0) << log.Text();
        // The viewer numbers its codecs 96 and 111, not 99 and 110 as in the offer, so the two
        // sides have to match them by name.
        webrtc::Config config{
            .Media = {{Kind::Video, false, true, {{96, "H265", 90000, 0, "", {"nack pli"}}}},
                      {Kind::Audio, false, true, {{111, "opus", 48000, 2, "", {}}}}},
            .OnlyIPv4 = true};
        config.Handlers.OnState = [&](webrtc::State now) { state = now; };
        config.Handlers.OnPacket = [&](const webrtc::Track& track, const rtp::Packet& p) {
            packets.Offer({track.Kind, p.SSRC, p.Marker, p.Sequence, p.Timestamp, Copy(p.Payload)});
        };
        viewer = webrtc::Peer::Open(clock, config).value();
        answer = viewer->Answer(AsText(offer.GetOrEmpty(2))).value();
        ASSERT_EQ(ask("8054", {2, AsBytes(answer)}), 0) << log.Text();
        // The first key frame shows that the view's thread has its stream and is watching it.
        // Later counts can start from 1.
        ASSERT_TRUE(
            eventually([&] { return state == webrtc::State::Connected && driver.KeyFrames == 1; }));
    }

    // Derives the key as a viewer has to: from the base key and the key number in the offer, and
    // the SSRC of the stream.
    Bytes open(sframe::Suite suite, uint32_t ssrc, ByteView frame) {
        const auto given = Inside(offer, 5);
        const auto key = sframe::NewKey(suite, given.Uint(2).value(),
                                        sframe::StreamBaseKey(given.GetOrEmpty(1), ssrc));
        return key->Open({}, frame).value();
    }

    const kit::Interface lan{"cam0"};
    int ticks = 0;
    tlv8::Items offer;
    std::string answer;
    std::atomic<webrtc::State> state = webrtc::State::New;
    Queue<packet> packets{64};
    std::unique_ptr<webrtc::Peer> viewer;
};

TEST_F(RemoteView, SendsProtectedFrames) {
    connect();
    EXPECT_NE(AsText(offer.GetOrEmpty(2)).find("a=simulcast:send 1"), std::string::npos);
    EXPECT_EQ(kit::Show(driver.Asked.Pop(patient)), "2560x1440 3000");

    // With lengths, a header of 3 octets and a tag of 10, it is one octet too long for a packet.
    const std::string slice = "2601" + std::string(size_t{2} * 1174, 'e');
    const auto delimiter = kit::FromHex("00000001 460150");
    const auto picture = kit::FromHex("00000001 460150 000001 4001aa 000001" + slice);
    // This picture is nothing but a delimiter, so no packet may come of it. The first packet below
    // belongs to the second picture.
    driver.Feed(&Sink::H265, ByteView(delimiter), 0U);
    driver.Feed(&Sink::H265, ByteView(picture), 9000U);
    const auto first = packets.Pop(patient).value();
    const auto last = packets.Pop(patient).value();
    // The first octet is 80 for the first part and 40 for the last. Only the last packet has the
    // marker.
    EXPECT_EQ(Format("{:x} {} {}, {:x} {} {}", first.payload[0], first.payload.size(), first.marker,
                     last.payload[0], last.payload.size(), last.marker),
              "80 1200 false, 40 2 true");
    EXPECT_EQ(last.timestamp, first.timestamp);
    Bytes frame = Copy(ByteView(first.payload).subspan(1));
    frame.push_back(last.payload[1]);
    // The delimiter is gone, and each unit has its length in front: 3, then 0x498 = 1176.
    EXPECT_EQ(Hex(open(sframe::Suite{6}, first.ssrc, frame)), "000000034001aa00000498" + slice);

    const auto say = [&](uint32_t timestamp, const char* text) {
        driver.Feed(&Sink::Audio, rtp::Packet{.Timestamp = timestamp, .Payload = AsBytes(text)});
    };
    say(0, "one");
    Write(camera->Mic, "11A", true);
    // A muted packet is dropped before it gets a sequence number. The viewer sees the numbers go
    // up by 1 while the timestamps go from 0 to 1920, so it takes the gap for silence, not for
    // loss.
    say(960, "muted");
    Write(camera->Mic, "11A", false);
    say(1920, "two");
    const auto one = packets.Pop(patient).value();
    const auto two = packets.Pop(patient).value();
    EXPECT_EQ(
        Format("{:x} {} {}", two.payload[0], static_cast<uint16_t>(two.sequence - one.sequence),
               two.timestamp - one.timestamp),
        "c0 1 1920");
    // The payload is a whole frame, marked c0 as both first and last, so it opens without being
    // joined.
    EXPECT_EQ(AsText(open(sframe::Suite{8}, two.ssrc, ByteView(two.payload).subspan(1))), "two");

    EXPECT_EQ(ask("8056", Byte(2, 1)), 0);
    EXPECT_EQ(active(), 0);
    // The count covers video only: one picture, without the empty one and the sound.
    EXPECT_TRUE(log.Has(Hex(offer.GetOrEmpty(1)) + " ended (Home closed it), 1 frames"));
    EXPECT_TRUE(
        kit::Eventually([&] { return driver.Open == 0 && state == webrtc::State::Closed; }));
}

TEST_F(RemoteView, TakesRequestsWhileItRuns) {
    connect();
    // The same answer was fine in `connect`, but a view takes only one.
    EXPECT_EQ(ask("8054", {2, AsBytes(answer)}), 3);
    EXPECT_EQ(ask("8056", Byte(2, 7)), 3);
    EXPECT_EQ(ask("805C", Nested(2, {{1, Bytes(32, 1)}, Byte(2, 9)})), 0);
    EXPECT_TRUE(log.Last().ends_with(": 1 talk-back keys"));
    // The ids 0 to 255 fill the set, with 9 already in it, and the other 44 are ignored.
    for (int id = 0; id < 300; id++) {
        ask("805C",
            Nested(2, {{1, Bytes(32, 1)},
                       {2, Bytes{static_cast<uint8_t>(id), static_cast<uint8_t>(id >> 8)}}}));
    }
    EXPECT_TRUE(log.Last().ends_with(": 256 talk-back keys"));

    const auto reoffer = [&](std::string_view sdp) {
        return Ask(camera->WebRTC, "8058", {{1, offer.GetOrEmpty(1)}, {2, AsBytes(sdp)}});
    };
    // A failed new offer leaves the view running, as the next one shows.
    EXPECT_EQ(reoffer("nonsense").Byte(3), 3);
    const auto answered = reoffer(viewer->Offer().value());
    EXPECT_EQ(kit::Show(viewer->Accept(AsText(answered.GetOrEmpty(2)))), "ok");

    const auto picture = kit::FromHex("000001 2601ee");
    driver.Feed(&Sink::H265, ByteView(picture), 0U);
    ASSERT_TRUE(packets.Pop(patient));
    // The clock has to pass the smallest gap between key frames, or the request would be dropped.
    clock.Advance(2s);
    viewer->RequestKeyFrame();
    EXPECT_TRUE(kit::Eventually([&] { return driver.KeyFrames == 2; }));
    viewer->RequestKeyFrame();  // too soon

    viewer->Close();
    EXPECT_TRUE(log.Await("ended (the connection closed)"));
    EXPECT_EQ(driver.KeyFrames, 2);
    // The view has left the list by itself, so its session is unknown now.
    EXPECT_EQ(ask("8056", Byte(2, 1)), 1);
}

TEST_F(RemoteView, EndsWithTheCamerasStreamItsSwitchOrThePairing) {
    Scope pairing(Context::Root(clock));
    // The views of all cases hang on this pairing, so the case that cancels it comes last.
    writer.Pairing = pairing;
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"the camera ended it", [&] { driver.EndStream(); }},
        {"Home turned the camera off", [&] { Write(camera->Global, "21B", 0); }},
        {"removed", [&] { pairing.Cancel(Error("removed")); }},
    };
    for (const auto& [reason, cause] : cases) {
        Write(camera->Global, "21B", 1);
        // `connect` waits for a count of exactly 1, so the count of the last round must go.
        driver.KeyFrames = 0;
        connect();
        cause();
        EXPECT_TRUE(log.Await(Format("ended ({})", reason)));
        EXPECT_TRUE(kit::Eventually([&] { return state == webrtc::State::Closed; }));
    }
}

TEST_F(RemoteView, OneOfSevenAtOnceIsRefusedAndTheRestExpire) {
    std::atomic<int> refused = 0;
    Threads threads;
    // All seven ask under one controller, so none can push another out. Places are reserved before
    // the slow gathering, so exactly one is refused.
    for (int i = 0; i < 7; i++) threads.Start("hub", [&] { refused += solicit().Byte(4) == 2; });
    threads.Join();
    EXPECT_EQ(refused, 1);
    EXPECT_EQ(active(), 6);
    EXPECT_TRUE(log.Has("camera remote view: 6 already"));

    clock.Advance(60s);
    EXPECT_TRUE(log.Await("ended (the viewer never connected), 0 frames", 6));
    offer = solicit();
    EXPECT_EQ(active(), 1);
    EXPECT_EQ(ask("8054", {2, AsBytes("nonsense")}), 3);
    EXPECT_TRUE(log.Await("ended (its answer didn't apply)"));
    solicit();
    camera->Close();
    EXPECT_TRUE(log.Has("ended (the helper stopped)"));
    EXPECT_EQ(active(), 0);
    // No viewer connected, so the driver was never asked for a stream.
    EXPECT_EQ(driver.Starts, 0);
}

TEST_F(RemoteView, AControllerWithoutViewsReplacesAViewOfOneWithMany) {
    writer.Controller = "guest";
    // The guest holds all six places. Each of the five others takes one from it, until six
    // controllers have one each and nobody has more than a newcomer would get.
    for (int i = 0; i < 6; i++) EXPECT_EQ(solicit().Byte(4), 0);
    for (const char* one : {"a", "b", "c", "d", "e"}) {
        writer.Controller = one;
        EXPECT_EQ(solicit().Byte(4), 0) << one;
    }
    writer.Controller = "f";
    EXPECT_EQ(solicit().Byte(4), 2) << "each has one";
    EXPECT_EQ(active(), 6);
    EXPECT_EQ(log.Count("ended (another viewer took its place)"), 5U);
}

TEST_F(RemoteView, NoneOutlivesASwitchThatTurnsTheCameraOffMeanwhile) {
    for (int round = 0; round < 60; round++) {
        Write(camera->Global, "21B", 1);
        const Thread hub("hub", [&] { solicit(); });
        // Each round waits longer, from 0 to 2950 yields, so that the switch falls at different
        // points of making the offer.
        for (int i = 0; i < 50 * round; i++) std::this_thread::yield();
        Write(camera->Global, "21B", 0);
    }
    EXPECT_EQ(active(), 0);
}

TEST_F(RemoteView, Refusals) {
    const struct {
        hap::ServicePtr service;
        hap::TypeCode type;
        const char* answer;
    } switches[] = {{camera->Global, "21B", "040101"},
                    {camera->Global, "8041", "040102"},
                    {camera->WebRTC, "8041", "040102"}};
    for (const auto& one : switches) {
        Write(one.service, one.type, 0);
        EXPECT_EQ(Hex(tlv8::Encode(solicit())), one.answer);
        // Each switch is turned on again, so that the next one is tested alone.
        Write(one.service, one.type, 1);
    }
    EXPECT_EQ(Write(camera->WebRTC, "8054", "AQU="), "-70410");

    lan.Change("link set down");
    // One try more than there are places: if a failed offer kept its place, the seventh would log
    // another error.
    for (int i = 0; i < 7; i++) EXPECT_EQ(solicit().Byte(4), 2);
    EXPECT_EQ(log.Count("camera remote view: no ICE candidates"), 7U);  // all places are free again
}

TEST_F(RemoteView, FreesItsPlaceWithoutAThread) {
    kit::WithoutThreads([&] {
        for (int i = 0; i < 7; i++) EXPECT_EQ(solicit().Byte(4), 2);
    });
    EXPECT_EQ(solicit().Byte(4), 0) << log.Text();
}

}  // namespace
}  // namespace tarnwel::hapcam
