#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "internal/drivers/reolink/protocol/live.h"
#include "internal/drivers/reolink/streaming.h"
#include "internal/hapcam/source.h"
#include "media/transcode/video.h"

namespace tarnwel::reolink {

// A full queue usually means that the computer is too slow for ffmpeg. But it is normal while
// ffmpeg starts, and when buffered pictures arrive at once after a gap in the network. In these
// cases, this class skips the pictures up to the next key frame.
class backlog {
public:
    void expect(MonoTime now) { expected = now; }
    // Call it for every picture. Returns whether to skip it.
    bool skips(bool isKeyFrame, MonoTime now);
    // Call it with the outcome of every picture that wasn't skipped. Returns whether to ignore a
    // failure.
    bool excuses(const Result<void>& taken);

private:
    std::optional<MonoTime> last;      // when the latest picture came
    std::optional<MonoTime> expected;  // start of the latest such case
    bool skipping = false;
};

// Makes one view's "sharper picture": ffmpeg turns the camera's main stream into H.264 of the size
// that Home asks for. A failure ends the view.
//
// Its calls must not run at the same time.
class sharpener {
public:
    // They must outlive it. `out` is called on ffmpeg's thread.
    sharpener(Scope& view, Streaming& shared, const hapcam::Sink& wanted,
              transcode::Video::Out out);

    // Whether this camera's views can have it.
    static bool isPossible(const Streaming& shared);

    // Checks whether ffmpeg decodes in hardware, which is slow the first time.
    void prepare(const Context& context);
    void take(const protocol::Media& frame, int fps, uint32_t time);
    void finish();  // stops ffmpeg

private:
    Result<void> convert(const protocol::Media& frame, int fps, uint32_t time);
    void failed(const Error& why);

    Scope& view;
    Streaming& shared;
    const hapcam::Sink& wanted;
    const transcode::Video::Out out;

    bool hardware = false;
    backlog savedUp;
    std::atomic<bool> reported = false;
    std::unique_ptr<transcode::Video> ffmpeg;  // from the first key frame on
};

}  // namespace tarnwel::reolink
