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

// What the live views of one camera have in common. What failed in one is not tried again until the
// next start.
struct Streaming {
    const Account Camera;
    const tarnwel::Logf Logf;
    // Hears of a secure-video camera's main stream, on the view's reader. It must not wait.
    const std::function<void(const PictureSize&)> OnSize;

    std::atomic<bool> MainIsH264 = false;
    std::atomic<bool> SharperFailed = false;
    std::atomic<bool> FFmpegSoundFailed = false;
    std::atomic<bool> SoundFailed = false;
};

// The time of a camera's frames. Its clock counts microseconds, and wraps.
class cameraClock {
public:
    void advance(uint32_t micros) {
        elapsed += micros - last.value_or(micros);  // unsigned, and so right when it wraps
        last = micros;
    }
    bool begun() const { return last.has_value(); }
    uint32_t videoTime() const;  // at 90 kHz, from the first frame on

private:
    std::optional<uint32_t> last;
    uint64_t elapsed = 0;
};

// While ffmpeg starts, and when after a gap in the network all that the camera has saved up comes
// at once, a full queue says nothing about the computer. The pictures up to the next key frame are
// left out then.
class backlog {
public:
    void expect(MonoTime now) { expected = now; }
    // To be told of every picture. Whether it is one to leave out.
    bool skips(bool isKeyFrame, MonoTime now);
    // To be told what became of the others. Whether that is no failure.
    bool excuses(const Result<void>& taken);

private:
    std::optional<MonoTime> last;      // when the latest picture came
    std::optional<MonoTime> expected;  // since when
    bool skipping = false;
};

// Takes the packets of one live view to a sink. The video goes one of three ways:
//
//   - H.265 of the main stream as it is, for a recording or secure video;
//   - the "sharper picture": the main stream, which ffmpeg turns into H.264 of the size asked for;
//   - H.264 as it is, of the stream that the owner chose: without ffmpeg, the small sub stream.
//
// Take and then Finish are for one thread at a time, and so it has no lock. Whatever goes wrong
// only ends its context, which any thread may do.
class Relay {
public:
    Relay(const Context& parent, Streaming& shared, hapcam::Sink sink);

    Scope Life;

    // Before the camera's stream is opened: finds out what takes time.
    void Prepare(const Context& context);
    std::string CameraStream() const;  // the one to open
    void Take(const protocol::Media& media);
    // After the last Take: stops ffmpeg, and logs why the view ended if that wasn't by a close.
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
    bool hardware = false;  // ffmpeg decodes with it
    bool unfit = false;     // ended because of the camera's codec

    cameraClock clock;
    int fps = 0;
    backlog savedUp;  // pictures to sharpen

    rtp::Packetizer packetizer;  // for ffmpeg's thread when `sharper`
    std::atomic<bool> sharperReported = false;

    std::unique_ptr<transcode::Video> video;
    std::optional<transcode::LiveSound> sound;
};

}  // namespace tarnwel::reolink
