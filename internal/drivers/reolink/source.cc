#include "internal/drivers/reolink/source.h"

#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/protocol/live.h"
#include "internal/hapcam/camera.h"
#include "media/rtp/nal.h"
#include "media/transcode/live_sound.h"
#include "media/transcode/video.h"
#include "platform/crypto/random.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using protocol::MediaKind;

constexpr uint8_t payloadType = 96;
constexpr Duration maxPause = 1s;  // between pictures, while the network works normally
constexpr Duration catchUpTime = 10s;
// Holds all that can come at once: after a longer gap the stream has ended.
constexpr int recordingQueue = 15;

rtp::Packetizer newPacketizer() {
    auto& random = crypto::SystemRandom();
    return {rtp::Codec::H264, payloadType, static_cast<uint32_t>(random.Number()),
            static_cast<uint16_t>(random.Number())};
}

std::string chosenStream(const Account& camera) {
    return camera.Stream.empty() ? std::string(protocol::SubStream) : camera.Stream;
}

// Converts the time stamps of a camera's frames, which count microseconds and wrap.
class cameraClock {
public:
    void advance(uint32_t micros) {
        elapsed += micros - last.value_or(micros);  // unsigned, so it is correct after a wrap
        last = micros;
    }
    bool begun() const { return last.has_value(); }
    uint32_t videoTime() const {  // at 90 kHz, from the first frame on
        return static_cast<uint32_t>(elapsed * (rtp::VideoClockRate / 1000) / 1000);
    }

private:
    std::optional<uint32_t> last;
    uint64_t elapsed = 0;
};

// A full queue usually means that the computer is too slow for ffmpeg. But it is normal while
// ffmpeg starts, and when buffered pictures arrive at once after a gap in the network. In these
// cases, this class skips the pictures up to the next key frame.
class backlog {
public:
    void expect(MonoTime now) { expected = now; }

    // Call it for every picture. Returns whether to skip it.
    bool skips(bool isKeyFrame, MonoTime now) {
        if (last && now - *last > maxPause) expected = now;
        last = now;
        return skipping && !isKeyFrame;
    }

    // Call it with the outcome of every picture that wasn't skipped. Returns whether to ignore a
    // failure.
    bool excuses(const Result<void>& taken) {
        const bool isExpected = expected && *last - *expected < catchUpTime;
        skipping = isExpected && !taken && Is(taken.error(), transcode::ErrTooSlow);
        return skipping;
    }

private:
    std::optional<MonoTime> last;      // when the latest picture came
    std::optional<MonoTime> expected;  // start of the latest such case
    bool skipping = false;
};

// Passes the packets of one live view to a sink. The video takes one of three ways:
//
//   - H.265 of the main stream as it is, for a recording or secure video;
//   - the "sharper picture": the main stream, which ffmpeg turns into H.264 of the size asked for;
//   - H.264 as it is, of the stream that the owner chose: without ffmpeg, the small sub stream.
//
// Take and Finish must not run at the same time, so it needs no lock. Any failure only ends `Life`,
// which any thread may do.
class viewRelay {
public:
    viewRelay(const Context& parent, Streaming& shared, hapcam::Sink sink)
        : Life(parent),
          shared(shared),
          sink(std::move(sink)),
          passesH265(this->sink.H265 && (shared.Camera.SecureVideo || !shared.MainIsH264)),
          sharper(!passesH265 && canSharpen()),
          packetizer(newPacketizer()) {}

    Scope Life;

    // Call it before opening the camera's stream. Does the slow checks.
    void Prepare(const Context& context) {
        hardware = canSharpen() && transcode::DecodesInHardware(context);
    }

    std::string CameraStream() const {  // the stream to open
        return passesH265 || sharper ? std::string(protocol::MainStream)
                                     : chosenStream(shared.Camera);
    }

    void Take(const protocol::Media& media) {
        if (Life.Ended()) return;
        if (media.IsVideo()) return takeVideo(media);
        if (media.Kind == MediaKind::Aac) return takeSound(media.Data);
        if (media.Kind == MediaKind::Info) return takeInfo(media);
    }

    // Call it after the last Take. Stops ffmpeg. Logs why the view ended, unless it was closed.
    void Finish(const std::optional<Error>& failure) {
        if (video) video->Close();
        sound.reset();

        if (unfit) {
            shared.Logf(
                "live view ended: reolink: the camera sends H.265 video; Home only shows H.264; "
                "choose "
                "a stream sending H.264 in the camera's settings");
        } else if (failure) {
            shared.Logf("live view ended: {}", *failure);
        }
        if (const auto made = video ? video->Stats() : transcode::Video::Statistics();
            made.Frames > 0) {
            const auto delay = std::chrono::round<std::chrono::milliseconds>(made.Delay);
            shared.Logf("{} sharper pictures made, {} each", made.Frames, DurationText(delay));
        }
    }

private:
    bool canSharpen() const {
        return chosenStream(shared.Camera) == protocol::SubStream && !shared.SharperFailed &&
               transcode::Available();
    }

    void takeInfo(const protocol::Media& info) {
        if (info.FPS == 0) return;
        fps = info.FPS;
        const PictureSize size{static_cast<int>(info.Width), static_cast<int>(info.Height), fps};
        if (shared.Camera.SecureVideo && passesH265 && size.Width > 0 && size.Height > 0) {
            shared.OnSize(size);
        }
    }

    void takeVideo(const protocol::Media& frame) {
        const bool first = !clock.begun();
        clock.advance(frame.Micros);
        if (passesH265 && frame.Codec == protocol::H265)
            return sink.H265(frame.Data, clock.videoTime());
        if (shared.Camera.SecureVideo) {
            shared.Logf(
                "the camera's big stream is H.264, and secure video shows only H.265: turn it off "
                "with "
                "reolink secure-video -camera NAME off");
            return Life.Cancel();
        }
        // We opened the main stream because we expected H.265.
        if (first && passesH265 && chosenStream(shared.Camera) != protocol::MainStream) {
            shared.MainIsH264 = true;
            sharper = canSharpen();
        }

        if (sharper) {
            if (const auto taken = sharpen(frame); !taken) sharperFailed(taken.error());
        } else if (frame.Codec == protocol::H264) {
            sendH264(frame.Data, clock.videoTime());
        } else {
            unfit = true;
            Life.Cancel();
        }
    }

    Result<void> sharpen(const protocol::Media& frame) {
        const bool isKeyFrame = frame.Kind == MediaKind::KeyFrame;
        const auto now = Life.Time().Now().Mono;
        if (!video) {
            if (!isKeyFrame) return {};
            transcode::VideoFormat format{.Codec = std::string(frame.Codec),
                                          .FPS = fps,
                                          .Width = sink.Width,
                                          .Height = sink.Height,
                                          .Kbps = sink.Kbps,
                                          .Hardware = hardware};
            if (sink.Recording) format.Queue = recordingQueue;
            const auto out = [this](ByteView picture, uint32_t time) { sendH264(picture, time); };
            const auto failed = [this](const Error& why) { sharperFailed(why); };
            TRY(video, transcode::Video::Start(Life, format, out, failed));
            savedUp.expect(now);
        }
        if (savedUp.skips(isKeyFrame, now)) return {};
        auto taken = video->Frame(frame.Data, clock.videoTime());
        return savedUp.excuses(taken) ? Result<void>() : taken;
    }

    // May run on ffmpeg's thread. Ignores failures while the view is being closed, because they
    // aren't ffmpeg's fault.
    void sharperFailed(const Error& why) {
        if (Life.Ended() || sharperReported.exchange(true)) return;
        shared.SharperFailed = true;
        shared.Logf(
            "the sharper picture stopped ({}); showing the camera's own smaller one from now on",
            why);
        Life.Cancel();
    }

    void sendH264(ByteView picture, uint32_t time) {
        if (sink.Video) packetizer.Packetize(picture, time, sink.Video);
    }

    void takeSound(ByteView adts) {
        if (sink.AAC) return sink.AAC(adts, clock.videoTime());
        if (!sink.Audio || shared.SoundFailed) return;
        if (!sound) {
            const auto ffmpegFailed = [this](const Error& why) {
                shared.FFmpegSoundFailed = true;
                shared.Logf(
                    "ffmpeg stopped making the live view's sound ({}); making it without ffmpeg "
                    "from now on",
                    why);
            };
            const auto failed = [this](const Error& why) {
                shared.SoundFailed = true;
                shared.Logf("no sound in the live view from now on ({})", why);
            };
            sound.emplace(Life, transcode::LiveSoundOptions{.Out = sink.Audio,
                                                            .UseFFmpeg = !shared.FFmpegSoundFailed,
                                                            .FFmpegFailed = ffmpegFailed,
                                                            .Failed = failed});
        }
        sound->Frame(adts);
    }

    Streaming& shared;
    const hapcam::Sink sink;
    const bool passesH265;
    bool sharper;
    bool hardware = false;  // ffmpeg decodes in hardware
    bool unfit = false;     // ended because of the camera's codec

    cameraClock clock;
    int fps = 0;
    backlog savedUp;  // of pictures to sharpen

    rtp::Packetizer packetizer;  // if `sharper`, only ffmpeg's thread uses it
    std::atomic<bool> sharperReported = false;

    std::unique_ptr<transcode::Video> video;
    std::optional<transcode::LiveSound> sound;
};

void awaitEnd(const Context& context) { std::ignore = Signal().Wait(context); }

// Adds one to a number for as long as it exists.
class count {
public:
    explicit count(std::atomic<int>& number) : number(number) { number++; }
    ~count() { number--; }
    count(const count&) = delete;
    count& operator=(const count&) = delete;

private:
    std::atomic<int>& number;
};

// One live view. Home, the camera, the reader, ffmpeg and the accessory can all end it, but they
// only end the relay's context. A single thread then closes everything, starting with the reader.
// So nothing can start a transcoder after that, and no thread waits for itself.
class stream final : public hapcam::Stream {
public:
    stream(const Context& life, Streaming& streaming, Sessions& sessions, hapcam::Sink sink)
        : sessions(sessions), relay(life, streaming, std::move(sink)), done(life.Detached()) {}
    ~stream() override { relay.Life.Cancel(); }

    Result<void> Start(const Context& context) {
        counted.emplace(sessions.LiveViews);
        TRY(open(context));
        closer = Thread("reolink view", [this] { closeAtEnd(); });
        return {};
    }

    void Close() override {
        relay.Life.Cancel();
        awaitEnd(done);
    }
    Context Done() const override { return done; }
    void KeyFrame() override {}  // the camera has no such request
    void Talk(const rtp::Packet&) override {}

private:
    Result<void> open(const Context& context) {
        Scope opening(context);
        const EndHook closed(relay.Life, [&] { opening.Cancel(); });
        relay.Prepare(opening);
        TRY(auto conn, sessions.Dial(opening));
        TRY(view, protocol::Live(opening, std::move(conn), relay.CameraStream(),
                                 [this](const protocol::Media& media) { relay.Take(media); }));
        return {};
    }

    void closeAtEnd() {
        {
            const EndHook ended(view->Done(), [this] { relay.Life.Cancel(); });
            awaitEnd(relay.Life);
        }
        const auto failure = view->Err();
        view.reset();
        counted.reset();
        relay.Finish(failure);
        done.Cancel();
    }

    Sessions& sessions;
    viewRelay relay;
    Scope done;
    // Only the closer uses these two once it runs.
    std::optional<count> counted;
    std::unique_ptr<protocol::LiveView> view;
    Thread closer;
};

PictureSize offeredSize(const Account& camera) {
    const auto offered = hapcam::WithDefaults(
        {.Width = camera.MainWidth, .Height = camera.MainHeight, .FPS = camera.MainFPS});
    return {offered.Width, offered.Height, offered.FPS};
}

}  // namespace

Source::Source(const Context& life, const Account& camera, Sessions& sessions, Battery& battery,
               Logf logf, std::function<void(const PictureSize&)> sized)
    : life(life),
      sessions(sessions),
      battery(battery),
      sized(std::move(sized)),
      streaming{.Camera = camera,
                .Logf = std::move(logf),
                .OnSize = [this](const PictureSize& size) { checkSize(size); }} {}

Result<std::unique_ptr<hapcam::Stream>> Source::Live(const Context& context, hapcam::Sink sink) {
    auto opened = std::make_unique<stream>(life, streaming, sessions, std::move(sink));
    TRY(opened->Start(context));
    return opened;
}

Result<Bytes> Source::Snapshot(const Context& context) {
    if (sessions.LiveViews > 0) {
        return Error("reolink: a live view is on; no picture meanwhile", hapcam::ErrStreaming);
    }
    Bytes picture;
    TRY(sessions.Run(context, [&](const Context& call, protocol::Conn& conn) -> Result<void> {
        TRY(picture, protocol::Snapshot(call, conn));
        battery.Refresh(call, conn);
        return {};
    }));
    return picture;
}

void Source::checkSize(const PictureSize& size) {
    if (size == offeredSize(streaming.Camera) || sizeReported.exchange(true)) return;
    streaming.Logf(
        "its picture is {}x{} at {} fps, not what Home was offered; saved for the next "
        "start, then remove the camera from Home and add it again",
        size.Width, size.Height, size.FPS);
    if (sized) reports.Start("reolink size", [this, size] { sized(size); });
}

}  // namespace tarnwel::reolink
