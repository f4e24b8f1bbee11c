#include "internal/hapcam/feed.h"

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::hapcam {
namespace {

// The buffer is dropped when the next key frame is overdue. The camera chooses the timestamps, so
// the buffer's memory is limited too.
constexpr uint32_t maxBufferedTicks = 2 * prebufferLength.count() * rtp::VideoClockRate / 1000;
constexpr size_t maxBufferedMemory = 32 << 20;
constexpr size_t maxBufferedFrames = 1000;
constexpr size_t maxBacklog = 512;  // for a subscriber, besides the buffered pictures and sound
constexpr uint8_t aacLowComplexity = 2;

}  // namespace

size_t memoryOf(const fmp4::AccessUnit& unit) {
    size_t size = sizeof unit;
    for (const auto& nal : unit.NALs) size += sizeof(Bytes) + nal.capacity();
    return size;
}

feed::feed(const Context& parent, std::string name, Logf logf)
    : name(std::move(name)), logf(std::move(logf)), life(parent), start(life.Time().Now().Mono) {}

void feed::run(Source& source) {
    auto opened = source.Live(life, {.Video = std::bind_front(&feed::video, this),
                                     .Audio = [](const rtp::Packet&) {},
                                     .AAC = std::bind_front(&feed::audio, this),
                                     .H265 = std::bind_front(&feed::h265, this),
                                     .Recording = true,
                                     .Width = 1920,
                                     .Height = 1080,
                                     .Kbps = 2000});
    if (!opened) return logf("camera recording: {}", opened.error());
    const std::shared_ptr<Stream> running = *std::move(opened);
    {
        const MutexLock lock(mutex);
        stream = running;
    }
    running->KeyFrame();
    Signal done;
    const EndHook hook(running->Done(), [&] { done.Set(); });
    (void)done.Wait(life);  // until the stream or the feed ends
}

void feed::end() {
    close();
    MutexLock lock(mutex);
    auto last = std::exchange(stream, nullptr);
    lock.Unlock();
    if (last) last->Close();  // waits for the sink, which may wait for the lock
    last.reset();

    lock.Lock();
    over = true;
    pictures.clear();
    sound.clear();
    for (const auto& each : subscribers) each->Close();
}

bool feed::ended() {
    const MutexLock lock(mutex);
    return over;
}

feed::subscriber feed::subscribe() {
    const MutexLock lock(mutex);
    const auto queue =
        std::make_shared<Queue<feedItem>>(sound.size() + pictures.size() + maxBacklog);
    for (const auto& frame : sound) queue->Offer(frame);
    for (const auto& picture : pictures) queue->Offer(picture);
    if (over) queue->Close();
    return subscribers.emplace_back(queue);
}

void feed::unsubscribe(const subscriber& which) {
    const MutexLock lock(mutex);
    std::erase(subscribers, which);
}

size_t feed::users() {
    const MutexLock lock(mutex);
    return subscribers.size();
}

void feed::keyFrame() {
    MutexLock lock(mutex);
    const auto running = stream;
    lock.Unlock();
    if (running) running->KeyFrame();
}

Result<fmp4::Muxer> feed::muxer() {
    const MutexLock lock(mutex);
    return isHEVC ? fmp4::Muxer::NewHEVCMuxer(hevc.VPS, hevc.SPS, hevc.PPS)
                  : fmp4::Muxer::NewMuxer(h264.SPS, h264.PPS);
}

std::optional<fmp4::AAC> feed::soundFormat() {
    const MutexLock lock(mutex);
    return aac;
}

void feed::video(const rtp::Packet& packet) {
    MutexLock lock(mutex);
    const bool wasKeyed = keyed;
    reorder.Push(packet, [this](const rtp::Packet& next) REQUIRES(mutex) {
        if (auto picture = h264.Push(next)) take(*std::move(picture));
    });
    if (keyed == wasKeyed) return;
    lock.Unlock();
    logFirstPicture();
}

void feed::h265(ByteView picture, uint32_t time) {
    MutexLock lock(mutex);
    const bool wasKeyed = keyed;
    auto unit = hevc.Unit(picture, time);
    if (unit.NALs.empty()) return;
    isHEVC = true;
    take(std::move(unit));
    if (keyed == wasKeyed) return;
    lock.Unlock();
    logFirstPicture();
}

void feed::logFirstPicture() const {
    using tenths = std::chrono::duration<int64_t, std::deci>;
    logf("camera {}: first picture to record {} after the motion", name,
         DurationText(std::chrono::round<tenths>(life.Time().Now().Mono - start)));
}

void feed::audio(ByteView adts, uint32_t time) {
    const auto parsed = fmp4::ParseADTS(adts);
    if (!parsed || parsed->Format.Object != aacLowComplexity) return;
    const fmp4::SharedSound frame =
        std::make_shared<fmp4::SoundFrame>(fmp4::SoundFrame{time, Copy(parsed->Payload)});
    const MutexLock lock(mutex);
    if (!aac) aac = parsed->Format;
    if (*aac != parsed->Format) return;
    if (!pictures.empty() && sound.size() < maxBufferedFrames) sound.push_back(frame);
    offer(frame);
}

void feed::take(fmp4::AccessUnit picture) {
    const fmp4::SharedUnit shared = std::make_shared<fmp4::AccessUnit>(std::move(picture));
    keyed = keyed || shared->Key;
    buffer(shared);
    offer(shared);
}

void feed::buffer(const fmp4::SharedUnit& picture) {
    const size_t memory = memoryOf(*picture);
    const bool follows = !picture->Key && !pictures.empty() &&
                         picture->Time - pictures.front()->Time <= maxBufferedTicks &&
                         picturesMemory + memory <= maxBufferedMemory;
    if (!follows) {
        pictures.clear();
        picturesMemory = 0;
        sound.clear();
        if (!picture->Key) return;
    }
    pictures.push_back(picture);
    picturesMemory += memory;
}

void feed::offer(const feedItem& item) {
    for (const auto& each : subscribers) each->Offer(item);
}

}  // namespace tarnwel::hapcam
