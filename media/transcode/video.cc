/*
 * Runs ffmpeg in child processes to re-encode live video, to turn a key frame into a JPEG and to
 * test hardware decoding. In a stream, Frame feeds a picture and queues its stamp; on the
 * conversion's thread the output is cut into pictures, and each takes the oldest stamp through
 * nextTime. Times don't pass through ffmpeg, so the stamps must stay in step with the pictures.
 * The mutex guards the stamps and totals that both sides use.
 */
#include "media/transcode/video.h"

#include "base/text.h"
#include "media/rtp/packet.h"
#include "media/transcode/filter.h"
#include "platform/files/files.h"

namespace tarnwel::transcode {
namespace {

using namespace std::chrono_literals;

constexpr int maxFPS = 1000;  // the queue's size depends on the camera's value
// A limit, in case ffmpeg drops pictures without a message.
constexpr size_t maxStamps = 4 * maxFPS;
constexpr size_t pieceSize = 64 << 10;

const char* demuxerOf(std::string_view codec) { return codec == "H265" ? "hevc" : "h264"; }

// Start divides by the rate, so it must not be zero. A rate of 0 becomes 15, and 5000 becomes
// 1000.
VideoFormat withDefaults(const VideoFormat& given) {
    const auto either = [](int value, int otherwise) { return value > 0 ? value : otherwise; };
    return {.Codec = given.Codec,
            .FPS = std::min(either(given.FPS, 15), maxFPS),
            .Width = either(given.Width, 1920),
            .Height = either(given.Height, 1080),
            .Kbps = either(given.Kbps, 2000),
            .Hardware = given.Hardware,
            .Queue = given.Queue};
}

}  // namespace

// Without such a device ffmpeg ends instead of using software. So we try it once.
bool DecodesInHardware(const Context& context) {
    enum answer : uint8_t { Unknown, No, Yes };
    static std::atomic<answer> known = Unknown;
    if (known != Unknown) return known == Yes;
    const bool works = files::Exists("/dev/dri") &&
                       process::Run(Scope(context, 5s), program,
                                    words("-loglevel error -nostdin -hwaccel drm -f lavfi -i "
                                          "nullsrc=s=16x16 -frames:v 1 -f null -"))
                           .has_value();
    // An ended context says nothing about the device, so that answer isn't kept and the next call
    // tries again. If only the test's own 5 s run out, the no is kept.
    if (!context.Ended()) known = works ? Yes : No;
    return works;
}

std::vector<std::string> Args(const VideoFormat& format) {
    const auto [codec, fps, width, height, kbps, hardware, queue] = withDefaults(format);
    // The stamps rely on passthrough, which neither repeats nor drops pictures to fit a rate, and
    // on -bf 0, which keeps their order. A key frame comes every four seconds: at 15 pictures a
    // second, -g is 60.
    return words(
        Format("-hide_banner -loglevel error -nostdin {}-flags low_delay -probesize 32 "
               "-f {} -framerate {} -i pipe:0 -an "
               "-vf scale={}:{}:force_original_aspect_ratio=decrease:force_divisible_by=2,"
               "format=yuv420p -fps_mode passthrough "
               "-c:v libx264 -preset veryfast -tune zerolatency -profile:v high -level:v 4.0 -bf 0 "
               "-g {} -b:v {}k -maxrate {}k -bufsize {}k -x264-params aud=1:repeat-headers=1 "
               "-flush_packets 1 -f h264 pipe:1",
               hardware ? "-hwaccel drm " : "", demuxerOf(codec), fps, width, height, 4 * fps, kbps,
               kbps, kbps));
}

Result<Bytes> Picture(const Context& context, std::string_view codec, ByteView keyFrame) {
    const auto arguments = Format(
        "-hide_banner -loglevel error -nostdin -f {} -i pipe:0 -frames:v 1 -q:v 3 -f mjpeg pipe:1",
        demuxerOf(codec));
    TRY(const auto ffmpeg, process::Child::Start(context, {.Program = program,
                                                           .Arguments = words(arguments),
                                                           .Input = process::Feed::Pipe,
                                                           .Output = process::Feed::Pipe}));
    // It decodes the frame only once the input has ended, so neither of us waits for the other.
    TRY(ffmpeg->Input().Write(context, keyFrame));
    ffmpeg->Input().Close();
    Bytes picture;
    Bytes piece(pieceSize);
    for (;;) {
        const auto size = ffmpeg->Output().Read(context, piece);
        if (!size && Is(size.error(), ErrEnd)) break;
        if (!size) return size.error();
        Append(picture, ByteView(piece).first(*size));
    }
    // An error here discards the bytes already read, so they aren't passed off as a whole picture.
    TRY(ffmpeg->Wait(context));
    return picture;
}

Video::Video(Clock& clock, uint32_t tick) : clock(clock), tick(tick) {}

// Defined here because the header only declares filter, and unique_ptr needs the whole type to
// delete it.
Video::~Video() = default;

Result<std::unique_ptr<Video>> Video::Start(const Context& context, const VideoFormat& format,
                                            Out out, Failed failed) {
    const auto fps = static_cast<uint32_t>(withDefaults(format).FPS);
    std::unique_ptr<Video> video(new Video(context.Time(), rtp::VideoClockRate / fps));
    // The callbacks hold a plain pointer to the video. Its member ffmpeg is declared last and thus
    // destroyed first, while the mutex and the stamps still exist.
    auto output = [self = video.get(), out = std::move(out),
                   reader = pictureReader()](ByteView piece) mutable -> Result<void> {
        reader.take(piece, [&](ByteView picture) { out(picture, self->nextTime()); });
        return {};
    };
    TRY(video->ffmpeg,
        filter::start(context, {.arguments = Args(format),
                                .maxQueued = static_cast<size_t>(format.Queue) * fps,
                                .output = std::move(output),
                                .failed = std::move(failed),
                                .undecoded = [self = video.get()] { self->skipTime(); }}));
    return video;
}

Result<void> Video::Frame(ByteView picture, uint32_t time) {
    const MutexLock lock(mutex);  // the time must be queued before the picture comes out
    // A refused picture returns here and leaves no stamp, which would shift the times of those
    // after it.
    TRY(ffmpeg->feed(picture));
    if (times.size() == maxStamps) times.pop_front();
    times.push_back({time, clock.Now().Mono});
    return {};
}

uint32_t Video::nextTime() {
    const MutexLock lock(mutex);
    // Without a stamp the time is estimated: after 9000, at a tick of 6000, comes 15000. Such a
    // picture isn't counted in the statistics.
    if (times.empty()) return last += tick;
    last = times.front().time;
    delay += clock.Now().Mono - times.front().queued;
    frames++;
    times.pop_front();
    return last;
}

// A picture that can't be decoded never comes out. The picture before it hasn't come out yet: its
// end shows only when the next one begins.
void Video::skipTime() {
    const MutexLock lock(mutex);
    // With stamps 0, 6000 and 12000, this removes 6000. A single stamp is taken to be the bad
    // picture's own.
    if (!times.empty()) times.erase(times.begin() + (times.size() > 1 ? 1 : 0));
}

Video::Statistics Video::Stats() const {
    const MutexLock lock(mutex);
    return {frames, frames > 0 ? delay / frames : Duration()};
}

// Mustn't hold the mutex: this waits for the conversion's thread, which may need it in nextTime.
void Video::Close() { ffmpeg->close(); }

}  // namespace tarnwel::transcode
