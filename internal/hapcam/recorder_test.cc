/*
 * Checks how motion reports, Home's settings and the camera's media decide what a recording
 * contains and when the camera's stream ends. Actor feeds scripted pictures and sound into the
 * sink that Live got, and Rig builds a camera with its recorder around it on a fake clock. Most
 * clips are made by Select, Wake, Play and Record in this order, because Play needs an open stream
 * and Record also reads what was buffered before it. Each fragment is turned into a short text, so
 * that tests can compare whole clips.
 */
#include "internal/hapcam/recorder.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/join.h"
#include "base/text.h"
#include "base/worker.h"
#include "internal/hapcam/core.h"
#include "internal/hapcam/feed.h"
#include "media/rtp/nal.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

// A camera that plays the test's script. Its timestamps wrap a second after the start.
class Actor : public Source {
public:
    // A millisecond is 90 ticks, so P0 gets 4294877296 and a picture at 1000 ms gets 0.
    static constexpr uint32_t origin = 0U - 90'000;

    Result<std::unique_ptr<hapcam::Stream>> Live(const Context& context, Sink given) override {
        if (Broken) return Error("asleep");
        if (Throws) throw std::runtime_error("no memory");
        sink = std::move(given);
        // The scope hangs below the caller's context, so Ended() turns true when the caller gives
        // up the stream as well as after HangUp().
        life = std::make_shared<Scope>(context);
        Opened++;
        return std::make_unique<running>(*this, *life);
    }
    Result<Bytes> Snapshot(const Context&) override { return Bytes{1}; }

    // Sends pictures and sound at these times in milliseconds: K0 is a key frame, k0 one without
    // parameter sets, P40 another picture, a0 sound, b0 sound with another rate, m0 sound with
    // another profile.
    void Play(std::string_view script) {
        const std::map<char, std::string> octets = {
            {'K', "00000001 6742c00ada109b0110 00000001 68ce0fc8 00000001 6588"},
            {'k', "00000001 6588"},
            {'P', "00000001 419a"},
            {'a', "fff16040011ffc 21"},
            {'b', "fff15040011ffc 21"},
            {'m', "fff12040011ffc 21"},
        };
        for (const auto word : Split(script, ' ')) {
            const uint32_t time = origin + 90 * std::stoi(std::string(word.substr(1)));
            const Bytes data = kit::FromHex(octets.at(word[0]));
            if (data[0] == 0xff) {
                sink.AAC(data, time);
            } else {
                packetizer.Packetize(data, time, sink.Video);
            }
        }
    }
    // Sends a picture at the time 0 in one packet. No network carries such a packet, but splitting
    // it would take most of the tests' time.
    void PlayLarge(size_t size) {
        Bytes picture(size, 7);
        picture[0] = 0x41;
        // SSRC and sequence numbers are separate from the packetizer's. The timestamp stays the
        // same, so by the pictures' time nothing passes, however many are sent.
        sink.Video({.Marker = true,
                    .Sequence = largeOnes++,
                    .Timestamp = origin,
                    .SSRC = 2,
                    .Payload = picture});
    }
    void HangUp() { life->Cancel(); }
    bool Ended() const { return life->Ended(); }

    std::atomic<bool> Broken = false, Throws = false;
    std::atomic<int> Opened = 0, Closed = 0, KeyFrames = 0;

private:
    struct running : hapcam::Stream {
        running(Actor& actor, const Context& context) : actor(actor), life(context) {}
        void Close() override { actor.Closed++; }
        Context Done() const override { return life; }
        void KeyFrame() override { actor.KeyFrames++; }
        void Talk(const rtp::Packet&) override {}

        Actor& actor;
        const Context life;
    };

    Sink sink;
    std::shared_ptr<Scope> life;  // the latest stream's
    rtp::Packetizer packetizer{rtp::Codec::H264, 96, 1, 0};
    uint16_t largeOnes = 0;
};

// "init+sound" or "init"; for a fragment, each track's start in its own ticks and its number of
// samples: "0:3/800:2".
std::string describe(const hds::Fragment& piece) {
    // A box is a 4-octet size and then its type, so the first type stands at octet 4. A piece with
    // fewer octets would make substr throw.
    const std::string_view octets = AsText(piece.Data);
    if (octets.substr(4, 4) == "ftyp")
        return octets.find("mp4a") != octets.npos ? "init+sound" : "init";
    std::string text;
    // Each track has a tfdt box and then a trun box. Adding 8 skips the type, the version and the
    // flags, which leads to the start in tfdt and to the number of samples in trun. Searching trun
    // from the current tfdt keeps a track's two values together.
    for (size_t at = 0; (at = octets.find("tfdt", at + 1)) != octets.npos;) {
        text += Format("{}{}:{}", text.empty() ? "" : "/",
                       ReadBig<uint64_t>(piece.Data.subspan(at + 8)),
                       ReadBig<uint32_t>(piece.Data.subspan(octets.find("trun", at) + 8)));
    }
    return piece.Last ? text + " last" : text;
}

std::string selection(uint32_t fragmentMS, int container = 0, int codec = 0) {
    Bytes length;
    // 4000 becomes a00f0000, as the lowest octet comes first.
    AppendLittle(length, fragmentMS);
    return EncodeBase64(kit::FromHex(
        Format("0116 0104a00f0000 020101 030b 0101{:02x} 0206 0104{}"
               "0220 0101{:02x} 020e 010101 020102 0302d007 0402a00f 030b 01028007 02023804 03011e"
               "0311 010100 020c 010101 020100 030101 040120",
               container, Hex(length), codec)));
}

// Members are destroyed in reverse order: the hub's worker first, as it uses the recorder and
// `sent`, then the recorder and the camera, and after them the actor, the logs and the clock.
struct Rig {
    explicit Rig(bool secure = false) {
        const Place place = [&](const hap::ServicePtr& service, const std::string&) {
            accessory.Services.push_back(service);
            EXPECT_TRUE(hap::NumberService(*service, accessory.Services.size()));
        };
        camera = secure ? NewSecure(clock, actor, "Porch", place, log.Print(), {"id"})
                        : New(clock, actor, "Porch", place, log.Print());
        place(motion, "motion");
        recorder = camera->EnableRecording(place, motion);
    }

    // Writes by IID, so the service must have been placed before. Returns "ok" or a status such as
    // -70410.
    std::string Write(const hap::ServicePtr& service, const char* type, const hap::Value& value) {
        return kit::WriteCharacteristic(accessory, service->Char(type)->IID, value);
    }
    void Select(uint32_t fragmentMS = 4000, bool sound = true) {
        EXPECT_EQ(Write(recorder->Management, "209", selection(fragmentMS)), "ok");
        EXPECT_EQ(Write(recorder->Management, "226", sound ? 1 : 0), "ok");
    }
    void AwaitKeyFrameRequests(int count) {
        EXPECT_TRUE(kit::Eventually([&] { return actor.KeyFrames >= count; })) << count;
    }
    void Wake() {
        // Read before the report, because the request may come before Motion returns. The request
        // also proves that Live has stored the sink, since KeyFrame belongs to the stream that
        // Live returned. So Play may follow.
        const int before = actor.KeyFrames;
        recorder->Motion(true);
        AwaitKeyFrameRequests(before + 1);
    }
    // Starts a recording from a camera that is awake.
    void Record() {
        const int before = actor.KeyFrames;
        hub.emplace(Context::Root(clock), "hub", [this](const Context& context) {
            (void)recorder->record(context, [this](const hds::Fragment& piece) -> Result<void> {
                sent.Print()(describe(piece));
                return {};
            });
        });
        AwaitKeyFrameRequests(before + 1);
    }
    // The fragments that the hub got. Waits until the recording has ended by itself.
    std::string Clip() {
        EXPECT_TRUE(log.Await("recording ended"));
        return JoinTexts(sent.Lines(), ", ");
    }
    // Checks that the camera's stream runs for exactly this long.
    void ExpectEndAfter(Duration time) {
        clock.Advance(time - 1ms);
        EXPECT_FALSE(actor.Ended());
        clock.Advance(1ms);
        EXPECT_TRUE(actor.Ended());
    }

    kit::FakeClock clock;
    kit::Log log, sent;
    Actor actor;
    hap::Accessory accessory;
    const hap::ServicePtr motion =
        hap::NewService(hap::service::MotionSensor, {hap::MotionDetected(), hap::StatusActive()});
    std::unique_ptr<Camera> camera;
    std::unique_ptr<Recorder> recorder;
    std::optional<Worker> hub;
};

TEST(Recorder, CutsClips) {
    const struct {
        const char* name;
        // The length that Home selects is held between 1 and 10 s: 0 cuts at K1000 but not at
        // K999, and 30000 cuts at K10000.
        uint32_t fragmentMS;
        bool sound;
        // `before` comes out of the buffer, `during` comes live. From "P0 K100 P200 K300 P400" and
        // "P500" the clip takes K300, P400 and P500, hence 0:3.
        const char *before, *during;  // sent before and during the recording
        // Starts count from the clip's first picture, at 90 ticks a millisecond for pictures and
        // 16 for sound. K2100 after K0 is 189000. With K100 first, a99 is left out and a150 starts
        // at 50 * 16 = 800. The next sound start there is 17008, not the 16000 of a1100, because
        // a1099 starts at 15984 and lasts 1024 samples.
        const char* want;
    } cases[] = {
        {"from the last key frame", 4000, true, "P0 K100 P200 K300 P400", "P500", "init, 0:3 last"},
        {"at the first key frame that is late enough", 2000, true, "K0",
         "K1999 P2000 K2100 K4100 P4200", "init, 0:3, 189000:1, 369000:2 last"},
        {"not below a second", 0, true, "K0", "K999 K1000", "init, 0:2, 90000:1 last"},
        {"not above ten", 30'000, true, "K0", "K9999 K10000", "init, 0:2, 900000:1 last"},
        {"sound is cut where the pictures are", 1000, true, "a0 K100 a99 a150 a1099",
         "a1100 K1100 a1090 a1200", "init+sound, 0:1/800:2, 90000:1/17008:3 last"},
        {"sound that Home doesn't want", 1000, false, "K0 a0", "a64", "init, 0:1 last"},
        {"sound of one format only", 1000, true, "K0 m0 a0 b32", "b40 a64",
         "init+sound, 0:1/0:2 last"},
        {"sound that begins just after the first picture", 1000, true, "K0", "P40 a50 a114",
         "init+sound, 0:2/800:2 last"},
        {"the buffer lasts 8 s", 1000, true, "K0 P8000", "P8100", "init, 0:3 last"},
        {"and no longer", 1000, true, "K0 a0 P8001 P8002 a8002", "P8100 K8200",
         "init+sound, 0:1 last"},
        {"parameter sets come late", 1000, true, "k0 P50", "P100", ""},
    };
    for (const auto& c : cases) {
        Rig rig;
        rig.Select(c.fragmentMS, c.sound);
        rig.Wake();
        rig.actor.Play(c.before);
        rig.Record();
        rig.actor.Play(c.during);
        // Ends the stream and with it the clip, so that the pictures still held come as the last
        // fragment.
        rig.actor.HangUp();
        EXPECT_EQ(rig.Clip(), c.want) << c.name;
        EXPECT_EQ(rig.log.Last(),
                  Format("camera Porch: recording ended after 0s, {} fragments sent: {}",
                         rig.sent.Lines().size(),
                         *c.want != '\0' ? "ok" : "hapcam: the camera's stream ended"));
    }
}

TEST(Recorder, AClipEndsAfterFiveMinutes) {
    Rig rig;
    rig.Select();
    rig.Wake();
    rig.actor.Play("K0 P500");  // then it is clear that the camera has no sound
    rig.Record();
    ASSERT_TRUE(rig.sent.Await("init"));
    // 74 steps of 4 s make 296 s, and the step after the loop completes the 300. Waiting for the
    // request at each step keeps the clock from running ahead of the recorder. The 2 are the
    // requests after Wake and Record.
    for (int tick = 1; tick < 75; tick++) {
        rig.clock.Advance(4s);
        rig.AwaitKeyFrameRequests(2 + tick);
    }
    EXPECT_FALSE(rig.actor.Ended());  // long after the linger time
    rig.clock.Advance(4s);
    EXPECT_EQ(rig.Clip(), "init, 0:2 last");
    EXPECT_EQ(rig.log.Last(), "camera Porch: recording ended after 5m0s, 2 fragments sent: ok");
    rig.ExpectEndAfter(20s);
}

TEST(Recorder, AClipThatHomeClosesHasNoLastFragment) {
    Rig rig;
    // Without sound, K0 is enough for the init piece. With sound selected, it would have to be
    // clear first whether the camera has any.
    rig.Select(4000, false);
    rig.Wake();
    rig.actor.Play("K0");
    rig.Record();
    ASSERT_TRUE(rig.sent.Await("init"));
    // Ends the worker while K0 is still held for a fragment. That picture is not sent, and the
    // recording still counts as ok.
    rig.hub.reset();
    EXPECT_EQ(rig.Clip(), "init");
    EXPECT_TRUE(rig.log.Has("1 fragments sent: ok"));
}

TEST(Recorder, WaitsTenSecondsForAKeyFrame) {
    Rig rig;
    rig.Select(10'000);
    rig.Wake();
    rig.Record();
    rig.actor.Play("P0 a0");
    rig.clock.Advance(10s);
    EXPECT_EQ(rig.Clip(), "");
    EXPECT_TRUE(rig.log.Has("after 10s, 0 fragments sent: hapcam: no key frame from the camera"));
}

TEST(Recorder, ACameraWhoseTimeStandsStillDoesNotFillTheMemory) {
    Rig rig;
    rig.Select();
    rig.Wake();
    rig.actor.Play("K0");
    rig.Record();
    // 80 MiB at one timestamp. No fragment gets long enough to be cut by time, so the size has to
    // end the clip, as nothing else in this test does.
    for (int n = 0; n < 20; n++) rig.actor.PlayLarge(4 << 20);
    EXPECT_TRUE(rig.Clip().ends_with(" last"));
    rig.Record();  // finds nothing buffered
    rig.actor.HangUp();
    EXPECT_TRUE(rig.log.Await("0 fragments sent"));
}

TEST(Recorder, MotionWakesTheCameraOnlyIfHomeWantsIt) {
    Rig rig;
    const auto motion = [&] {
        rig.recorder->Motion(true);
        EXPECT_FALSE(rig.recorder->allowed());
        return rig.log.Take();
    };
    for (const auto& refused :
         {selection(4000, 1, 0), selection(4000, 0, 2), std::string("AQE=")}) {
        EXPECT_EQ(rig.Write(rig.recorder->Management, "209", refused), "-70410");
    }
    EXPECT_TRUE(motion().starts_with("camera Porch: motion, but Home hasn't set up recording ("));
    rig.Select();
    rig.Write(rig.recorder->Operating, "21B", 0);
    EXPECT_EQ(motion(), "camera Porch: motion, but Home has the camera off\n");
    rig.Write(rig.recorder->Management, "B0", 0);
    EXPECT_EQ(motion(), "camera Porch: motion, but Home has recording off\n");
    rig.Write(rig.recorder->Operating, "21B", 1);
    rig.Write(rig.recorder->Management, "B0", 1);
    EXPECT_TRUE(rig.recorder->allowed());
    EXPECT_EQ(rig.Write(rig.recorder->Management, "209", ""), "ok");
    EXPECT_TRUE(motion().starts_with("camera Porch: motion, but Home hasn't set up recording ("));
    rig.recorder->Close();
    EXPECT_EQ(motion(), "");
    rig.recorder.reset();
    EXPECT_EQ(rig.actor.Opened, 0);
}

TEST(Recorder, TheFeedLingersAfterTheLastReport) {
    Rig rig;
    rig.Select();
    // Either report, motion or its end, starts the 20 s anew.
    for (const bool lastReport : {true, false}) {
        rig.Wake();
        rig.clock.Advance(1260ms);
        rig.actor.Play("P0 K40 K80");
        // 15 s leave the first wait of 20 s unfinished. The second report comes 16.26 s after the
        // first, so an end exactly 20 s later shows that the last report counts.
        rig.clock.Advance(15s);
        rig.recorder->Motion(lastReport);
        rig.ExpectEndAfter(20s);
        EXPECT_EQ(rig.log.Take(),
                  "camera Porch: motion; waking it for Home to record\n"
                  "camera Porch: first picture to record 1.3s after the motion\n");
    }
    rig.Wake();
    rig.recorder->Close();
    EXPECT_TRUE(rig.actor.Ended());
    rig.recorder.reset();
    EXPECT_EQ(rig.actor.Closed, 3);
}

TEST(Recorder, ACameraThatDidNotStartIsTriedAgain) {
    Rig rig;
    rig.Select();
    rig.actor.Broken = true;
    EXPECT_EQ(kit::Show(rig.recorder->record(Context::Root(rig.clock), {})),
              "hapcam: the camera's stream ended");
    EXPECT_TRUE(rig.log.Has("camera recording: asleep"));
    rig.actor.Broken = false;
    // Its own check is the test: it waits for a key frame request, which only an opened stream
    // gets.
    rig.Wake();
}

TEST(Recorder, AnExceptionEndsOnlyItsRecording) {
    Rig rig;
    rig.Select(4000, /*sound=*/false);
    const auto record = [&] {
        return kit::Show(rig.recorder->record(
            Context::Root(rig.clock),
            [](const hds::Fragment&) -> Result<void> { throw std::runtime_error("too large"); }));
    };
    // Thrown in Live, an exception is logged, and the recording sees just a stream that ended.
    // Thrown in the callback, as further down, it becomes the result of record.
    rig.actor.Throws = true;
    EXPECT_EQ(record(), "hapcam: the camera's stream ended");
    EXPECT_TRUE(rig.log.Has("camera recording: crashed: no memory"));

    rig.actor.Throws = false;
    rig.Wake();
    rig.actor.Play("K0");
    EXPECT_EQ(record(), "hapcam: crashed: too large");
    rig.ExpectEndAfter(20s);  // the hub has left the feed
}

TEST(Recorder, HomesSwitchesOfAnOrdinaryCamera) {
    Rig rig;
    // A snapshot as hex, or its error, and then whether the motion sensor is active. The Actor's
    // picture is the octet 01.
    const auto state = [&] {
        return kit::Show(rig.camera->Snapshot(Context::Root(rig.clock))) + ", " +
               kit::ValueText(rig.motion->Char("75")->Value());
    };
    EXPECT_EQ(rig.camera->Stream->Char("B0")->IID, 16U + 7);
    EXPECT_EQ(rig.recorder->Management->Linked, std::vector{rig.motion});
    // This switch stops the snapshots and the sensor. The stream's own, B0 below, stops the
    // snapshots but leaves the sensor active.
    rig.Write(rig.recorder->Operating, "21B", 0);
    EXPECT_EQ(state(), "hapcam: Home has the camera off, false");
    rig.Write(rig.recorder->Operating, "21B", 1);
    EXPECT_EQ(state(), "01, true");
    rig.Write(rig.camera->Stream, "B0", 0);
    EXPECT_EQ(state(), "hapcam: Home has the camera off, true");
}

// A secure camera has the camera switch twice.
TEST(Recorder, EitherSwitchOfASecureCameraEndsARecording) {
    Rig rig(true);
    rig.Select();
    // Each round turns one switch off while the other stays on, and turns it on again for the next
    // round.
    for (const auto& service : {rig.camera->Global, rig.recorder->Operating}) {
        EXPECT_TRUE(rig.recorder->allowed());
        rig.Wake();
        rig.Write(service, "21B", 0);
        EXPECT_FALSE(rig.recorder->allowed());
        EXPECT_TRUE(kit::Eventually([&] { return rig.actor.Ended(); }));
        EXPECT_FALSE(rig.camera->core().home.on());
        EXPECT_EQ(kit::ValueText(rig.motion->Char("75")->Value()), "false");
        rig.Write(service, "21B", 1);
        EXPECT_EQ(kit::ValueText(rig.motion->Char("75")->Value()), "true");
    }
}

TEST(Recorder, ASecureCameraReportsWhichSensorSeesMotion) {
    Rig rig(true);
    const auto contributing = rig.motion->Char("8086");
    EXPECT_EQ(contributing->IID, rig.motion->IID + 3);
    EXPECT_EQ(rig.motion->Char("8087")->IID, rig.motion->IID + 4);
    EXPECT_EQ(rig.camera->MultiTier->Linked.back(), rig.recorder->DataStream);
    EXPECT_EQ(rig.camera->WebRTC->Linked.back(), rig.recorder->DataStream);
    rig.recorder->Motion(true);
    // The ID fills 16 octets (0x10). With its own type and length in front, the outer item has 18
    // (0x12).
    EXPECT_EQ(contributing->Value().TextOr(),
              EncodeBase64(kit::FromHex("01120110" + Hex(rig.camera->sensor()))));
    rig.recorder->Motion(false);
    EXPECT_EQ(contributing->Value().TextOr("?"), "");
}

TEST(Feed, SubscribersShareTheBufferAndASlowOneDelaysNobody) {
    kit::FakeClock clock;
    Actor actor;
    feed shared(Context::Root(clock), "Porch", [](const std::string&) {});
    const Thread thread("feed", [&] { shared.run(actor); });
    EXPECT_TRUE(kit::Eventually([&] { return actor.KeyFrames > 0; }));
    actor.Play("K0");
    for (int n = 0; n < 1001; n++) actor.Play("a0");
    const auto slow = shared.subscribe(), quick = shared.subscribe();
    // Compares the addresses.
    while (const auto item = quick->TryPop()) EXPECT_EQ(item, slow->TryPop());
    // The loop above emptied both queues in step, so the slow one starts here with nothing in it.
    for (int n = 0; n < 2000; n++) {
        actor.Play("P40");
        EXPECT_TRUE(quick->TryPop());
    }
    // 2000 pictures were sent, but this queue stops growing at 1513 items. Being full, it didn't
    // keep the quick one from getting each picture.
    EXPECT_EQ(slow->Size(), 1 + 1000 + 512U);
    shared.end();
}

}  // namespace
}  // namespace tarnwel::hapcam
