/*
 * Feeds one view's camera pictures to ffmpeg and ends the view when that fails. prepare belongs
 * before the first take; ffmpeg then starts at a key frame, and finish stops it and logs the work
 * done. For each picture from that key frame on, convert asks backlog::skips first and hands the
 * outcome to backlog::excuses, which decides whether a full queue is forgiven. Failures from take
 * and from ffmpeg's callback meet in failed, which acts on the first alone.
 */
#include "internal/drivers/reolink/sharpener.h"

#include <utility>

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr Duration maxPause = 1s;  // between pictures, while the network works normally
constexpr Duration catchUpTime = 10s;
// Holds all that can come at once: after a longer gap the stream has ended.
constexpr int recordingQueue = 15;

}  // namespace

bool backlog::skips(bool isKeyFrame, MonoTime now) {
    // Must compare before `last` moves on. Pictures at 0s and 3s are more than 1s apart, so
    // catching up starts at 3s.
    if (last && now - *last > maxPause) expected = now;
    last = now;
    // A key frame gets through but leaves `skipping` as it is; excuses then settles it by the
    // outcome.
    return skipping && !isKeyFrame;
}

bool backlog::excuses(const Result<void>& taken) {
    // Needs an earlier call of skips, which sets `last`. If catching up began at 3s, a full queue
    // at 12s is excused and one at 13s isn't.
    const bool isExpected = expected && *last - *expected < catchUpTime;
    skipping = isExpected && !taken && Is(taken.error(), transcode::ErrTooSlow);
    return skipping;
}

sharpener::sharpener(Scope& view, Streaming& shared, const hapcam::Sink& wanted,
                     transcode::Video::Out out)
    : view(view), shared(shared), wanted(wanted), out(std::move(out)) {}

bool sharpener::isPossible(const Streaming& shared) {
    return shared.ChosenStream() == protocol::SubStream && !shared.SharperFailed &&
           transcode::Available();
}

void sharpener::prepare(const Context& context) {
    hardware = isPossible(shared) && transcode::DecodesInHardware(context);
}

void sharpener::take(const protocol::Media& frame, int fps, uint32_t time) {
    if (const auto taken = convert(frame, fps, time); !taken) failed(taken.error());
}

Result<void> sharpener::convert(const protocol::Media& frame, int fps, uint32_t time) {
    const bool isKeyFrame = frame.Kind == protocol::MediaKind::KeyFrame;
    const auto now = view.Time().Now().Mono;
    if (!ffmpeg) {
        // Later pictures build on a key frame, so those before the first one are dropped without
        // an error.
        if (!isKeyFrame) return {};
        transcode::VideoFormat format{.Codec = std::string(frame.Codec),
                                      .FPS = fps,
                                      .Width = wanted.Width,
                                      .Height = wanted.Height,
                                      .Kbps = wanted.Kbps,
                                      .Hardware = hardware};
        if (wanted.Recording) format.Queue = recordingQueue;
        TRY(ffmpeg,
            transcode::Video::Start(view, format, out, [this](const Error& why) { failed(why); }));
        savedUp.expect(now);
    }
    if (savedUp.skips(isKeyFrame, now)) return {};
    auto taken = ffmpeg->Frame(frame.Data, time);
    return savedUp.excuses(taken) ? Result<void>() : taken;
}

// May run on ffmpeg's thread. Ignores failures while the view is being closed, because they aren't
// ffmpeg's fault.
void sharpener::failed(const Error& why) {
    // The exchange lets one caller through if both threads fail at once.
    if (view.Ended() || reported.exchange(true)) return;
    // Makes isPossible false for later views that share this state.
    shared.SharperFailed = true;
    shared.Logf(
        "the sharper picture stopped ({}); showing the camera's own smaller one from now on", why);
    view.Cancel();
}

void sharpener::finish() {
    if (!ffmpeg) return;
    ffmpeg->Close();
    const auto made = ffmpeg->Stats();
    if (made.Frames == 0) return;
    const auto delay = std::chrono::round<std::chrono::milliseconds>(made.Delay);
    shared.Logf("{} sharper pictures made, {} each", made.Frames, DurationText(delay));
}

}  // namespace tarnwel::reolink
