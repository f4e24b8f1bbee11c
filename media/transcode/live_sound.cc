#include "media/transcode/live_sound.h"

#include "media/transcode/filter.h"
#include "media/transcode/video.h"
#include "platform/crypto/random.h"

namespace tarnwel::transcode {
namespace {

// After a gap in the network, all that the camera has saved up comes at once: of 10 s at 48 kHz
// these are 470 frames.
constexpr size_t maxQueuedFrames = 500;
constexpr uint32_t samplesPerPacket = 960;  // 20 ms at 48 kHz

// Makes a page of Ogg for every packet; the duration is in microseconds.
constexpr std::string_view arguments =
    "-hide_banner -loglevel error -nostdin -probesize 32 -f aac -i pipe:0 -vn -ac 1 "
    "-c:a libopus -application voip -b:a 24k -frame_duration 20 -page_duration 20000 "
    "-flush_packets 1 -f ogg pipe:1";

}  // namespace

LiveSound::LiveSound(const Context& context, LiveSoundOptions options)
    : options(std::move(options)),
      ssrc(static_cast<uint32_t>(crypto::SystemRandom().Number())),
      life(context),
      ffmpegLife(life) {}

LiveSound::~LiveSound() { Close(); }

void LiveSound::Frame(ByteView adts) {
    if (life.Ended()) return;
    if (!std::exchange(begun, true) && !(options.UseFFmpeg && Available())) ffmpegLife.Cancel();
    if (!ffmpegLife.Ended()) {
        const auto queued = throughFFmpeg(adts);
        if (queued) return;
        giveUpFFmpeg(queued.error());
    }
    withinProcess(adts);
}

void LiveSound::Close() {
    life.Cancel();
    MutexLock lock(mutex);  // waits for a start in progress
    filter* const running = ffmpeg.get();
    lock.Unlock();
    if (running != nullptr) running->close();
}

Result<void> LiveSound::throughFFmpeg(ByteView adts) {
    const MutexLock lock(mutex);
    if (life.Ended()) return {};
    if (!ffmpeg) {
        auto output = [this, reader = oggReader()](ByteView piece) mutable {
            return reader.take(piece, std::bind_front(&LiveSound::deliver, this));
        };
        TRY(ffmpeg,
            filter::start(ffmpegLife, {.arguments = words(arguments),
                                       .maxQueued = maxQueuedFrames,
                                       .output = std::move(output),
                                       .failed = std::bind_front(&LiveSound::giveUpFFmpeg, this)}));
    }
    return ffmpeg->feed(adts);
}

void LiveSound::giveUpFFmpeg(const Error& why) {
    ffmpegLife.Cancel();
    if (ffmpegFailed.exchange(true) || life.Ended()) return;
    if (options.FFmpegFailed) options.FFmpegFailed(why);
}

void LiveSound::withinProcess(ByteView adts) {
    if (silent) return;
    if (!own) own.emplace([this](const Bytes& opus) { deliver(opus); });
    const auto converted = own->Frame(adts);
    silent = !converted;
    if (silent && options.Failed) options.Failed(converted.error());
}

// Two threads may be here at once when ffmpeg has just failed.
void LiveSound::deliver(ByteView opus) {
    rtp::Packet packet;
    packet.Timestamp = time.fetch_add(samplesPerPacket);
    packet.SSRC = ssrc;
    packet.Payload = opus;
    options.Out(packet);
}

}  // namespace tarnwel::transcode
