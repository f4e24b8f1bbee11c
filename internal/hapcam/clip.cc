#include "internal/hapcam/clip.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "media/rtp/serial.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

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
    cutter(feed& from, bool withAudio, std::chrono::milliseconds fragment, Clock& clock,
           const hds::SendFragment& send)
        : from(from),
          withAudio(withAudio),
          fragmentTicks(static_cast<uint32_t>(fragment.count()) * (rtp::VideoClockRate / 1000)),
          clock(clock),
          send(send) {}

    Result<void> add(const fmp4::SharedSound& frame);
    Result<void> add(const fmp4::SharedUnit& picture);
    Result<void> finish() { return cut(std::nullopt); }

    bool begun() const { return muxer.has_value(); }
    bool full() const { return memory > maxPendingMemory; }

private:
    Result<void> sendInit();  // only once
    Result<void> cut(std::optional<uint32_t> end);
    std::vector<fmp4::SharedSound> takeSound(std::optional<uint32_t> end);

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

Result<void> cutter::add(const fmp4::SharedSound& frame) {
    if (initSent ? !muxer->Audio : !withAudio) return {};
    if (sound.size() == maxPendingFrames) sound.pop_front();
    sound.push_back(frame);
    return {};
}

Result<void> cutter::add(const fmp4::SharedUnit& picture) {
    if (!muxer) {
        if (!picture->Key) return {};
        auto made = from.muxer();
        if (!made) return {};  // the parameter sets may come with the next key frame
        muxer = *std::move(made);
    } else if (picture->Key && picture->Time - pictures.front()->Time >= fragmentTicks) {
        TRY(cut(picture->Time));
    }
    pictures.push_back(picture);
    memory += memoryOf(*picture);
    const bool awaitsSound = !initSent && withAudio && !from.soundFormat() &&
                             picture->Time - pictures.front()->Time < maxTicksBeforeSound;
    return awaitsSound ? Result<void>() : sendInit();
}

Result<void> cutter::sendInit() {
    if (std::exchange(initSent, true)) return {};
    if (withAudio) muxer->Audio = from.soundFormat();
    return send({muxer->Init()});
}

// `end` is the time of the next picture; the last fragment has none.
Result<void> cutter::cut(std::optional<uint32_t> end) {
    TRY(sendInit());
    const auto frames = takeSound(end);
    const Bytes fragment = muxer->Fragment(pictures, end, frames, clock.Now().Wall);
    pictures.clear();
    memory = 0;
    return send({fragment, !end});
}

std::vector<fmp4::SharedSound> cutter::takeSound(std::optional<uint32_t> end) {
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

// Adds pictures and sound to the clip until the context ends, the feed ends or the clip is full.
// True only if the context has ended.
Result<bool> collect(const Context& context, Queue<feedItem>& items, cutter& clip) {
    while (!clip.full()) {
        const auto item = items.Pop(context);
        if (!item) return context.Ended();
        TRY(std::visit([&](const auto& each) { return clip.add(each); }, *item));
    }
    return false;
}

}  // namespace

Result<void> sendClip(const Context& context, feed& from, Queue<feedItem>& items,
                      const clipOptions& options, const hds::SendFragment& send) {
    const std::chrono::milliseconds fragment(std::clamp(options.fragmentMS, 1'000U, 10'000U));
    Clock& clock = context.Time();
    cutter clip(from, options.withAudio, fragment, clock, send);

    const MonoTime start = clock.Now().Mono;
    MonoTime nextRequest = start;
    for (MonoTime now = start; now < start + maxLength; now = clock.Now().Mono) {
        if (!clip.begun() && now >= start + keyFrameTimeout) return ErrNoKeyFrame;
        const bool request = now >= nextRequest;
        while (nextRequest <= now) nextRequest += fragment;
        const MonoTime limit = start + (clip.begun() ? maxLength : keyFrameTimeout);
        const Scope turn(context, std::min(nextRequest, limit) - now);
        if (request) from.keyFrame();

        TRY(const bool goesOn, collect(turn, items, clip));
        if (context.Ended()) return {};
        if (!goesOn) break;
    }
    return clip.begun() ? clip.finish() : ErrFeedEnded;
}

}  // namespace tarnwel::hapcam
