/*
 * Hands the media that a camera sends on to a live view's sink. The constructor settles which way
 * the video goes, cameraStream names the stream that fits, and take then sorts each piece by its
 * kind. Only video moves the clock, so sound carries the time of the newest video frame. What must
 * outlast the view, such as a main stream that proved to be H.264 or sound that failed, is noted
 * in shared, where a later relay on the same object reads it.
 */
#include "internal/drivers/reolink/view_relay.h"

#include <utility>

#include "platform/crypto/random.h"

namespace tarnwel::reolink {
namespace {

constexpr uint8_t payloadType = 96;

rtp::Packetizer newPacketizer() {
    auto& random = crypto::SystemRandom();
    return {rtp::Codec::H264, payloadType, static_cast<uint32_t>(random.Number()),
            static_cast<uint16_t>(random.Number())};
}

}  // namespace

// Members are initialised in the order of the header, and later ones read earlier ones: passesH265
// needs sink, into which given has been moved by then, and sharpens needs passesH265. The callback
// given to ffmpeg uses packetizer, which therefore comes before it.
viewRelay::viewRelay(const Context& parent, Streaming& shared, hapcam::Sink given)
    : Life(parent),
      shared(shared),
      sink(std::move(given)),
      passesH265(sink.H265 && (shared.Camera.SecureVideo || !shared.MainIsH264)),
      sharpens(!passesH265 && sharpener::isPossible(shared)),
      packetizer(newPacketizer()),
      ffmpeg(Life, shared, sink,
             [this](ByteView picture, uint32_t time) { sendH264(picture, time); }) {}

std::string viewRelay::cameraStream() const {
    return std::string(passesH265 || sharpens ? protocol::MainStream : shared.ChosenStream());
}

void viewRelay::take(const protocol::Media& media) {
    if (Life.Ended()) return;
    if (media.IsVideo()) return takeVideo(media);
    if (media.Kind == protocol::MediaKind::Aac) return takeSound(media.Data);
    if (media.Kind == protocol::MediaKind::Info) return takeInfo(media);
}

void viewRelay::finish(const std::optional<Error>& failure) {
    ffmpeg.finish();
    sound.reset();
    // Checked before failure, because takeVideo has cancelled Life in this case and the codec is
    // the real reason.
    if (unfit) {
        shared.Logf(
            "live view ended: reolink: the camera sends H.265 video; Home only shows H.264; choose "
            "a stream sending H.264 in the camera's settings");
    } else if (failure) {
        shared.Logf("live view ended: {}", *failure);
    }
}

void viewRelay::takeInfo(const protocol::Media& info) {
    // Info without a frame rate is dropped whole, its size too, so fps keeps its last value.
    if (info.FPS == 0) return;
    fps = info.FPS;
    const PictureSize size{static_cast<int>(info.Width), static_cast<int>(info.Height), fps};
    if (shared.Camera.SecureVideo && passesH265 && size.Width > 0 && size.Height > 0) {
        shared.OnSize(size);
    }
}

void viewRelay::takeVideo(const protocol::Media& frame) {
    if (frame.Kind == protocol::MediaKind::KeyFrame) {
        shared.Latest.Set({frame.Codec, Copy(frame.Data)});
    }
    // Read before advance, which makes begun true. The first frame gets time 0, and one 40000
    // microseconds later gets 40000 * 90 / 1000 = 3600.
    const bool first = !clock.begun();
    clock.advance(frame.Micros);
    if (passesH265 && frame.Codec == protocol::H265) {
        return sink.H265(frame.Data, clock.videoTime());
    }
    if (shared.Camera.SecureVideo) {
        shared.Logf(
            "the camera's big stream is H.264, and secure video shows only H.265: turn it off with "
            "reolink secure-video -camera NAME off");
        return Life.Cancel();
    }
    // We opened the main stream because we expected H.265.
    if (first && passesH265 && shared.ChosenStream() != protocol::MainStream) {
        // The next relay then doesn't count on H.265. This one already has the main stream open,
        // so it sharpens that if it can and otherwise passes its H.264 on.
        shared.MainIsH264 = true;
        sharpens = sharpener::isPossible(shared);
    }

    if (sharpens) {
        if (sink.VideoCame) sink.VideoCame(clock.videoTime());
        ffmpeg.take(frame, fps, clock.videoTime());
    } else if (frame.Codec == protocol::H264) {
        sendH264(frame.Data, clock.videoTime());
    } else {
        unfit = true;
        Life.Cancel();
    }
}

void viewRelay::sendH264(ByteView picture, uint32_t time) {
    if (sink.Video) packetizer.Packetize(picture, time, sink.Video);
}

void viewRelay::takeSound(ByteView adts) {
    if (sink.AAC) return sink.AAC(adts, clock.videoTime());
    if (!sink.Audio || shared.SoundFailed) return;
    // Made at the first sound, so a silent camera costs nothing.
    if (!sound) {
        const auto ffmpegFailed = [this](const Error& why) {
            shared.FFmpegSoundFailed = true;
            shared.Logf(
                "ffmpeg stopped making the live view's sound ({}); making it without ffmpeg from "
                "now on",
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

}  // namespace tarnwel::reolink
