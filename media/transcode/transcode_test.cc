/*
 * Tests the readers of ffmpeg's output on handmade streams, and the conversion of pictures and
 * sound with the real ffmpeg or with a shell script in its place. The reader tests start no
 * process. The others share a fixture with a root context and a log for the reported errors, which
 * also checks after each test that no child process is left.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/text.h"
#include "base/wait.h"
#include "media/fmp4/formats.h"
#include "media/rtp/nal.h"
#include "media/transcode/filter.h"
#include "media/transcode/live_sound.h"
#include "media/transcode/video.h"
#include "tests/kit/eventually.h"
#include "tests/kit/ffmpeg/ffmpeg.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::transcode {
namespace {

using namespace std::chrono_literals;

// The packets that a reader delivers, and how it ends. The result must be the same for pieces of
// every size.
template <class Reader>
std::string readInPieces(ByteView stream) {
    // The first round takes the stream in one piece and sets the standard for all smaller sizes,
    // down to single octets. A different result is returned with its piece size, so the caller's
    // comparison fails and shows it.
    std::string whole;
    for (size_t size = stream.size(); size > 0; size--) {
        Reader reader;
        std::string got;
        const auto note = [&](ByteView unit) {
            got += (unit.size() > 20 ? Format("{} octets", unit.size()) : Hex(unit)) + " ";
        };
        for (size_t at = 0; true;) {
            // Once the stream is used up this gives an empty piece, which tells the reader of the
            // end and then ends the loop.
            const auto piece = stream.subspan(at, std::min(size, stream.size() - at));
            at += piece.size();
            if constexpr (std::is_same_v<Reader, pictureReader>) {
                reader.take(piece, note);
            } else if (const auto taken = reader.take(piece, note); !taken) {
                got += taken.error().Text();
                break;
            }
            if (piece.empty()) break;
        }
        if (size == stream.size()) whole = got;
        if (got != whole) return Format("in pieces of {}: {}", size, got);
    }
    return std::string(Trim(whole));
}

// The second case has two delimiters in a row, which must not give an empty picture. In the third,
// the stream begins without a delimiter, and 69 is one as well as 09: the low five bits, which
// hold the type, are 9 in both.
TEST(Output, Pictures) {
    const struct {
        const char *stream, *want;
    } cases[] = {
        {"0000000109f0 0000000167aa 00000165bb 0000000109f0 00000141cc",
         "0000000167aa00000165bb 00000141cc"},
        {"00000109f0 00000109f0 0000000141aa 00000109f0", "0000000141aa"},
        {"00000141aa 0000000169f0 00000141bb", "00000141aa 00000141bb"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readInPieces<pictureReader>(kit::FromHex(c.stream)), c.want) << c.stream;
    }
}

// Returns a page in hexadecimal. The forty digits are 20 octets that the reader ignores; they put
// the number of segments at offset 26. Two digits stand for one segment, so "ff00" counts as 2.
std::string page(bool continued, const std::string& sizes, const std::string& content) {
    return Format("4f676753 00 {:02x} {} {:02x} {} {}", continued ? 1 : 0, std::string(40, '7'),
                  sizes.size() / 2, sizes, content);
}

TEST(Output, Ogg) {
    // These digits are 255 octets, exactly one full segment. Followed by a size of 0 it is a whole
    // packet; followed by a continued page with 2 more octets it becomes one of 257.
    const std::string full(2 * 255, 'a');
    const struct {
        const char* name;
        std::string stream;
        const char* want;
    } cases[] = {
        {"headers", page(false, "08080002", Hex(AsBytes("OpusHeadOpusTags")) + "0102"), "0102"},
        {"a whole segment", page(false, "ff00", full), "255 octets"},
        {"continued", page(false, "ff", full) + page(true, "0201", "aaaabb"), "257 octets bb"},
        {"not continued", page(false, "ff", full) + page(false, "01", "bb"), "bb"},
        {"cut short", page(false, "01", "aa") + page(false, "02", "bb"),
         "aa unexpected end of input"},
        {"something else", page(false, "01", "aa") + full, "aa transcode: not an Ogg stream"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readInPieces<oggReader>(kit::FromHex(c.stream)), c.want) << c.name;
    }
}

// While it lives, the search path contains only this script as ffmpeg, or nothing at all.
class StandIn {
public:
    // The script gets the old search path back, as it needs tools such as seq and sleep. A call
    // with nullsrc among its arguments fails before the script's own commands run.
    explicit StandIn(const char* script) {
        setenv("PATH", folder.Path().c_str(), 1);
        if (script == nullptr) return;
        folder.Write(
            "ffmpeg",
            Format("#!/bin/sh\nPATH={}\ncase \"$*\" in *nullsrc*) exit 1; esac\n{}", path, script));
        std::filesystem::permissions(folder / "ffmpeg", std::filesystem::perms::owner_all);
    }
    ~StandIn() { setenv("PATH", path.c_str(), 1); }

private:
    // Copied before the constructor's body replaces the variable, so that the destructor can
    // restore it.
    const std::string path = std::getenv("PATH");
    const kit::TemporaryFolder folder;
};

// Linux lists children separately for each thread, so all threads of this process are looked at.
// An empty list gives EOF at once.
bool hasChildren() {
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        if (std::ifstream(task.path() / "children").peek() != EOF) return true;
    }
    return false;
}

class Conversion : public testing::Test {
protected:
    // By now the local objects of the test body are destroyed, so whatever they started must have
    // ended.
    void TearDown() override { EXPECT_FALSE(hasChildren()); }

    std::function<void(const Error&)> note(const std::string& prefix) {
        return [print = log.Print(), prefix](const Error& why) { print(prefix + why.Text()); };
    }

    SystemClock clock;
    const Context root = Context::Root(clock);
    kit::Log log;
};

// Sixty pictures, each a little brighter than the one before.
std::vector<Bytes> fade(bool hevc) {
    // 30 pictures a second for 2 s make the sixty, with a brightness from 20 to 197. Without
    // B-frames they are stored in the order in which they are shown, and aud=1 asks for the
    // delimiters that separate them below.
    const Bytes stream = kit::FFmpeg(
        std::string("-f lavfi -i nullsrc=s=128x64:r=30:d=2,geq=20+3*N:128:128 -pix_fmt yuv420p ") +
        (hevc ? "-c:v libx265 -preset ultrafast -x265-params log-level=none:aud=1:bframes=0 -f hevc"
              : "-c:v libx264 -bf 0 -x264-params aud=1 -f h264"));
    std::vector<Bytes> pictures;
    for (const ByteView nal : rtp::SplitAnnexB(stream)) {
        const bool delimiter = hevc ? rtp::h265::TypeOf(nal[0]) == rtp::h265::Delimiter
                                    : rtp::h264::TypeOf(nal[0]) == rtp::h264::Delimiter;
        // A delimiter opens a new picture, so the stream has to begin with one: back() needs an
        // element.
        if (delimiter) pictures.emplace_back();
        Append(pictures.back(), kit::FromHex("00000001"));
        Append(pictures.back(), nal);
    }
    return pictures;
}

TEST_F(Conversion, PicturesComeOutInOrderWithTheirTimes) {
    for (const std::string codec : {"H264", "H265"}) {
        SCOPED_TRACE(codec);
        Bytes made;
        std::vector<uint32_t> times;
        const auto keep = [&](ByteView picture, uint32_t time) {
            Append(made, picture);
            times.push_back(time);
        };
        const auto video = Video::Start(root, {codec, 30, 64, 64, 500}, keep, note("")).value();
        // Uneven steps show that the times are passed on and not calculated from the frame rate.
        // They also wrap around: picture 0 has 4294967196, picture 10 has 0.
        const auto timeOf = [](size_t n) { return static_cast<uint32_t>(n * n - 100); };
        for (size_t n = 0; const auto& picture : fade(codec == "H265")) {
            ASSERT_TRUE(video->Frame(picture, timeOf(n++)));
            ASSERT_TRUE(Sleep(root, 1000ms / 30));  // the pace of a camera
        }
        // Fewer than sixty are awaited, because a picture comes out only when the next one begins.
        ASSERT_TRUE(kit::Eventually([&] { return video->Stats().Frames >= 58; })) << log.Text();
        video->Close();
        // After Close a frame is dropped without an error.
        EXPECT_TRUE(video->Frame(made, 0));

        const Bytes decoded = kit::FFmpeg("-f h264 -i INPUT -pix_fmt yuv420p -f rawvideo", made);
        const size_t size = 64 * 32 * 3 / 2;  // it has kept its proportions
        ASSERT_EQ(decoded.size(), times.size() * size);
        for (size_t n = 0; n < times.size(); n++) {
            EXPECT_EQ(times[n], timeOf(n));
            // The first octet of each decoded picture is the brightness of its top left corner,
            // which tells which picture it is: number 10 should have about 50.
            EXPECT_NEAR(decoded[n * size], 20 + 3 * static_cast<int>(n), 1) << n;
        }
        EXPECT_EQ(log.Text(), "");
    }
}

TEST_F(Conversion, AKeyFrameBecomesAJpeg) {
    for (const std::string codec : {"H264", "H265"}) {
        const auto picture = Picture(root, codec, fade(codec == "H265")[0]);
        ASSERT_TRUE(picture) << picture.error().Text();
        const Bytes decoded = kit::FFmpeg("-f mjpeg -i INPUT -pix_fmt gray -f rawvideo", *picture);
        ASSERT_EQ(decoded.size(), 128 * 64) << codec;
        // The limited range is stretched to 0 to 255, so 20 becomes (20 - 16) * 255 / 219, about
        // 4.7.
        EXPECT_NEAR(decoded[0], 4, 2) << "20 of 16 to 235";
    }
    EXPECT_FALSE(Picture(root, "H264", Bytes(100'000)));
}

TEST_F(Conversion, PicturesAfterOneThatCannotBeDecodedKeepTheirTimes) {
    std::atomic<uint32_t> missing = 0;  // before the latest picture, judged by the times
    const auto take = [&, count = 0U](ByteView, uint32_t time) mutable {
        // The time is the number of the picture fed, and count is the number that came out before.
        // When picture 10 gives nothing, picture 11 arrives with a count of 10, and the difference
        // is 1.
        missing = time - count++;
    };
    const auto video = Video::Start(root, {"H264", 30, 64, 64, 500}, take, note("")).value();
    const Bytes damaged = kit::FromHex("00000001 0910 00000001 41ffffffff");
    const auto pictures = fade(false);
    uint32_t fed = 0;
    const auto feed = [&] {
        const bool spoilt = fed == 10 || fed == 30 || fed == 50;
        // The number advances only when the frame was accepted, so a refused one leaves no gap in
        // the times.
        if (video->Frame(spoilt ? damaged : pictures[fed % pictures.size()], fed)) fed++;
        EXPECT_TRUE(Sleep(root, 1000ms / 30));
    };
    while (fed < 60) feed();
    // ffmpeg reports errors on another pipe than the pictures, so a few pictures may come first.
    EXPECT_TRUE(kit::Eventually([&] {
        // Feeding has to go on, since later pictures show whether the times have been corrected
        // for all three damaged ones.
        feed();
        return missing == 3;
    })) << missing
        << log.Text();
}

TEST_F(Conversion, ReportsWhyItEnded) {
    const struct {
        const char *script, *want;
    } cases[] = {
        {"exit 0", "ffmpeg stopped"},
        {"kill -9 $$", "ffmpeg: signal: killed"},
        // More than a pipe holds.
        {"seq 50000 >&2; echo 'no such codec' >&2; exit 3", "ffmpeg: exit status 3: no such codec"},
    };
    // The last script writes about 289 kB of numbers to its error output, so it reaches its exit
    // only if that pipe is emptied all the time. Of all those lines just the last may appear in
    // the reason.
    for (const auto& c : cases) {
        const StandIn ffmpeg(c.script);
        const auto video = Video::Start(
                               root, {}, [](ByteView, uint32_t) {}, note(""))
                               .value();
        EXPECT_TRUE(log.Await("ffmpeg"));
        EXPECT_EQ(Trim(log.Take()), c.want);
        // The reason is kept, and a later frame gets the same one.
        EXPECT_EQ(kit::Show(video->Frame(Bytes(1), 0)), c.want);
    }
}

TEST_F(Conversion, WithoutFFmpeg) {
    const StandIn none(nullptr);
    EXPECT_FALSE(Available());
    EXPECT_FALSE(Video::Start(root, {}, {}, {}));
}

TEST_F(Conversion, AnFFmpegThatDoesNotReadBlocksNobody) {
    // The ignored TERM stays ignored after exec, and exec leaves no shell between us and the
    // sleeping process.
    const StandIn ffmpeg("trap '' TERM; exec sleep 600");
    const auto video = Video::Start(root, {.FPS = 25, .Queue = 3}, {}, note("")).value();
    int queued = 0;
    Result<void> fed;
    while ((fed = video->Frame(Bytes(100'000), 0))) queued++;
    EXPECT_EQ(kit::Show(fed), "transcode: the computer can't keep up");
    EXPECT_TRUE(queued == 75 || queued == 76) << queued;  // one is being written
    video->Close();
    // An end by Close is not a failure, so nothing is reported.
    EXPECT_EQ(log.Text(), "");
}

TEST_F(Conversion, AnFFmpegWhoseOutputWaitsBlocksNobodyAndLosesNothing) {
    const StandIn ffmpeg("exec cat");
    // Holds the callback back until it is cancelled; from then on no call waits. It is declared
    // before the video, so it outlives the thread that uses it.
    Scope stalled(root);
    std::atomic<uint32_t> count = 0;
    const auto take = [&](ByteView picture, uint32_t time) {
        (void)Signal().Wait(stalled);
        EXPECT_EQ(time, count++);
        EXPECT_EQ(picture.back(), 1 + time);
    };
    const auto video = Video::Start(root, {.FPS = 5}, take, note("")).value();
    const auto feed = [&](uint32_t n) {
        Bytes picture = kit::FromHex("0000000109f0 0000000141");
        // The filling is never 0, so no start code can arise in it, and its last octet tells which
        // picture it is.
        picture.resize(1 << 20, static_cast<uint8_t>(1 + n));  // more than the pipes hold
        return video->Frame(picture, n);
    };
    uint32_t fed = 0;
    while (fed < 100 && feed(fed)) fed++;
    EXPECT_LE(fed, 10U + 2);  // the queue, one that was delivered, and one in the pipes

    stalled.Cancel();
    // The last picture stays in the reader, as no delimiter has followed it yet.
    EXPECT_TRUE(kit::Eventually([&] { return count == fed - 1; })) << count;
    EXPECT_EQ(kit::Show(feed(fed)), "ok");
    EXPECT_EQ(log.Text(), "");
}

std::vector<Bytes> tone() {
    const Bytes stream = kit::FFmpeg("-f lavfi -i sine=r=16000:d=2 -c:a aac -f adts");
    std::vector<Bytes> frames;
    for (ByteView rest = stream; !rest.empty(); rest = rest.subspan(frames.back().size())) {
        const ByteView payload = fmp4::ParseADTS(rest).value().Payload;
        // Each frame keeps its header: it runs from the start of the rest to the end of the
        // payload.
        frames.emplace_back(rest.data(), payload.data() + payload.size());
    }
    return frames;
}

TEST_F(Conversion, SoundContinuesWhenFFmpegFails) {
    const auto frames = tone();
    const auto ourThread = std::this_thread::get_id();
    const struct {
        const char* script;  // "": the real one
        bool use;
        const char* want;
    } cases[] = {
        {"", true, ""},
        {nullptr, true, ""},
        {"exit 1", false, ""},
        {"exit 1", true, "ffmpeg: exit status 1"},
        {"seq 100; exec sleep 600", true, "transcode: not an Ogg stream"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script == nullptr ? "none" : c.script);
        const bool real = c.script != nullptr && *c.script == '\0';
        std::optional<StandIn> ffmpeg;
        if (!real) ffmpeg.emplace(c.script);
        std::atomic<uint32_t> count = 0;
        const auto hear = [&](const rtp::Packet& packet) {
            EXPECT_EQ(packet.Timestamp, 960 * count++);
            // ffmpeg's packets arrive on its own thread, those of the conversion within the
            // process on the thread that calls Frame.
            EXPECT_EQ(std::this_thread::get_id() != ourThread, real);
        };
        LiveSound sound(root, {hear, c.use, note(""), note("silent: ")});
        sound.Frame(frames[0]);
        // Waiting for the failure first makes sure that the remaining frames don't go to an ffmpeg
        // that is about to end.
        if (*c.want != '\0') ASSERT_TRUE(log.Await(c.want));
        for (const auto& frame : std::span(frames).subspan(1)) sound.Frame(frame);
        // Two seconds are 100 packets of 20 ms. The first frame, 64 ms, is lost with an ffmpeg
        // that fails, and some sound may still be held back in the conversion.
        EXPECT_TRUE(kit::Eventually([&] { return count >= 85; })) << count;
        sound.Close();
        EXPECT_EQ(Trim(log.Take()), c.want);
    }
}

TEST_F(Conversion, SoundThatCannotBeConvertedIsReportedOnce) {
    LiveSound sound(root, {[](const rtp::Packet&) { FAIL(); }, false, {}, note("silent: ")});
    // These octets lack the sync word of an ADTS header. The good frames after them must bring
    // neither sound nor a second report.
    sound.Frame(Bytes(20, 1));
    for (const auto& frame : tone()) sound.Frame(frame);
    EXPECT_EQ(log.Count("silent: "), 1U);
}

}  // namespace
}  // namespace tarnwel::transcode
