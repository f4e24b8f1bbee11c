/*
 * Takes in a camera's stream, buffers it, and turns what one subscriber receives into an MP4 clip.
 * The driver calls the sinks with H.264 packets, H.265 pictures or AAC frames; under one lock,
 * each finished picture or frame is made a shared item, buffered if it can be used later, and
 * offered to the subscribers' queues. sendClip empties one such queue into a cutter, which sends
 * the initialisation segment and cuts fragments at key frames. The driver is called without the
 * lock, because its sinks take that lock.
 */
#include "internal/hapcam/feed.h"

#include <algorithm>
#include <deque>

#include "base/text.h"
#include "base/time_text.h"
#include "media/rtp/packet.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

// The buffer is dropped when the next key frame is overdue. The camera chooses the timestamps, so
// the buffer's memory is limited too.
constexpr uint32_t maxBufferedTicks = 2 * prebufferLength.count() * rtp::VideoClockRate / 1000;
constexpr size_t maxBufferedMemory = 32 << 20;
constexpr size_t maxBufferedFrames = 1000;
constexpr size_t maxBacklog = 512;  // for a subscriber, besides the buffered pictures and sound
constexpr uint8_t aacLowComplexity = 2;

// In octets, roughly.
size_t memoryOf(const fmp4::AccessUnit& unit) {
    size_t size = sizeof unit;
    // Counts the memory that is allocated, which may be more than the octets in use.
    for (const auto& nal : unit.NALs) size += sizeof(Bytes) + nal.capacity();
    return size;
}

}  // namespace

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
    // The subscribers' queues stay open here. Only `end` closes them, so it must follow a failed
    // start too.
    if (!opened) return logf("camera recording: {}", opened.error());
    const std::shared_ptr<Stream> running = *std::move(opened);
    {
        const MutexLock lock(mutex);
        stream = running;
    }
    // Asked for at once, since nothing is buffered before the first key frame.
    running->KeyFrame();
    Signal done;
    // Declared after `done`, which it uses, and so destroyed first.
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

    // The stream is closed by now, so no sink refills the buffers after they are cleared.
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
    // Copying the buffer and joining the list under one lock means that no item is missed or
    // received twice in between.
    const MutexLock lock(mutex);
    const auto queue =
        std::make_shared<Queue<feedItem>>(sound.size() + pictures.size() + maxBacklog);
    for (const auto& frame : sound) queue->Offer(frame);
    for (const auto& picture : pictures) queue->Offer(picture);
    // A subscriber that comes too late gets a closed queue, so it doesn't wait for a feed that is
    // over.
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
    // This copy keeps the stream alive during the call below, even if `end` drops the feed's own
    // pointer meanwhile.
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
    // Compared with `keyed` after the push to find the one call that brought the first key frame.
    // It is logged once, after the lock is released.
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
    // The view belongs to the caller, while the queues and the buffer keep the frame after this
    // call, so the payload is copied.
    const fmp4::SharedSound frame =
        std::make_shared<fmp4::SoundFrame>(fmp4::SoundFrame{time, Copy(parsed->Payload)});
    const MutexLock lock(mutex);
    // The first frame settles the format for the whole feed. Frames in another format are dropped,
    // since a clip declares its sound once, in the initialisation segment.
    if (!aac) aac = parsed->Format;
    if (*aac != parsed->Format) return;
    // Without a buffered picture there is nothing for the sound to accompany, so it is only
    // offered to the present subscribers.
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
    // A picture is kept only if it continues from the key frame at the front, at most 8 s after it
    // and within the memory limit. The unsigned difference survives a wrap of the timestamps; a
    // time before the key frame gives a huge difference and fails the test.
    const bool follows = !picture->Key && !pictures.empty() &&
                         picture->Time - pictures.front()->Time <= maxBufferedTicks &&
                         picturesMemory + memory <= maxBufferedMemory;
    // A key frame starts the buffer afresh. After another picture that fails the test, the buffer
    // stays empty until the next key frame.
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
    // An item that doesn't fit is lost for that subscriber alone, so a slow one doesn't hold up
    // the camera or the others.
    for (const auto& each : subscribers) each->Offer(item);
}

namespace {

constexpr ErrorKind errNoKeyFrame{"hapcam: no key frame from the camera"};
constexpr ErrorKind errFeedEnded{"hapcam: the camera's stream ended"};

constexpr Duration maxLength = 300s;
constexpr Duration keyFrameTimeout = 10s;
// A camera that has just woken up sends its first sound after its first picture. The initialisation
// segment waits this long for sound, since otherwise the whole clip would be silent.
constexpr uint32_t maxTicksBeforeSound = rtp::VideoClockRate / 2;
constexpr size_t maxPendingFrames = 1000;
// A fragment ends only at a key frame. If the camera sends none, the clip ends here.
constexpr size_t maxPendingMemory = 64 << 20;

// Collects pictures and sound, and cuts them into fragments.
class cutter {
public:
    // RTP video runs at 90 kHz, so a fragment of 4000 ms becomes 4000 * 90 = 360000 ticks. `from`,
    // `clock` and `send` are kept as references and must outlive the cutter.
    cutter(feed& from, bool withAudio, std::chrono::milliseconds fragment, Clock& clock,
           const hds::SendFragment& send)
        : from(from),
          withAudio(withAudio),
          fragmentTicks(static_cast<uint32_t>(fragment.count()) * (rtp::VideoClockRate / 1000)),
          clock(clock),
          send(send) {}

    Result<void> add(const fmp4::SharedSound& frame) {
        // Until the initialisation segment is sent, the option decides whether sound is collected.
        // Afterwards the segment does: if it declared no sound, later frames can't be used.
        if (initSent ? !muxer->Audio : !withAudio) return {};
        if (sound.size() == maxPendingFrames) sound.pop_front();
        sound.push_back(frame);
        return {};
    }

    Result<void> add(const fmp4::SharedUnit& picture) {
        if (!muxer) {
            if (!picture->Key) return {};
            auto made = from.muxer();
            if (!made) return {};  // the parameter sets may come with the next key frame
            muxer = *std::move(made);
        } else if (picture->Key && picture->Time - pictures.front()->Time >= fragmentTicks) {
            // Cuts at the first key frame that is at least a fragment's length after the first
            // picture. With 4 s and key frames at 0, 2 and 5 s, the cut is at 5 s, and the one at
            // 2 s stays inside the fragment.
            TRY(cut(picture->Time));
        }
        // A cut has just emptied `pictures`, and this key frame becomes the first of the next
        // fragment. That restores the rule that there is always a front to read.
        pictures.push_back(picture);
        memory += memoryOf(*picture);
        const bool awaitsSound = !initSent && withAudio && !from.soundFormat() &&
                                 picture->Time - pictures.front()->Time < maxTicksBeforeSound;
        return awaitsSound ? Result<void>() : sendInit();
    }

    // Needs a clip that has begun, because the cut reads the first picture.
    Result<void> finish() { return cut(std::nullopt); }

    bool begun() const { return muxer.has_value(); }
    bool full() const { return memory > maxPendingMemory; }

private:
    Result<void> sendInit() {
        if (std::exchange(initSent, true)) return {};
        // If no sound has come by now, the clip is declared without sound and stays so.
        if (withAudio) muxer->Audio = from.soundFormat();
        return send({muxer->Init()});
    }

    // `end` is the time of the next picture; the last fragment has none.
    Result<void> cut(std::optional<uint32_t> end) {
        // The clip may end while it still waits for sound, so the segment may not have been sent
        // yet.
        TRY(sendInit());
        const auto frames = takeSound(end);
        const Bytes fragment = muxer->Fragment(pictures, end, frames, clock.Now().Wall);
        pictures.clear();
        memory = 0;
        // Only `finish` gives no end, so the flag marks the last fragment alone.
        return send({fragment, !end});
    }

    // Takes the sound from the first picture up to, but not including, `end`. For pictures from
    // 1000 to 5000, a frame at 900 is dropped if no sound was taken before, one at 4990 is taken,
    // and one at 5000 waits for the next fragment. Once sound has begun, frames from before the
    // start are taken too, so none are lost between fragments.
    std::vector<fmp4::SharedSound> takeSound(std::optional<uint32_t> end) {
        const uint32_t start = pictures.front()->Time;
        std::vector<fmp4::SharedSound> taken;
        for (; !sound.empty(); sound.pop_front()) {
            const uint32_t time = sound.front()->Time;
            if (!soundBegun && rtp::Ahead(time, start) < 0) continue;
            if (end && rtp::Ahead(time, *end) >= 0) break;
            soundBegun = true;
            taken.push_back(std::move(sound.front()));
        }
        return taken;
    }

    feed& from;
    const bool withAudio;
    const uint32_t fragmentTicks;
    Clock& clock;
    const hds::SendFragment& send;

    std::optional<fmp4::Muxer> muxer;
    std::vector<fmp4::SharedUnit> pictures;  // with a muxer never empty; the first is a key frame
    size_t memory = 0;                       // the memory of `pictures`
    std::deque<fmp4::SharedSound> sound;
    bool soundBegun = false;
    bool initSent = false;
};

// Adds pictures and sound to the clip until the context ends, the feed ends or the clip is full.
// True only if the context has ended.
Result<bool> collect(const Context& context, Queue<feedItem>& items, cutter& clip) {
    while (!clip.full()) {
        const auto item = items.Pop(context);
        // Pop also fails when the feed has closed the queue. Then the context is still running,
        // and false tells sendClip to finish the clip.
        if (!item) return context.Ended();
        TRY(std::visit([&](const auto& each) { return clip.add(each); }, *item));
    }
    return false;
}

}  // namespace

Result<void> sendClip(const Context& context, feed& from, Queue<feedItem>& items,
                      const clipOptions& options, const hds::SendFragment& send) {
    // A value of 500 becomes 1000 ms, and 60000 becomes 10000 ms.
    const std::chrono::milliseconds fragment(std::clamp(options.fragmentMS, 1'000U, 10'000U));
    Clock& clock = context.Time();
    cutter clip(from, options.withAudio, fragment, clock, send);

    const MonoTime start = clock.Now().Mono;
    MonoTime nextRequest = start;
    for (MonoTime now = start; now < start + maxLength; now = clock.Now().Mono) {
        if (!clip.begun() && now >= start + keyFrameTimeout) return errNoKeyFrame;
        // The first turn asks for a key frame at once, then one is due per fragment, since only
        // key frames allow a cut. After a delay the missed requests become one: with 4 s fragments
        // and a request due at 8 s, a turn at 13 s asks once and sets the next for 16 s.
        const bool request = now >= nextRequest;
        while (nextRequest <= now) nextRequest += fragment;
        const MonoTime limit = start + (clip.begun() ? maxLength : keyFrameTimeout);
        // The turn ends when a key frame is due or the clip reaches its limit, whichever is first,
        // so that the loop can act on it.
        const Scope turn(context, std::min(nextRequest, limit) - now);
        if (request) from.keyFrame();

        TRY(const bool goesOn, collect(turn, items, clip));
        // The turn ends with its parent too, so this tells a cancelled clip from a turn whose time
        // is up.
        if (context.Ended()) return {};
        if (!goesOn) break;
    }
    return clip.begun() ? clip.finish() : errFeedEnded;
}

}  // namespace tarnwel::hapcam
