#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/clock.h"
#include "media/fmp4/access_unit.h"
#include "media/fmp4/formats.h"

namespace tarnwel::fmp4 {

inline constexpr ErrorKind ErrNoVPS{"fmp4: no VPS"};
inline constexpr ErrorKind ErrNoPPS{"fmp4: no PPS"};

// One raw frame of AAC, without its ADTS header.
struct SoundFrame {
    uint32_t Time = 0;  // at 90 kHz, by the clock of the pictures
    Bytes Raw;
};

using SharedSound = std::shared_ptr<const SoundFrame>;

// Writes one recording as fragmented MP4: Init once, then one Fragment after the other. The video
// has no B-frames, and its times are at 90 kHz. Not thread-safe.
class Muxer {
public:
    static Result<Muxer> NewMuxer(ByteView sps, ByteView pps);  // for H.264
    static Result<Muxer> NewHEVCMuxer(ByteView vps, ByteView sps, ByteView pps);

    std::optional<AAC> Audio;  // set it before Init; without it the recording is silent

    Bytes Init() const;

    // `end` is the time of the unit after the last, if there is one. Without units nothing is
    // written. If a picture would last more than 10 s or less than nothing, it lasts a thirtieth of
    // a second. Sound frames follow one another, except for a gap where some were lost.
    //
    // H.265 fragments include the time of day, counted from the `now` of the first fragment.
    Bytes Fragment(std::span<const SharedUnit> units, std::optional<uint32_t> end,
                   std::span<const SharedSound> sound, WallTime now);

    int Width() const { return width; }
    int Height() const { return height; }

private:
    Muxer(bool hevc, int width, int height, Bytes configuration);
    Bytes producerTime() const;

    bool hevc;
    int width, height;
    Bytes configuration;  // the decoder's configuration, as a box

    uint32_t sequence = 0;   // of the last fragment
    WallTime start;          // of the video
    uint64_t videoTime = 0;  // of the next fragment
    // The same for the sound, in samples; none before the first frame.
    std::optional<uint64_t> audioTime;
};

}  // namespace tarnwel::fmp4
