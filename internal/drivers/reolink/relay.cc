/*
 * Passes one live stream from the camera to a sink. Take sorts the media by kind: video goes on as
 * H.265, through ffmpeg as a sharper H.264 picture, or as the camera's own H.264, and sound goes
 * on as it came or through a converter. The constructor chooses the way for video, and the first
 * frame can change it. What failed or was learnt is kept in shared, so that later relays using it
 * choose differently. Finish closes the converters and logs why the view ended.
 */
#include "internal/drivers/reolink/relay.h"

#include <utility>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/drivers/reolink/protocol/live.h"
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

}  // namespace

// Turns microseconds into ticks of RTP's 90 kHz video clock: 40,000 × 90 / 1000 = 3600. The cast
// keeps the low 32 bits, so the time wraps round as RTP's does.
uint32_t cameraClock::videoTime() const {
    return static_cast<uint32_t>(elapsed * (rtp::VideoClockRate / 1000) / 1000);
}

// Comes before each frame, and excuses after each frame that wasn't skipped. After a pause longer
// than maxPause, delayed pictures may come all at once, so the time for catching up starts anew. A
// key frame is tried even while skipping, because it needs no earlier picture.
bool backlog::skips(bool isKeyFrame, MonoTime now) {
    if (last && now - *last > maxPause) expected = now;
    last = now;
    return skipping && !isKeyFrame;
}

// Relies on skips having set last. If expected is 20 s, ErrTooSlow is excused until just before 30
// s, and skips then drops frames up to the next key frame. Any other result ends the skipping.
bool backlog::excuses(const Result<void>& taken) {
    const bool isExpected = expected && *last - *expected < catchUpTime;
    skipping = isExpected && !taken && Is(taken.error(), transcode::ErrTooSlow);
    return skipping;
}

// The parameter sink has been moved from, so this->sink is read. The value of sharper depends on
// passesH265 and shared, which must therefore be declared before it in the class.
Relay::Relay(const Context& parent, Streaming& shared, hapcam::Sink sink)
    : Life(parent),
      shared(shared),
      sink(std::move(sink)),
      passesH265(this->sink.H265 && (shared.Camera.SecureVideo || !shared.MainIsH264)),
      sharper(!passesH265 && canSharpen()),
      packetizer(newPacketizer()) {}

bool Relay::canSharpen() const {
    return chosenStream(shared.Camera) == protocol::SubStream && !shared.SharperFailed &&
           transcode::Available();
}

// Has to run before the first key frame, when sharpen copies hardware into the format. Asks
// canSharpen() and not sharper, which takeVideo may still turn on.
void Relay::Prepare(const Context& context) {
    hardware = canSharpen() && transcode::DecodesInHardware(context);
}

std::string Relay::CameraStream() const {
    return passesH265 || sharper ? std::string(protocol::MainStream) : chosenStream(shared.Camera);
}

void Relay::Take(const protocol::Media& media) {
    if (Life.Ended()) return;
    if (media.IsVideo()) return takeVideo(media);
    if (media.Kind == MediaKind::Aac) return takeSound(media.Data);
    if (media.Kind == MediaKind::Info) return takeInfo(media);
}

void Relay::takeInfo(const protocol::Media& info) {
    if (info.FPS == 0) return;
    fps = info.FPS;
    const PictureSize size{static_cast<int>(info.Width), static_cast<int>(info.Height), fps};
    if (shared.Camera.SecureVideo && passesH265 && size.Width > 0 && size.Height > 0) {
        shared.OnSize(size);
    }
}

void Relay::takeVideo(const protocol::Media& frame) {
    const bool first = !clock.begun();
    clock.advance(frame.Micros);
    if (passesH265 && frame.Codec == protocol::H265)
        return sink.H265(frame.Data, clock.videoTime());
    if (shared.Camera.SecureVideo) {
        shared.Logf(
            "the camera's big stream is H.264, and secure video shows only H.265: turn it off with "
            "reolink secure-video -camera NAME off");
        return Life.Cancel();
    }
    // We opened the main stream because we expected H.265.
    if (first && passesH265 && chosenStream(shared.Camera) != protocol::MainStream) {
        // Later relays then don't open the main stream for H.265, unless secure video is on. This
        // one already has the main stream: it sharpens that if it can, and otherwise sends H.264
        // on as it is.
        shared.MainIsH264 = true;
        sharper = canSharpen();
    }

    if (sharper) {
        if (const auto taken = sharpen(frame); !taken) sharperFailed(taken.error());
    } else if (frame.Codec == protocol::H264) {
        sendH264(frame.Data, clock.videoTime());
    } else {
        // Only notes the reason, which Finish logs.
        unfit = true;
        Life.Cancel();
    }
}

Result<void> Relay::sharpen(const protocol::Media& frame) {
    const bool isKeyFrame = frame.Kind == MediaKind::KeyFrame;
    const auto now = Life.Time().Now().Mono;
    if (!video) {
        // Decoding can't begin between key frames, so earlier frames are dropped without an error.
        if (!isKeyFrame) return {};
        transcode::VideoFormat format{.Codec = std::string(frame.Codec),
                                      .FPS = fps,
                                      .Width = sink.Width,
                                      .Height = sink.Height,
                                      .Kbps = sink.Kbps,
                                      .Hardware = hardware};
        if (sink.Recording) format.Queue = recordingQueue;
        // Both callbacks hold this, so video must be closed while the relay still exists. Finish
        // does that.
        const auto out = [this](ByteView picture, uint32_t time) { sendH264(picture, time); };
        const auto failed = [this](const Error& why) { sharperFailed(why); };
        TRY(video, transcode::Video::Start(Life, format, out, failed));
        // Frames can pile up while ffmpeg starts, so being too slow is excused from here on for
        // catchUpTime.
        savedUp.expect(now);
    }
    if (savedUp.skips(isKeyFrame, now)) return {};
    auto taken = video->Frame(frame.Data, clock.videoTime());
    return savedUp.excuses(taken) ? Result<void>() : taken;
}

// May run on ffmpeg's thread. Ignores failures while the view is being closed, because they aren't
// ffmpeg's fault.
void Relay::sharperFailed(const Error& why) {
    // takeVideo and the converter's callback can both get here; the exchange lets only the first
    // one report. SharperFailed then turns canSharpen() off for later relays.
    if (Life.Ended() || sharperReported.exchange(true)) return;
    shared.SharperFailed = true;
    shared.Logf(
        "the sharper picture stopped ({}); showing the camera's own smaller one from now on", why);
    Life.Cancel();
}

void Relay::sendH264(ByteView picture, uint32_t time) {
    if (sink.Video) packetizer.Packetize(picture, time, sink.Video);
}

void Relay::takeSound(ByteView adts) {
    // The time is that of the latest video frame, as sound doesn't advance the clock.
    if (sink.AAC) return sink.AAC(adts, clock.videoTime());
    if (!sink.Audio || shared.SoundFailed) return;
    if (!sound) {
        const auto ffmpegFailed = [this](const Error& why) {
            // This flag only keeps later relays from starting ffmpeg for sound, whereas
            // SoundFailed below ends the converted sound for them too.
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

void Relay::Finish(const std::optional<Error>& failure) {
    if (video) video->Close();
    sound.reset();

    // Goes before failure, which may be no more than the cancellation that takeVideo caused
    // itself.
    if (unfit) {
        shared.Logf(
            "live view ended: reolink: the camera sends H.265 video; Home only shows H.264; choose "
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

}  // namespace tarnwel::reolink
