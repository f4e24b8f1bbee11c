/*
 * Drives the camera source, the accessory and the FLV view against scripted web replies, in-memory
 * streams and a clock moved by hand. The fixture's polls set the alarm's state in the system,
 * which the source reads when asked for a picture. The tests compare returned texts or bytes,
 * requests, log lines and accessory events. Taking requests or events empties their record, so the
 * order of the checks matters.
 */
#include "internal/drivers/simplisafe/camera.h"

#include "base/wait.h"
#include "internal/drivers/simplisafe/cloud_test.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/ffmpeg/ffmpeg.h"

namespace tarnwel::simplisafe {
namespace {

const std::string mediaUrl = "https://media.simplisafe.com/v1/abc/";
const std::string hubUrl = "https://app-hub.prd.aser.simplisafe.com/";

struct Camera : CloudTest {
    // `camera` is raw JSON, at least one field without a comma at the end, pasted after the uuid.
    void poll(const std::string& state, const std::string& camera) {
        web->Answer(apiUrl,
                    kit::Reply(R"({"subscription":{"location":{"system":{"alarmState":")" + state +
                               R"(","cameras":[{"uuid":"abc",)" + camera + "}]}}}}"));
        system.Poll(root, [](const Result<void>& outcome) { EXPECT_TRUE(outcome); });
        // Drops the poll's own request, so that asked() later lists just what the camera sent.
        web->TakeRequests();
    }
    std::string live() {
        const auto view = source.Live(root, {});
        return view ? "ok" : view.error().Text();
    }

    System system{root, client, {.SID = 5, .Serial = "B1"}, Control::Full, log.Print()};
    CameraSource source{system, "abc", clock, log.Print()};
};

TEST_F(Camera, WhenItShowsNothing) {
    web->Answer(mediaUrl, kit::Reply("\xff\xd8\xff\xd9"));
    constexpr const char* closed = "simplisafe: the privacy shutter is closed";
    const CameraInfo shuttered{.Settings = {.ShutterOff = "closed",
                                            .ShutterHome = "closedAlarmOnly",
                                            .ShutterAway = "open"},
                               .Features = {.PrivacyShutter = true}};
    // sinceMotion is the time from Moved() to the request: 5 s still opens the shutter, 6 s
    // doesn't, and 1 h rules motion out. "ffd8ffd9" means that the picture came through.
    const struct {
        CameraInfo info;
        const char* state;
        Duration sinceMotion;
        const char* want;
    } cases[] = {
        {{.Status = "offline"}, "OFF", 0s, "simplisafe: camera offline"},
        {{.Status = "online", .Settings = shuttered.Settings}, "OFF", 1h, "ffd8ffd9"},
        {shuttered, "OFF", 6s, closed},
        {shuttered, "OFF", 5s, "ffd8ffd9"},
        {shuttered, "HOME_COUNT", 1h, closed},
        {shuttered, "AWAY", 1h, "ffd8ffd9"},
        {shuttered, "ALARM", 1h, "ffd8ffd9"},
        {{.Settings = {.Admin = {"livekit"}}},
         "OFF",
         0s,
         "simplisafe: this camera's pictures come over LiveKit, not supported yet"},
    };
    for (const auto& c : cases) {
        // Needed for the alarm's state alone: source isn't watched by the system, so it gets its
        // record directly.
        poll(c.state, R"("model":"")");
        source.Polled(c.info);
        source.Moved();
        clock.Advance(c.sinceMotion);
        EXPECT_EQ(kit::Show(source.Snapshot(root)), c.want) << c.state;
    }
}

TEST_F(Camera, EveryLiveViewWakesItFirstAndRespectsARateLimit) {
    const auto wake =
        "POST " + hubUrl + "v1/ss3/subscriptions/5/camera-wakeup {\"wakeAll\":true}\n";
    web->Answer(mediaUrl, kit::Reply("", 403));
    EXPECT_EQ(live(), "simplisafe: live view: HTTP 403");
    // No request goes out for this second try, so asked() below shows one wake-up and one GET.
    EXPECT_EQ(live(), "simplisafe: rate limited; waiting");
    EXPECT_FALSE(system.Limited()) << "it concerns only this camera";
    EXPECT_EQ(asked(), wake + "GET " + mediaUrl + "flv?x=1280&audioEncoding=AAC\n");
    EXPECT_EQ(log.Take(),
              "simplisafe camera abc: waking the cameras: simplisafe: camera wakeup: HTTP 404\n");

    clock.Advance(5min);
    source.Polled({.Settings = {.Admin = {"livekit"}}});
    // This answers the wake-up too, which has the same host. It holds a URL but no token, so there
    // is no room to join.
    web->Answer(hubUrl, kit::Reply(R"({"liveKitDetails":{"liveKitURL":"wss://room"}})"));
    EXPECT_EQ(live(), "simplisafe: live view: no LiveKit room");
    EXPECT_EQ(asked(), wake + "GET " + hubUrl + "v2/cameras/abc/5/live-view\n");
}

TEST_F(Camera, ADoorbellReportsRingsMotionAndFaults) {
    kit::MemoryIDs ids;
    CameraAccessory doorbell(system, {.UUID = "abc", .Model = "SS002"}, ids, clock, log.Print());
    system.Watch("abc", doorbell);
    hap::Accessory accessory;
    accessory.Services = doorbell.Services().value();
    std::string layout;
    for (const auto& service : accessory.Services) {
        layout += Format("{}{} ", service->IID, service->Primary ? "!" : "");
    }
    EXPECT_EQ(layout, "1 16 32 48 64 80 96! ");
    kit::Events events(accessory);
    poll("OFF", R"("status":"online")");
    EXPECT_EQ(events.Take(), "83=0");

    const auto picture = [&] { return std::string(AsText(doorbell.Picture(root).value())); };
    web->Answer(mediaUrl, kit::Reply("\xff\xd8 a guest \xff\xd9"));
    // The first serial isn't the end of "abc" and the second event names no camera; the third
    // gives the UUID. One motion and one press come out of the three.
    system.OnEvent({1170, 5, "another"});
    system.OnEvent({1458, 5});
    system.OnEvent({1458, 5, "", "abc"});
    clock.Advance(4s);
    EXPECT_EQ(events.Take(), "82=true 98=0");
    EXPECT_EQ(picture(), "\xff\xd8 a guest \xff\xd9");
    events.Take();  // the picture's time
    // With the 4 s above this completes the 5 s hold, so the motion ends as the camera goes
    // offline.
    clock.Advance(1s);
    poll("OFF", R"("status":"offline")");
    EXPECT_EQ(events.Take(), "82=false 83=1");
    poll("OFF", R"("status":"online")");
    web->Answer(mediaUrl, kit::Reply("\xff\xd8 another \xff\xd9"));
    // Still the picture from the ring, as it is younger than 60 s; the next ring, matched by the
    // end of the UUID, fetches a new one.
    EXPECT_EQ(picture(), "\xff\xd8 a guest \xff\xd9");
    system.OnEvent({1458, 5, "bc"});
    EXPECT_EQ(picture(), "\xff\xd8 another \xff\xd9");
    clock.Advance(5s);
    events.Take();
    doorbell.Close();
    system.OnEvent({1170, 5, "bc"});
    EXPECT_EQ(events.Take(), "");
}

// A configuration (SPS 6764, PPS 68ee), then an IDR slice at 1000 ms that is shown 40 ms later, a
// plain slice, and a key frame with its own SPS.
constexpr std::string_view video =
    "464c5601 01 00000009 00000000"
    "09 000014 00000000 000000 1700000000 0164001fffe1 0002 6764 01 0002 68ee 0000001f"
    "09 00000b 0003e800 000000 1701000028 00000002 6588 00000016"
    "09 00000b 00041000 000000 2701000000 00000002 4199 00000016"
    "09 000011 00043800 000000 1701000000 00000002 6742 00000002 6577 0000001c";

TEST_F(Camera, FLVKeyFramesGetTheirParameterSets) {
    const auto play = [&](ByteView stream) {
        std::string got;
        const auto record = [&](const rtp::Packet& packet) {
            got +=
                Format("{}:{}{} ", packet.Timestamp, Hex(packet.Payload), packet.Marker ? "." : "");
        };
        const auto view =
            PlayFLV(clock, kit::MemoryStream::Of(stream), {.Video = record}, log.Print()).value();
        // read() ends the view after its last packet, so `got` is complete once Done() ends, long
        // before the hour.
        EXPECT_FALSE(Sleep(view->Done(), 1h));
        return got;
    };
    const auto stream = kit::FromHex(video);
    // (1000 + 40) * 90 is 93600. The first key frame gets SPS and PPS in one packet, each after
    // its length; the last one has an SPS of its own and gets none.
    EXPECT_EQ(play(stream),
              "93600:7800026764000268ee 93600:6588. 93600:4199. 97200:6742 97200:6577. ");
    EXPECT_EQ(log.Text(), "");
    // The file header and the configuration take 48 bytes, so the cut falls 12 bytes into the
    // first picture's tag, which isn't an orderly end.
    play(ByteView(stream).first(60));
    EXPECT_TRUE(log.Last().starts_with("live view ended: "));
}

TEST_F(Camera, FLVSoundBecomesOpusUntilTheViewIsClosed) {
    auto [cloud, ours] = kit::MemoryStream::Pair();
    ASSERT_TRUE(cloud->Write(root, kit::FFmpeg("-f lavfi -i sine=r=16000:d=3 -c:a aac -f flv")));
    Queue<uint32_t> times(1000);
    const auto record = [&](const rtp::Packet& packet) { times.Offer(packet.Timestamp); };
    const auto view = PlayFLV(clock, std::move(ours), {.Audio = record}, log.Print()).value();
    EXPECT_EQ(kit::Show(times.Pop(root)), "0");
    // Opus timestamps run at 48 kHz, so a 20 ms packet makes 960 ticks.
    EXPECT_EQ(kit::Show(times.Pop(root)), "960");

    // `cloud` is still open, so running out of sound doesn't end the view.
    EXPECT_FALSE(view->Done().Ended());
    view->Close();
    EXPECT_TRUE(view->Done().Ended());
    EXPECT_FALSE(log.Has("live view ended"));
}

}  // namespace
}  // namespace tarnwel::simplisafe
