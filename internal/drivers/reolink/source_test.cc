/*
 * Runs a Source between a pretend camera and sinks that write short lines into a log, then
 * compares those lines, the commands the camera heard and the messages for the user. Small shell
 * scripts called ffmpeg take the converter's place, so a test can make it copy, hang or stop. A
 * view is opened with Use() and then Open() or Source->Live(). Frames are handled on the view's
 * own thread, so a test waits for a line in Got, or for the stream's end, before it compares. Got
 * collects what sinks and the size callback receive, and Log what Source reports.
 */
#include "internal/drivers/reolink/source.h"

#include <cstdlib>
#include <filesystem>

#include "internal/drivers/reolink/command.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"
#include "internal/drivers/reolink/simulated_camera_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"
#include "tests/kit/threads.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using protocol::H264;
using protocol::H265;

// One picture, with the delimiter that separates pictures in ffmpeg's output.
const Bytes frame = kit::FromHex("00000001 09f0 00000001 658884");

// The search path only contains the "ffmpeg" that a test installs.
class LiveView : public testing::Test {
public:
    // The member usualPath has copied the old value before this body runs, so the destructor can
    // restore it.
    LiveView() { setenv("PATH", Programs.Path().c_str(), 1); }
    ~LiveView() override { setenv("PATH", usualPath.c_str(), 1); }

    // The program stays installed until the test ends. A script must give the full path of any
    // program it starts, such as /bin/cat, because PATH leads only to this folder.
    void InstallFFmpeg(std::string_view script) const {
        // The first line makes the hardware check fail.
        Programs.Write("ffmpeg", Format("#!/bin/sh\n[ $1 = -loglevel ] && exit 1\n{}\n", script));
        // A written file isn't executable by itself, and a search of PATH needs one that is.
        std::filesystem::permissions(Programs / "ffmpeg", std::filesystem::perms::owner_all);
    }

    // A second call destroys the former Source before it makes the new one. Both use the same
    // Sessions and Battery.
    void Use(const Account& camera) {
        Source.emplace(Life, camera, Sessions, Battery, Log.Print(), [this](const PictureSize& is) {
            Got.Print()(Format("size {}x{}@{}", is.Width, is.Height, is.FPS));
        });
    }

    std::unique_ptr<hapcam::Stream> Open(bool recording = false) {
        hapcam::Sink sink;
        sink.Video = [this](const rtp::Packet& packet) {
            // RTP marks the last packet of a picture, so a picture gives one line however many
            // packets it fills.
            if (packet.Marker) Got.Print()(Format("h264 {}", packet.Timestamp));
        };
        // With H265 and AAC set, the sink takes the camera's own data. Without them the view must
        // supply H.264 and Opus as RTP packets.
        if (recording) {
            sink.H265 = [this](ByteView, uint32_t time) { Got.Print()(Format("h265 {}", time)); };
            sink.AAC = [this](ByteView, uint32_t time) { Got.Print()(Format("aac {}", time)); };
        } else {
            sink.Audio = [this](const rtp::Packet&) { Got.Print()("opus"); };
        }
        return Source->Live(Life, sink).value();
    }

    static bool Ends(const hapcam::Stream& stream) {
        return kit::Eventually([&] { return stream.Done().Ended(); });
    }

    // Members are made in this order and destroyed in reverse. Source comes last, so it goes
    // first, while the sessions, battery, logs and clock that it uses still exist.
    const std::string usualPath = std::getenv("PATH");
    const kit::TemporaryFolder Programs;
    kit::FakeClock Clock;
    kit::Log Log, Got;
    SimulatedCamera Camera;
    Scope Life{Context::Root(Clock)};
    reolink::Sessions Sessions{Life, Camera.Dial()};
    reolink::Battery Battery{Log.Print()};
    std::optional<reolink::Source> Source;
};

// The row with ffmpeg must stay last: once installed, the program would also be found by the rows
// after it. It turns the default for a live view from the small stream to the main one.
TEST_F(LiveView, OpensTheStreamThatSuitsTheSink) {
    const struct {
        const char* chosen;
        bool ffmpeg, recording;
        const char* want;
    } cases[] = {
        {"", false, false, "subStream"},
        {"mainStream", false, false, "mainStream"},
        {"", false, true, "mainStream"},
        {"", true, false, "mainStream"},
    };
    for (const auto& c : cases) {
        if (c.ffmpeg) InstallFFmpeg("exit 1");
        Use({.Stream = c.chosen});
        Open(c.recording)->Close();
        EXPECT_EQ(Camera.Take(), Format("dial, live {}, stop", c.want));
    }
    EXPECT_EQ(Log.Text(), "");
}

// The camera counts microseconds in 32 bits. From 0xFFFFFFFF - 49'999 to 50'000 is 100'000 modulo
// 2^32, so 0.1 s, which is 9000 ticks of the 90 kHz video clock. Sound is sent without a time and
// gets that of the picture before it, or 0 if there was none.
TEST_F(LiveView, TimeStartsAtZeroAndContinuesWhenTheCamerasClockWraps) {
    Use({});
    const auto stream = Open(true);
    Camera.SendAAC(frame);
    Camera.SendFrame(H265, true, 0xFFFFFFFF - 49'999, frame);
    Camera.SendFrame(H265, false, 50'000, frame);
    Camera.SendAAC(frame);
    ASSERT_TRUE(Got.Await("aac", 2));
    EXPECT_EQ(Got.Text(), "aac 0\nh265 0\nh265 9000\naac 9000\n");
}

// The first recording view learns the codec from a frame, and the next one then asks for the small
// stream. Both use the same Source, which holds this knowledge.
TEST_F(LiveView, RemembersThatTheMainStreamIsH264) {
    Use({});
    auto stream = Open(true);
    Camera.SendFrame(H264, true, 7, frame);
    ASSERT_TRUE(Got.Await("h264 0"));
    // Destroying the stream closes the view. This gives the first "stop" below.
    stream.reset();
    Open(true)->Close();
    EXPECT_EQ(Camera.Take(), "dial, live mainStream, stop, dial, live subStream, stop");
}

// Each row ends the view from the camera's side. While it runs, a picture is refused, since no key
// frame has come yet; once it has ended, the camera's own picture is available again.
TEST_F(LiveView, EndsByItselfAndSaysWhy) {
    const struct {
        bool secure;
        std::string_view codec;  // empty: the connection breaks
        const char* want;
    } cases[] = {
        {false, "", "live view ended: closed\n"},
        {false, H265,
         "live view ended: reolink: the camera sends H.265 video; Home only shows H.264; choose a "
         "stream sending H.264 in the camera's settings\n"},
        {true, H264,
         "the camera's big stream is H.264, and secure video shows only H.265: turn it off with "
         "reolink secure-video -camera NAME off\n"},
    };
    for (const auto& c : cases) {
        Use({.SecureVideo = c.secure});
        const auto stream = Open(c.secure);
        EXPECT_EQ(kit::Show(Source->Snapshot(Life)),
                  "reolink: a live view is on; no picture meanwhile");
        if (c.codec.empty()) Camera.Cut();
        // With a codec the connection stays up, so it is the frames that end the view.
        for (int i = 0; i < 3 && !c.codec.empty(); i++) Camera.SendFrame(c.codec, true, 0, frame);
        ASSERT_TRUE(Ends(*stream));
        EXPECT_EQ(Log.Take(), c.want);
        EXPECT_EQ(kit::Show(Source->Snapshot(Life)), Hex(AsBytes(SimulatedCamera::Picture)));
    }
    // No frame of an unsuitable codec may reach a sink, not even the first.
    EXPECT_EQ(Got.Text(), "");
}

// The script copies its input, so the picture returned shows which frame was given to ffmpeg: the
// second, as the newest key frame. The first is older, and the third isn't a key frame.
TEST_F(LiveView, ItsNewestKeyFrameIsThePictureMeanwhile) {
    InstallFFmpeg("exec /bin/cat");
    Use({});
    const auto stream = Open(true);
    Camera.SendFrame(H265, true, 0, AsBytes("before he came"));
    Camera.SendFrame(H265, true, 0, frame);
    Camera.SendFrame(H265, false, 0, AsBytes("no whole picture"));
    // All three frames must have been handled first, or an older key frame might still be the
    // newest.
    ASSERT_TRUE(Got.Await("h265", 3));
    EXPECT_EQ(kit::Show(Source->Snapshot(Life)), Hex(frame));
}

// When the command is unsupported or stays unanswered, Source remembers it and takes the second
// picture without asking. After a refusal it asks again. Each row needs a new Source, because that
// memory would otherwise reach the next row.
TEST_F(LiveView, APictureIsAKeyFrameIfTheCameraHasNoCommandForIt) {
    InstallFFmpeg("exec /bin/cat");
    const struct {
        std::optional<uint16_t> answer;
        size_t asked;  // for two pictures
        bool sendsKeepAlives = false;
    } cases[] = {
        {protocol::status::Unsupported, 1},
        {std::nullopt, 1},
        {std::nullopt, 1, true},
        {protocol::status::Refused, 2},  // it may only be busy
    };
    for (const auto& c : cases) {
        protocol::FakeCamera camera;
        // Moves the fake clock on while nothing arrives, so a timeout passes without real waiting.
        // The row with keep-alives shows that an unanswered request must end even though the
        // camera still sends something.
        camera.WhileSilent = [&] {
            Clock.Advance(1s);
            if (c.sendsKeepAlives) camera.Send(protocol::command::KeepAlive, 0, 0, {});
        };
        if (c.answer) camera.Answer(protocol::command::Snapshot, *c.answer);
        camera.On[protocol::command::StartLive] = [&](const auto& request) {
            camera.Reply(request, protocol::status::Ok);
            // The header has 24 octets. Its third word, 0d000000 with the low octet first, is 13,
            // the size of frame (4 + 2 + 4 + 3). Three octets of padding follow, which makes 16.
            auto packet = kit::FromHex("30306463 48323635 0d000000 00000000 00000000 00000000");
            Append(packet, frame);
            packet.resize(packet.size() + 3);
            camera.Send(request.Command, 0, protocol::status::Ok, packet);
        };
        reolink::Sessions sessions(Life,
                                   [&](const Context& context) { return camera.SignIn(context); });
        reolink::Source source(Life, {}, sessions, Battery, Log.Print());
        for (size_t picture = 1; picture <= 2; picture++) {
            EXPECT_EQ(kit::Show(source.Snapshot(Life)), Hex(frame));
            // Each picture opens a view of its own and must close it again, so the stops keep pace
            // with the pictures.
            EXPECT_EQ(camera.Requests(protocol::command::StopLive).size(), picture);
        }
        EXPECT_EQ(camera.Requests(protocol::command::Snapshot).size(), c.asked);
    }
}

// The count of live views rises while the snapshot request is under way, so a check made only
// before the request would miss it. Source has to look again before it opens a view for a key
// frame.
TEST_F(LiveView, APictureOpensNoSecondViewBesideOneThatHasBegunMeanwhile) {
    InstallFFmpeg("exec /bin/cat");
    protocol::FakeCamera camera;
    camera.WhileSilent = [this] { Clock.Advance(1s); };
    reolink::Sessions sessions(Life,
                               [&](const Context& context) { return camera.SignIn(context); });
    reolink::Source source(Life, {}, sessions, Battery, Log.Print());
    camera.On[protocol::command::Snapshot] = [&](const auto& request) {
        sessions.LiveViews++;
        camera.Reply(request, protocol::status::Refused);
    };
    EXPECT_TRUE(Is(source.Snapshot(Life).error(), hapcam::ErrStreaming));
    EXPECT_TRUE(camera.Requests(protocol::command::StartLive).empty());
}

// Both failures, a refusal by the camera and a thread that can't be created, must undo the count
// of live views. Otherwise Snapshot() would go on reporting a view that doesn't exist.
TEST_F(LiveView, AFailedStartLeavesPicturesPossible) {
    Use({});
    Camera.Answer(protocol::command::StartLive, "", protocol::status::Refused);
    EXPECT_EQ(Source->Live(Life, {}).error().Text(),
              "reolink: the camera turned the video down (400)");
    EXPECT_TRUE(Source->Snapshot(Life));

    // Lets the camera accept the start again, so that the second attempt gets as far as creating
    // threads.
    Camera.Answer(protocol::command::StartLive, "");
    kit::WithoutThreads([&] { EXPECT_THROW((void)Source->Live(Life, {}), std::system_error); });
    EXPECT_TRUE(Source->Snapshot(Life));
}

// The camera reports three different sizes, and the log may mention the matter only once. The
// frame comes after them, so its arrival shows that all three have been handled.
TEST_F(LiveView, ReportsAnUnexpectedSizeOnce) {
    Use({.SecureVideo = true});
    auto stream = Open(true);
    Camera.SendInfo(2560, 1440, 20);
    Camera.SendInfo(3840, 2160, 15);
    Camera.SendInfo(1920, 1080, 15);
    Camera.SendFrame(H265, true, 0, frame);
    ASSERT_TRUE(Got.Await("h265") && Got.Await("size 3840x2160@15"));
    EXPECT_EQ(Log.Count("its picture is"), 1);
}

// This ffmpeg never puts anything out, so the lines can only come from the arrival of the camera's
// frames. The second is 100'000 microseconds later, which is 9000 ticks.
TEST_F(LiveView, TellsWhenAPictureCameAlsoBeforeFFmpegHasConvertedIt) {
    InstallFFmpeg("exec /bin/sleep 100");
    Use({});
    const hapcam::Sink sink{
        .VideoCame = [this](uint32_t time) { Got.Print()(Format("came {}", time)); }};
    const auto stream = Source->Live(Life, sink).value();
    Camera.SendFrame(H265, true, 0, frame);
    Camera.SendFrame(H265, false, 100'000, frame);
    ASSERT_TRUE(Got.Await("came", 2));
    EXPECT_EQ(Got.Text(), "came 0\ncame 9000\n");
}

// The script exits at once without output. That ends the running view, and the failure is
// remembered, so the next view asks for the small stream although ffmpeg is still installed.
TEST_F(LiveView, FallsBackToTheSubStreamOnceFFmpegHasFailed) {
    InstallFFmpeg("exit 0");
    Use({});
    const auto stream = Open();
    Camera.SendFrame(H265, true, 0, frame);
    ASSERT_TRUE(Ends(*stream));
    Open()->Close();
    EXPECT_EQ(Camera.Take(), "dial, live mainStream, stop, dial, live subStream, stop");
    EXPECT_EQ(Log.Text(),
              "the sharper picture stopped (ffmpeg stopped); showing the camera's own smaller one "
              "from now on\n");
}

// This ffmpeg never reads its input, so the first large picture blocks the pipe and the others
// queue up. A full queue is forgiven at the start and after the gap of 2 s. With a picture every
// second after that, nine seconds still pass quietly and the tenth ends the view.
TEST_F(LiveView, IgnoresAFullQueueAtTheStartAndAfterAGapButNoticesASlowComputer) {
    InstallFFmpeg("exec /bin/sleep 100");
    Use({});
    const hapcam::Sink sink{.AAC = [this](ByteView, uint32_t) { Got.Print()("taken"); }};
    const auto stream = Source->Live(Life, sink).value();
    const auto take = [&](int pictures) {
        const Bytes large(70'000);  // more than a pipe holds
        for (int i = 0; i < pictures; i++) Camera.SendFrame(H265, i == 0, 0, large);
        // The sound follows the pictures on the same connection, so once it is taken the view has
        // dealt with them all.
        Camera.SendAAC(frame);
        const bool taken = Got.Await("taken");
        // Empties the log, so that the next call waits for its own sound and not for this one.
        Got.Take();
        return taken;
    };
    ASSERT_TRUE(take(40));  // while ffmpeg is still starting
    Clock.Advance(2s);
    ASSERT_TRUE(take(40));
    for (int i = 0; i < 9; i++) {
        Clock.Advance(1s);
        ASSERT_TRUE(take(1));
    }
    EXPECT_EQ(Log.Text(), "");

    Clock.Advance(1s);
    Camera.SendFrame(H265, true, 0, frame);
    ASSERT_TRUE(Ends(*stream));
    EXPECT_TRUE(Log.Has("the sharper picture stopped (transcode: the computer can't keep up)"));
}

// The script reads nothing until the file "go" exists. By then all 150 pictures, 300'000 octets,
// have arrived and must have been kept, where a live view may drop some.
TEST_F(LiveView, ARecordingLosesNoPictureWhenManyComeAtOnce) {
    InstallFFmpeg(
        Format("until [ -e {} ]; do /bin/sleep 0.01; done\nexec /bin/cat", Programs / "go"));
    Use({});
    const hapcam::Sink sink{.Video =
                                [this](const rtp::Packet& packet) {
                                    if (packet.Marker) Got.Print()("picture");
                                },
                            .AAC = [this](ByteView, uint32_t) { Got.Print()("sound"); },
                            .Recording = true};
    const auto stream = Source->Live(Life, sink).value();
    Bytes picture = frame;
    // The filling of sevens contains no start code, so each picture remains one unit in the
    // output.
    picture.resize(2000, 7);
    for (uint32_t i = 0; i < 150; i++) Camera.SendFrame(H264, i == 0, i * 66'000, picture);
    Camera.SendAAC(frame);
    ASSERT_TRUE(Got.Await("sound"));
    Programs.Write("go", "");
    EXPECT_TRUE(Got.Await("picture", 149));  // the last one comes out when the next begins
    EXPECT_EQ(Log.Text(), "");
}

// The first view finds the sound unusable and logs it. The second uses the same Source and must
// not log it again. Got isn't emptied between them, so the count of pictures to wait for rises
// with the view.
TEST_F(LiveView, FailedSoundStaysOffAndTheVideoContinues) {
    Use({});
    for (size_t view = 1; view <= 2; view++) {
        const auto stream = Open();
        Camera.SendAAC(AsBytes("no sound at all"));
        Camera.SendFrame(H264, true, 0, frame);
        ASSERT_TRUE(Got.Await("h264", view));
    }
    EXPECT_EQ(Log.Count("no sound in the live view from now on"), 1);
}

// The close may come before, during or after the start of ffmpeg.
TEST_F(LiveView, ClosingWhileFFmpegStartsLogsNoFailureAndStopsTheSink) {
    InstallFFmpeg("exec /bin/cat");
    Use({});
    for (int round = 0; round < 30; round++) {
        const auto stream = Open();
        for (int i = 0; i < 4; i++) Camera.SendFrame(H265, true, 0, frame);
        // One round in three waits until ffmpeg has put out a picture, one only gives way to other
        // threads, and one closes at once.
        if (round % 3 == 0) ASSERT_TRUE(Got.Await("h264"));
        if (round % 3 == 1) std::this_thread::yield();
        // Two threads close the same stream together. Once Close() has returned here, the sink
        // must stay silent, even for the frame sent afterwards.
        const Thread other("other", [&] { stream->Close(); });
        stream->Close();
        Got.Take();
        Camera.SendFrame(H265, true, 0, frame);
        ASSERT_EQ(Got.Text(), "");
        ASSERT_EQ(Sessions.LiveViews, 0);
    }
    EXPECT_EQ(Camera.Heard.Count("live mainStream"), 30);
    EXPECT_FALSE(Log.Has("stopped")) << Log.Text();
    EXPECT_TRUE(Log.Has("sharper pictures made, 0s each"));
}

// The script copies 39 octets, three pictures of 13, and stops. The file holds 21 octets, since
// the delimiter of 6 is left out of each picture.
TEST_F(LiveView, TheProbeWritesWhatFFmpegMade) {
    const auto probe = [&] {
        return probeSharper(Life, Camera.Dial(), Programs / "out", Got.Print());
    };
    EXPECT_EQ(kit::Show(probe()), "-sharper needs ffmpeg");

    InstallFFmpeg(Format("exec /usr/bin/head -c {}", 3 * frame.size()));
    {
        const Thread running("probe", [&] { EXPECT_TRUE(probe()); });
        ASSERT_TRUE(Camera.Heard.Await("live mainStream"));
        // Pictures before the first key frame don't count. The three that do run from 0.5 s to 1.5
        // s, hence 1.0s of video.
        Camera.SendFrame(H265, false, 0, frame);  // before the first key frame
        for (uint32_t i = 1; i <= 3; i++) Camera.SendFrame(H265, i == 1, i * 500'000, frame);
    }
    EXPECT_EQ(Hex(AsBytes(Programs.Read("out"))), "000000016588840000000165888400000001658884");
    EXPECT_TRUE(
        Got.Text().ends_with("sharper: 3 pictures, 3 packets, 0 kbit/s, 1.0s of video in 10s; "
                             "written to " +
                             Programs / "out" + "\n"))
        << Got.Text();
}

}  // namespace
}  // namespace tarnwel::reolink
