#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/protocol/media.h"
#include "internal/hapcam/source.h"
#include "media/rtp/packetizer.h"
#include "media/transcode/live_sound.h"
#include "media/transcode/video.h"

namespace tarnwel::reolink {

struct PictureSize {
    int Width = 0;
    int Height = 0;
    int FPS = 0;

    bool operator==(const PictureSize&) const = default;
};

// Shared by the live views of one camera. A feature that failed in one view stays off until the
// next start.
struct Streaming {
    const Account Camera;
    const tarnwel::Logf Logf;
    // Called with the main stream's size for a secure-video camera, on the view's reader thread. It
    // must not block.
    const std::function<void(const PictureSize&)> OnSize;

    std::atomic<bool> MainIsH264 = false;
    std::atomic<bool> SharperFailed = false;
    std::atomic<bool> FFmpegSoundFailed = false;
    std::atomic<bool> SoundFailed = false;
};

// Converts the time stamps of a camera's frames, which count microseconds and wrap.
class cameraClock {
public:
    void advance(uint32_t micros) {
        elapsed += micros - last.value_or(micros);  // unsigned, so it is correct after a wrap
        last = micros;
    }
    bool begun() const { return last.has_value(); }
    uint32_t videoTime() const;  // at 90 kHz, from the first frame on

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
    bool skips(bool isKeyFrame, MonoTime now);
    // Call it with the outcome of every picture that wasn't skipped. Returns whether to ignore a
    // failure.
    bool excuses(const Result<void>& taken);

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
class Relay {
public:
    Relay(const Context& parent, Streaming& shared, hapcam::Sink sink);

    Scope Life;

    // Call it before opening the camera's stream. Does the slow checks.
    void Prepare(const Context& context);
    std::string CameraStream() const;  // the stream to open
    void Take(const protocol::Media& media);
    // Call it after the last Take. Stops ffmpeg. Logs why the view ended, unless it was closed.
    void Finish(const std::optional<Error>& failure);

private:
    bool canSharpen() const;
    void takeInfo(const protocol::Media& info);
    void takeVideo(const protocol::Media& frame);
    void takeSound(ByteView adts);
    Result<void> sharpen(const protocol::Media& frame);
    void sharperFailed(const Error& why);
    void sendH264(ByteView picture, uint32_t time);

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

}  // namespace tarnwel::reolink
