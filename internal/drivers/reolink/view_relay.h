#pragma once

#include <optional>
#include <string>

#include "internal/drivers/reolink/protocol/live.h"
#include "internal/drivers/reolink/sharpener.h"
#include "internal/drivers/reolink/streaming.h"
#include "internal/hapcam/source.h"
#include "media/rtp/nal.h"
#include "media/transcode/live_sound.h"

namespace tarnwel::reolink {

// Converts the time stamps of a camera's frames, which count microseconds and wrap.
class cameraClock {
public:
    void advance(uint32_t micros) {
        elapsed += micros - last.value_or(micros);  // unsigned, so it is correct after a wrap
        last = micros;
    }
    bool begun() const { return last.has_value(); }
    uint32_t videoTime() const {  // at 90 kHz, from the first frame on
        return static_cast<uint32_t>(elapsed * (rtp::VideoClockRate / 1000) / 1000);
    }

private:
    std::optional<uint32_t> last;
    uint64_t elapsed = 0;
};

// Passes the packets of one live view to a sink. The video takes one of three ways:
//
//   - H.265 of the main stream as it is, for a recording or secure video;
//   - the "sharper picture": the main stream, which ffmpeg turns into H.264 of the size asked for;
//   - H.264 as it is, of the stream that the owner chose: without ffmpeg, the small sub stream.
//
// `take` and `finish` must not run at the same time, so it needs no lock. Any failure only ends
// `Life`, which any thread may do.
class viewRelay {
public:
    viewRelay(const Context& parent, Streaming& shared, hapcam::Sink sink);
    ~viewRelay() { shared.Latest.Set({}); }

    Scope Life;

    // Call it before opening the camera's stream. Does the slow checks.
    void prepare(const Context& context) { ffmpeg.prepare(context); }
    std::string cameraStream() const;  // the stream to open
    void take(const protocol::Media& media);
    // Call it after the last `take`. Stops ffmpeg. Logs why the view ended, unless it was closed.
    void finish(const std::optional<Error>& failure);

private:
    void takeInfo(const protocol::Media& info);
    void takeVideo(const protocol::Media& frame);
    void takeSound(ByteView adts);
    void sendH264(ByteView picture, uint32_t time);

    Streaming& shared;
    const hapcam::Sink sink;
    const bool passesH265;
    bool sharpens;
    bool unfit = false;  // ended because of the camera's codec

    cameraClock clock;
    int fps = 0;

    rtp::Packetizer packetizer;  // if `sharpens`, only ffmpeg's thread uses it
    sharpener ffmpeg;
    std::optional<transcode::LiveSound> sound;
};

}  // namespace tarnwel::reolink
