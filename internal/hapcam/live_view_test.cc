/*
 * Plays the part of Home against a camera that has a fake driver and a clock which the tests
 * advance. A `viewer` opens real UDP sockets, `setUp` exchanges ports, keys and SSRCs with the
 * camera, and `select` or `control` starts and ends the view. Media is fed in as the driver would
 * deliver it and read from the viewer's sockets, or sent the other way. The view runs on its own
 * threads, so the tests wait for its 500 ms timer before they move the clock, and poll for what
 * follows an end.
 */
#include <deque>
#include <filesystem>

#include "internal/hapcam/core.h"
#include "internal/hapcam/fake_home_test.h"
#include "media/rtp/rtcp.h"
#include "platform/net/udp.h"
#include "platform/srtp/srtp.h"
#include "tests/kit/interface.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;
using fake::Inside;
using fake::Nested;
using tlv8::Byte;
using tlv8::Uint;

// Made by x264 and x265, for 320×240.
constexpr char h264SPS[] = "6764000dacd94141fb011000000300100000030320f1429960";
constexpr char h265SPS[] =
    "42010101600000030090000003000003003ca00a080f165959a4932bc05a020000030002000003003210";

// The controller's socket for the video or the sound.
struct port {
    port(const net::Address& host, uint8_t suite, uint8_t fill)
        : socket(net::UdpSocket::Open({.Bind = {host, 0}, .ReceiveBuffer = 1 << 22}).value()),
          suite(suite),
          key(suite == 1 ? 32 : 16, fill) {
        // Suites above 1 leave `sender` and `receiver` empty, and `next` and `send` then pass
        // datagrams on unprotected.
        if (suite > 1) return;
        const srtp::Keys keys{suite == 1 ? srtp::Suite::Aes256Sha1_80 : srtp::Suite::Aes128Sha1_80,
                              key, salt};
        sender = srtp::Sender::New(keys).value();
        receiver = srtp::Receiver::New(keys).value();
    }

    tlv8::Items keys() const { return {Byte(1, suite), {2, key}, {3, salt}}; }

    // Skips datagrams of the other kind for good, so media must be read before a report that was
    // sent after it. Without SRTP the result points into `buffer`, which the next call overwrites.
    ByteView next(const Context& context, bool control) {
        while (true) {
            const auto datagram =
                std::span(buffer).first(socket->Receive(context, buffer).value().Length);
            // Media and RTCP share the socket. The header that tells them apart isn't encrypted,
            // so this works before the datagram is unprotected.
            if (rtp::IsRTCP(datagram) != control) continue;
            if (!receiver) return datagram;
            return (control ? receiver->UnprotectRTCP(datagram) : receiver->Unprotect(datagram))
                .value();
        }
    }
    rtp::Packet packet(const Context& context) { return rtp::Parse(next(context, false)).value(); }
    rtp::SenderReport report(const Context& context) {
        return std::get<rtp::SenderReport>(rtp::ParseRTCP(next(context, true)).value().at(0));
    }

    void send(const rtp::Packet& packet) {
        Bytes octets;
        rtp::Marshal(packet, octets);
        ASSERT_TRUE((!sender || sender->Protect(octets)) && socket->Send(octets, camera));
    }
    // All the packets go into one compound datagram, in the given order.
    void send(const std::vector<rtp::Control>& packets) {
        Bytes octets;
        for (const auto& one : packets) rtp::AppendRTCP(octets, one);
        ASSERT_TRUE((!sender || sender->ProtectRTCP(octets)) && socket->Send(octets, camera));
    }

    std::unique_ptr<net::UdpSocket> socket;
    uint8_t suite;
    Bytes key;
    Bytes salt = Bytes(14, 9);
    std::optional<srtp::Sender> sender;
    std::optional<srtp::Receiver> receiver;
    alignas(uint32_t) std::array<uint8_t, 1500> buffer{};

    // From the camera's answer.
    net::Endpoint camera;
    // The camera's SSRC as its answer to the setup gave it, which reports and key frame requests
    // must name.
    uint32_t ssrc = 0;
};

// A controller with its session id and two sockets. The different fills give video and audio
// different keys, so a mix-up of the two would fail to decrypt.
struct viewer {
    explicit viewer(uint8_t number, uint8_t suite = 0,
                    const net::Address& host = net::Address::Loopback4())
        : id(16, number), host(host), video(host, suite, 1), audio(host, suite, 2) {}

    Bytes id;
    net::Address host;
    port video;
    port audio;
    std::string announced;  // the camera's address
};

struct LiveView : fake::Home {
    LiveView() { Make(); }

    // Returns the status of the answer.
    int setUp(viewer& who) {
        const auto answer = Ask(camera->Secure() ? camera->MultiTier : camera->Stream, "118",
                                {{1, who.id},
                                 Nested(3, {Byte(1, who.host.Is6()),
                                            {2, AsBytes(who.host.WithZone(0).Text())},
                                            Uint(3, who.video.socket->Local().Port),
                                            Uint(4, who.audio.socket->Local().Port)}),
                                 Nested(4, who.video.keys()),
                                 Nested(5, who.audio.keys())});
        // The address and the SSRCs are read whatever the status is, so a refusal must carry these
        // fields too.
        const auto address = Inside(answer, 3);
        who.announced = AsText(address.GetOrEmpty(2));
        // Camera and viewer are on the same machine and share the address. `who.host` still has
        // its zone, which the announced text lacks.
        who.video.camera = {who.host, static_cast<uint16_t>(address.Uint(3).value())};
        who.audio.camera = {who.host, static_cast<uint16_t>(address.Uint(4).value())};
        who.video.ssrc = static_cast<uint32_t>(answer.Uint(6).value());
        who.audio.ssrc = static_cast<uint32_t>(answer.Uint(7).value());
        return answer.Byte(2);
    }

    // 1280×720 under the payload type 97, and 16 kHz under 111.
    std::string select(const viewer& who, uint8_t command, uint8_t packetTime = 20) {
        // Command 1 starts the view and 0 ends it. The selection is sent in full either way.
        const tlv8::Items video = {Nested(3, {Uint(1, 1280), Uint(2, 720), Byte(3, 30)}),
                                   Nested(4, {Byte(1, 97), Uint(3, 299), Uint(5, 1000)})};
        const tlv8::Items audio = {Byte(1, 3), Nested(2, {Byte(3, 1), Byte(4, packetTime)}),
                                   Nested(3, {Byte(1, 111)})};
        return Write(camera->Stream, "117",
                     EncodeBase64(tlv8::Encode({Nested(1, {{1, who.id}, Byte(2, command)}),
                                                Nested(2, video), Nested(3, audio)})));
    }
    std::string start(const viewer& who) { return select(who, 1); }
    std::string end(const viewer& who) { return select(who, 0); }

    // Returns when the view waits for its first report.
    void watch(viewer& who, uint8_t packetTime = 20) {
        ASSERT_EQ(setUp(who), 0);
        ASSERT_EQ(select(who, 1, packetTime), "ok");
        // By then the driver has started and the view has asked for its first key frame, so
        // `KeyFrames` is at 1.
        clock.AwaitTimer(500ms);
    }

    // Moves the clock, report by report.
    void pass(Duration time) {
        // One large jump would give a single report in place of those missed. With steps of 500
        // ms, `pass(2s)` gives four.
        for (; time > 0s; time -= 500ms) {
            clock.Advance(500ms);
            clock.AwaitTimer(500ms);
        }
    }

    // Sends the packet. The key frame request that follows shows that the camera has read it.
    void tell(port& from, rtp::Control packet) {
        // Both packets travel in one datagram and the camera takes them in order, so the raised
        // count proves that `packet` was handled. Tests that compare exact key frame counts can't
        // use this.
        const int before = driver.KeyFrames;
        from.send({std::move(packet), rtp::PictureLoss{5, from.ssrc}});
        ASSERT_TRUE(kit::Eventually([&] { return driver.KeyFrames > before; }));
    }

    void feedVideo(uint32_t ssrc, int sequence, uint32_t timestamp,
                   ByteView payload = AsBytes("a")) {
        driver.Feed(&Sink::Video, rtp::Packet{.Marker = true,
                                              .Sequence = static_cast<uint16_t>(sequence),
                                              .Timestamp = timestamp,
                                              .SSRC = ssrc,
                                              .Payload = payload});
    }
    void feedAudio(uint32_t ssrc, uint32_t timestamp, const char* payload = "f8aa") {
        const auto octets = kit::FromHex(payload);
        driver.Feed(&Sink::Audio,
                    rtp::Packet{.Timestamp = timestamp, .SSRC = ssrc, .Payload = octets});
    }

    // TLV8 for type 1, length 1, value 1.
    bool inUse() { return Hex(Octets(camera->Stream->Char("120")->Value())) == "010101"; }
    // The stream is closed on the view's own thread, after the end has been logged, so this has to
    // poll.
    bool streamClosed() {
        return kit::Eventually([&] { return driver.Open == 0; });
    }
};

TEST_F(LiveView, WorksBothWaysInEverySuite) {
    // Each round needs the camera free again, which the end of the round before checks.
    for (const uint8_t suite : {uint8_t{0}, uint8_t{1}, uint8_t{2}}) {
        viewer phone(suite, suite);
        watch(phone);
        EXPECT_EQ(phone.announced, "127.0.0.1");
        EXPECT_EQ(kit::Show(driver.Asked.Pop(patient)), "1280x720 299");
        EXPECT_TRUE(inUse());

        feedVideo(7, 500, 9000, AsBytes("picture"));
        const auto got = phone.video.packet(patient);
        // The payload type comes from the selection and the SSRC from the setup; the driver's own
        // SSRC, 7, must not get through.
        EXPECT_EQ(Format("{} {} {} {}", got.Marker, got.PayloadType, got.SSRC, AsText(got.Payload)),
                  Format("true 97 {} picture", phone.video.ssrc));
        feedAudio(8, 0);
        const auto sound = phone.audio.packet(patient);
        EXPECT_EQ(Format("{} {} {}", sound.PayloadType, sound.SSRC, Hex(sound.Payload)),
                  Format("111 {} f8aa", phone.audio.ssrc));

        pass(500ms);
        const auto report = phone.video.report(patient);
        // One packet with the 7 octets of "picture"; headers don't count.
        EXPECT_EQ(
            Format("{} {} {} {}", report.Sender, report.RTPTime, report.Packets, report.Octets),
            Format("{} 9000 1 7", phone.video.ssrc));
        EXPECT_EQ(report.NTPTime, rtp::NTPTime(clock.Now().Wall));
        EXPECT_EQ(phone.audio.report(patient).RTPTime, sound.Timestamp);
        // Each socket has its own reader: the view's main thread for video, a second thread for
        // audio. Both must take RTCP.
        tell(phone.video, rtp::ReceiverReport{5, {}});
        tell(phone.audio, rtp::ReceiverReport{5, {}});

        driver.Feed(&Sink::VideoCame, 15000U);  // the driver is still converting it
        pass(500ms);
        EXPECT_EQ(phone.video.report(patient).RTPTime, 15000U);

        EXPECT_EQ(end(phone), "ok");
        EXPECT_FALSE(inUse());
        EXPECT_TRUE(streamClosed());
    }
}

TEST_F(LiveView, VideoContinuesAcrossSourcesAndKeepsItsGaps) {
    viewer phone(1);
    watch(phone);
    // The first packet, 65535, goes out as 1, so 65534 would be 0 and 2 becomes 4 across the wrap.
    // Source 8 continues at 5, and its time starts 3000 after the newest, 15000. From 4294967000
    // to 704 is 1000 with the wrap, hence 19000.
    const struct {
        uint32_t ssrc;
        int sequence;
        uint32_t timestamp;
        const char* out;  // null: dropped
    } steps[] = {
        {7, 65535, 9000, "1 9000"},
        {7, 65534, 6000, nullptr},  // before the first
        {7, 2, 15000, "4 15000"},
        {7, 0, 12000, "2 12000"},  // late
        {8, 100, 4294967000, "5 18000"},
        {8, 99, 0, nullptr},  // would be the first source's 4 again
        {8, 101, 704, "6 19000"},
        {8, 20100, 704, "20005 19000"},
        {8, 102, 704, nullptr},  // the floor has moved
        {8, 40100, 704, "40005 19000"},
    };
    for (const auto& step : steps) {
        feedVideo(step.ssrc, step.sequence, step.timestamp);
        // A packet that wrongly came out would be read in the next step and fail there, so the
        // last step must not be a dropped one.
        if (step.out == nullptr) continue;
        const auto got = phone.video.packet(patient);
        EXPECT_EQ(Format("{} {}", got.Sequence, got.Timestamp), step.out);
    }
    end(phone);
    // The gaps are 2 before number 4, 19998 before 20005 and 19999 before 40005. Packets that fill
    // a gap later aren't subtracted. The 4 late ones are the one that was sent and the three that
    // were dropped.
    EXPECT_TRUE(log.Has("; 39999 packets missing from the camera, 4 late;")) << log.Text();
}

TEST_F(LiveView, SoundIsRegroupedAndCountedInHomesClock) {
    viewer phone(1);
    watch(phone, 40);
    std::optional<uint32_t> base;
    const auto next = [&] {
        const auto got = phone.audio.packet(patient);
        // The start of the outgoing timestamps isn't known, so the test counts from the first. The
        // signed difference lets an earlier time show as negative.
        if (!base) base = got.Timestamp;
        return Format("{} {} {}", got.Sequence, static_cast<int32_t>(got.Timestamp - *base),
                      Hex(got.Payload));
    };
    // This is 960 before the wrap, which is 20 ms in Opus's 48 kHz clock. The next frame, at 0,
    // follows directly, and the two fill one packet of 40 ms.
    feedAudio(8, 4294966336, "f8aa");
    feedAudio(8, 0, "f8bb");
    EXPECT_EQ(next(), "1 0 fb02aabb");
    // 1920 before the first in the 48 kHz clock, so 640 before it at 16 kHz. The packet already
    // holds two frames and goes out as it is.
    feedAudio(8, 4294964416, "f9ccdd");  // older than the first
    EXPECT_EQ(next(), "2 -640 f9ccdd");

    // Writing true mutes the microphone. The frame fed meanwhile is lost but uses up no sequence
    // number: the next packet is 3.
    EXPECT_EQ(Write(camera->Mic, "11A", true), "ok");
    feedAudio(8, 960, "f9eeee");
    EXPECT_EQ(Write(camera->Mic, "11A", false), "ok");
    // 3840 after the first, so 1280 at 16 kHz. It goes out alone, and the new source is placed
    // 640, or 40 ms, behind it.
    feedAudio(8, 2880, "f811");
    feedAudio(9, 77, "f92233");
    EXPECT_EQ(next(), "3 1280 f811");
    EXPECT_EQ(next(), "4 1920 f92233");
}

TEST_F(LiveView, TalkBackReachesTheDriverUnlessMutedOrForged) {
    viewer phone(1);
    watch(phone);
    uint16_t sequence = 0;
    const auto say = [&](port& on, uint32_t timestamp, const char* text) {
        on.send({.PayloadType = 111,
                 .Sequence = ++sequence,
                 .Timestamp = timestamp,
                 .SSRC = 5,
                 .Payload = AsBytes(text)});
        // Waits until the camera has read the packet. Otherwise a change of the mute could
        // overtake it.
        tell(on, rtp::ReceiverReport{5, {}});
    };
    say(phone.audio, 4294967196, "hello");
    say(phone.video, 0, "wrong socket");
    Write(camera->Speaker, "11A", true);
    say(phone.audio, 0, "muted");
    Write(camera->Speaker, "11A", false);
    // Sent past `sender`, with ten zero octets where the SRTP tag belongs. That "there" still
    // arrives shows that the reader goes on after such a datagram.
    const auto forged = kit::FromHex("806f0009 00000000 00000005 aabb 00000000000000000000");
    ASSERT_TRUE(phone.audio.socket->Send(forged, phone.audio.camera));
    say(phone.audio, 220, "there");

    const auto first = driver.Talked.Pop(patient).value();
    const auto second = driver.Talked.Pop(patient).value();
    // From 4294967196 to 220 is 320 with the wrap, and a rate of 16 kHz makes that 960 in the 48
    // kHz clock. Only the difference is fixed, since the camera picks the start at random.
    EXPECT_EQ(Format("{} {} {}", first.second, second.second, second.first - first.first),
              "hello there 960");
}

TEST_F(LiveView, AsksForKeyFramesAfterLossAndEveryTenSeconds) {
    viewer phone(1);
    watch(phone);
    EXPECT_EQ(driver.KeyFrames, 1);
    // Packet 2 is missing at the first report, but no request is due so soon. The loss counts as
    // seen, so the later reports up to 2s don't ask for it either.
    feedVideo(7, 1, 0);
    feedVideo(7, 3, 0);  // too soon after the last
    pass(2s);
    feedVideo(7, 5, 0);
    feedVideo(7, 4, 0);  // it was only late
    pass(500ms);
    EXPECT_EQ(driver.KeyFrames, 1);
    // Packet 6 is a new loss, and by the report at 3s the last request is old enough. The next one
    // without a loss is due 10s later, at 13s.
    feedVideo(7, 7, 0);
    pass(500ms);
    EXPECT_EQ(driver.KeyFrames, 2);
    pass(9500ms);
    EXPECT_EQ(driver.KeyFrames, 2);
    pass(500ms);
    EXPECT_EQ(driver.KeyFrames, 3);
}

TEST_F(LiveView, EndsWhenHomeIsSilentAndLogsASummary) {
    viewer phone(1);
    watch(phone);
    // An H.264 aggregation packet: a unit of length 0, then the SPS with its 25 (0x19) octets. The
    // empty unit must not end the search for the size.
    feedVideo(7, 1, 0, kit::FromHex(std::string("18 0000 0019") + h264SPS));
    // The numbers go from 1 to 4, so 2 are missing. With the 12 octets of the RTP header, 989
    // makes 1001 and exceeds the MTU of 1000, while 988 just fits. In all, 40 pictures and 38563
    // octets in 20s give 2 fps and 15 kbit/s.
    for (int i = 2; i <= 40; i++) feedVideo(7, i + 2, 0, Bytes(i == 2 ? 989 : 988, 1));
    feedAudio(8, 0);
    pass(14500ms);
    // Only the entry with the video's SSRC may count as lost by Home, so the summary says 3 and
    // not 9.
    tell(phone.video, rtp::ReceiverReport{5,
                                          {{.Media = phone.video.ssrc, .TotalLost = 3},
                                           {.Media = phone.audio.ssrc, .TotalLost = 9}}});
    // Now Home has been silent for exactly 5s, which is still allowed.
    pass(5s);
    EXPECT_EQ(log.Text(), "");
    // `pass` would go on to wait for a timer that the ended view no longer sets.
    clock.Advance(500ms);
    EXPECT_TRUE(streamClosed());
    EXPECT_FALSE(inUse());
    EXPECT_EQ(
        log.Text(),
        "camera: no RTCP from Home for 5s; stopping\n"
        "camera Door: live view ended after 20s (Home stopped answering); Home asked for "
        "1280x720 at 30 fps, 299 kbit/s, MTU 1000; the camera sent 320x240 (H.264 profile 100 "
        "level 13), 2 fps, 15 kbit/s; 2 packets missing from the camera, 0 late, 1 over the "
        "MTU; Home lost 3; audio 1 packets in, 1 out at 20 ms\n");
}

TEST_F(LiveView, EveryEndFreesTheCamera) {
    const auto descriptors = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    viewer phone(1);
    Scope pairing(Context::Root(clock));
    // Sessions set up from here on hang on this scope, so cancelling it ends their view with the
    // cause as the reason.
    writer.Pairing = pairing;
    const auto homeSwitch = camera->core().home.add();
    const struct {
        const char* reason;
        std::function<void()> cause;
    } cases[] = {
        {"Home closed it", [&] { end(phone); }},
        {"Home started it again", [&] { setUp(phone); }},
        {"the camera ended it", [&] { driver.EndStream(); }},
        {"the helper stopped", [&] { camera->Close(); }},
        {"Home turned the camera off",
         [&] {
             // Switching off ends the view; switching on again lets the next case start one.
             for (const bool on : {false, true}) EXPECT_TRUE(homeSwitch->OnWrite(on));
         }},
        {"the phone was removed", [&] { pairing.Cancel(Error("the phone was removed")); }},
    };
    // Taken after the first round, so that descriptors which stay open from then on don't count as
    // a leak.
    std::optional<std::ptrdiff_t> afterFirst;
    for (const auto& c : cases) {
        watch(phone);
        c.cause();
        EXPECT_TRUE(
            log.Await(Format("ended after 0s ({}); Home asked for 1280x720 at 30 fps, "
                             "299 kbit/s, MTU 1000; no video from the camera",
                             c.reason)));
        EXPECT_TRUE(streamClosed());
        EXPECT_FALSE(inUse());
        if (!afterFirst) afterFirst = descriptors();
    }
    EXPECT_TRUE(kit::Eventually([&] { return descriptors() <= *afterFirst; }));
    EXPECT_EQ(log.Lines().size(), std::size(cases));
    // The pairing is gone by now. The setup is still answered with success, but the start finds
    // the session ended.
    ASSERT_EQ(setUp(phone), 0);
    EXPECT_EQ(start(phone), "-70410") << "set up by a write that was on its way";
}

TEST_F(LiveView, ADriverThatFailsOrStallsHoldsUpNobody) {
    viewer phone(1);
    driver.Fails = true;
    setUp(phone);
    // The start is answered before the driver has been tried, so its failure shows only in the
    // log.
    EXPECT_EQ(start(phone), "ok");
    EXPECT_TRUE(log.Await("(the camera didn't start it)"));
    EXPECT_TRUE(log.Has("camera live view: no route"));

    driver.Stalls = true;
    setUp(phone);
    EXPECT_EQ(start(phone), "ok");
    // Makes sure that the view's thread is inside the driver's start when the camera is destroyed.
    EXPECT_TRUE(kit::Eventually([&] { return driver.Starts == 2; }));
    camera.reset();
    EXPECT_TRUE(log.Has("(the helper stopped)"));
    // Two lines from the failure and one from the stall: a start that was interrupted by the end
    // isn't logged as a failure.
    EXPECT_EQ(log.Lines().size(), 3U);
}

TEST_F(LiveView, OneAtATime) {
    viewer first(1), second(2), third(3), late(4);
    EXPECT_EQ(start(first), "-70410");
    EXPECT_EQ(end(first), "ok");
    // This place lasts until 30s. The two that are set up at 20s outlive it.
    EXPECT_EQ(setUp(late), 0);
    clock.Advance(20s);
    EXPECT_EQ(setUp(first), 0);
    EXPECT_EQ(setUp(second), 0);
    clock.Advance(10s);
    EXPECT_EQ(start(late), "-70410");

    EXPECT_EQ(start(first), "ok");
    EXPECT_EQ(start(first), "ok");
    // The refused start also uses up the place of `second`, and `second` must not disturb the
    // running view when it ends its session.
    EXPECT_EQ(start(second), "-70403");
    EXPECT_EQ(setUp(third), 1);
    EXPECT_EQ(end(second), "ok");
    EXPECT_TRUE(inUse());
    // Without this the view could end before its thread had called the driver, and `Starts` might
    // be 0.
    clock.AwaitTimer(500ms);
    end(first);
    EXPECT_EQ(start(second), "-70410");
    EXPECT_EQ(driver.Starts, 1);
}

TEST_F(LiveView, OneControllerCannotTakeAllPlaces) {
    viewer own(0);
    writer.Controller = "owner";
    EXPECT_EQ(setUp(own), 0);
    writer.Controller = "guest";
    std::deque<viewer> crowd;
    // These are 17 setups besides the owner's, for 16 places. The last two each push out the
    // oldest of the guest's, though the owner's is older still.
    for (uint8_t id = 20; id > 3; id--) EXPECT_EQ(setUp(crowd.emplace_back(id)), 0);
    EXPECT_EQ(start(own), "ok");
    std::string gone;
    for (size_t i = 0; i < crowd.size(); i++) {
        // The others get the answer for a busy camera, since the owner's view runs.
        if (start(crowd[i]) == "-70410") gone += Format("{} ", i);
    }
    EXPECT_EQ(gone, "0 1 ") << "the oldest";
}

TEST_F(LiveView, Refusals) {
    viewer unknownSuite(1, 3), shortSalt(2), phone(3);
    shortSalt.audio.salt.pop_back();
    EXPECT_EQ(setUp(unknownSuite), 2);
    EXPECT_EQ(setUp(shortSalt), 2);
    EXPECT_EQ(log.Count("camera setup: "), 2U);
    EXPECT_EQ(start(unknownSuite), "-70410");
    EXPECT_EQ(Write(camera->Stream, "118", "AQU="), "-70410");

    EXPECT_EQ(setUp(phone), 0);
    // Switching off drops the place that was just set up, and a setup made while it is off is
    // refused.
    ASSERT_TRUE(camera->core().home.add()->OnWrite(false));
    EXPECT_EQ(start(phone), "-70410");
    EXPECT_EQ(setUp(phone), 2);
    EXPECT_EQ(driver.Starts, 0);
}

TEST_F(LiveView, NoPictureIsFetchedMeanwhileButOneAfterwards) {
    // The second picture waits in the driver, so a fetch at the wrong time would show up as "02".
    driver.Pictures.Offer(TimedPicture{Bytes{1}, {}});
    driver.Pictures.Offer(TimedPicture{Bytes{2}, {}});
    EXPECT_EQ(kit::Show(camera->Snapshot(patient)), "01");
    viewer phone(1);
    watch(phone);
    camera->SetSnapshotLife(1s);
    pass(1s);
    EXPECT_EQ(kit::Show(camera->Snapshot(patient)), "01");
    pass(1s);
    EXPECT_EQ(driver.Fetches, 1);

    // The old picture now counts as fresh for an hour, so "02" can come only from the fetch that
    // the end of the view sets off.
    camera->SetSnapshotLife(1h);
    end(phone);
    EXPECT_TRUE(kit::Eventually([&] { return kit::Show(camera->Snapshot(patient)) == "02"; }));
}

TEST_F(LiveView, ALinkLocalControllerIsReachedOnItsInterface) {
    const kit::Interface lan("cam0");
    viewer phone(1, 0, net::Address::Parse("fe80::7%cam0").value());
    // The setup names the address without a zone; the camera has to take the interface from the
    // address of the session's peer.
    writer.Peer = "[fe80::7%cam0]:51820";
    watch(phone);
    EXPECT_EQ(phone.announced, "fe80::7");
    feedVideo(7, 1, 0);
    EXPECT_EQ(phone.video.packet(patient).Sequence, 1);
}

TEST_F(LiveView, OutlivesAClosedPortAndALostRoute) {
    const kit::Interface lan("cam1");
    viewer phone(1, 0, net::Address::Parse("10.7.0.1").value());
    watch(phone);
    const auto at = phone.video.socket->Local();
    phone.video.socket->Close();
    // The port is closed, so these may bring errors back to the camera's socket. They must not end
    // the view or count as unsent.
    for (int i = 1; i <= 3; i++) feedVideo(7, i, 0);
    phone.video.socket = net::UdpSocket::Open({.Bind = at}).value();
    tell(phone.video, rtp::ReceiverReport{5, {}});

    lan.Change("addr del 10.7.0.1/24");
    for (int i = 4; i <= 8; i++) feedVideo(7, i, 0);
    pass(1s);
    // Counted before the end, which logs the total under the same prefix.
    EXPECT_EQ(log.Count("camera rtp: "), 1U);
    EXPECT_EQ(log.Count("camera rtcp: "), 1U);
    end(phone);
    EXPECT_TRUE(log.Has("camera rtp: 5 packets in all could not be sent")) << log.Text();
}

struct SecureLiveView : LiveView {
    SecureLiveView() { Make(Secure{.ID = "cam:1"}); }

    // Here 2 starts and 1 ends, unlike in `select`. The session and the command go in front of the
    // other items.
    int control(const viewer& who, uint8_t command, tlv8::Items more = {Byte(3, 1)}) {
        more.insert(more.begin(), {{1, who.id}, Byte(2, command)});
        return Ask(camera->MultiTier, "8045", more).Byte(2);
    }
};

TEST_F(SecureLiveView, SendsH265UnderTheSSRCsThatHomeNames) {
    viewer hub(1);
    setUp(hub);
    // Items 4 and 6 name the SSRCs for video and audio, which replace those from the setup's
    // answer.
    ASSERT_EQ(control(hub, 2, {Byte(3, 1), Uint(4, 4444), Byte(5, 1), Uint(6, 6666)}), 0);
    clock.AwaitTimer(500ms);
    EXPECT_EQ(kit::Show(driver.Asked.Pop(patient)), "2560x1440 3000");

    auto picture = kit::FromHex(std::string("00000001") + h265SPS + "000001 2601");
    picture.resize(picture.size() + 2000, 0xee);
    driver.Feed(&Sink::H265, ByteView(picture), 9000U);
    // The SPS fits into one packet. The unit of type 19 with its 2002 octets is split in two: 0x93
    // is the start bit 0x80 with type 0x13, and 0x53 the end bit 0x40 with the same type. Only the
    // last packet of the picture has the marker.
    for (const auto* want : {"1 false 420101", "2 false 620193", "3 true 620153"}) {
        const auto got = hub.video.packet(patient);
        EXPECT_EQ(Format("{} {} {}", got.Sequence, got.Marker, Hex(got.Payload.first(3))), want);
        EXPECT_EQ(Format("{} {} {}", got.PayloadType, got.SSRC, got.Timestamp), "99 4444 9000");
    }
    feedAudio(8, 0);
    const auto sound = hub.audio.packet(patient);
    EXPECT_EQ(Format("{} {}", sound.PayloadType, sound.SSRC), "110 6666");

    EXPECT_EQ(control(hub, 1), 0);
    EXPECT_TRUE(log.Has("the camera sent 320x240 (H.265 profile 1 level 60), 1 key frames, "))
        << log.Text();
}

TEST_F(SecureLiveView, Refusals) {
    viewer first(1), second(2);
    EXPECT_EQ(control(first, 2), 1);
    EXPECT_EQ(control(first, 1), 1);
    setUp(first);
    EXPECT_EQ(control(first, 3), 4);
    EXPECT_EQ(control(first, 2, {Byte(3, 2)}), 2);
    EXPECT_EQ(control(first, 2, {Byte(3, 1), Byte(5, 2)}), 2);

    const auto active = [&] { return camera->MultiTier->Char("75")->Value().TruthOr(); };
    const std::pair<hap::ServicePtr, hap::TypeCode> switches[] = {
        {camera->Global, "21B"}, {camera->Global, "8041"}, {camera->MultiTier, "8041"}};
    // While any one of these is off, setups still succeed but starts are refused. The place of
    // `first` survives that, as its start after the loop shows.
    for (const auto& [service, type] : switches) {
        EXPECT_EQ(Write(service, type, 0), "ok");
        EXPECT_FALSE(active());
        EXPECT_EQ(setUp(second), 0);
        EXPECT_EQ(control(first, 2), 4);
        EXPECT_EQ(Write(service, type, 1), "ok");
        EXPECT_TRUE(active());
    }

    EXPECT_EQ(control(first, 2), 0);
    EXPECT_EQ(control(first, 2), 0);
    EXPECT_EQ(control(second, 2), 4);
    // The refused start has already used up the place, so there is nothing left to end.
    EXPECT_EQ(control(second, 1), 1);
    clock.AwaitTimer(500ms);
    EXPECT_EQ(driver.Starts, 1);

    // This switch prevents new starts but leaves a running view alone; the next one ends it.
    Write(camera->Global, "8041", 0);
    EXPECT_EQ(log.Count("ended"), 0U);
    Write(camera->Global, "21B", 0);
    EXPECT_TRUE(log.Has("(Home turned the camera off)"));
}

}  // namespace
}  // namespace tarnwel::hapcam
