#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "media/flv/reader.h"

namespace tarnwel::flv {

// A picture or a frame of sound.
struct Frame {
    bool Video = false;
    uint32_t Time = 0;  // in milliseconds
    bool Key = false;
    int32_t Composition = 0;      // the picture is shown that much after `Time`
    std::vector<ByteView> NALUs;  // without their lengths
    ByteView AAC;                 // raw
};

// Takes H.264 video and AAC sound out of an FLV stream, and skips all else, also frames that come
// before their configuration. For one thread.
class Demuxer {
public:
    explicit Demuxer(Source source) : reader(std::move(source)) {}

    // The frame's octets last until the next call. ErrEnd only when the stream has ended in order.
    Result<Frame> Next();

    // Of the latest configurations.
    std::vector<Bytes> SPS, PPS;
    Bytes ASC;  // the AudioSpecificConfig

private:
    Result<std::optional<Frame>> video();
    Result<std::optional<Frame>> audio();
    Result<void> configureVideo(ByteView record);

    Reader reader;
    Tag tag;
    size_t lengthSize = 0;  // of a NAL unit's length; 0 until configured
};

// A raw frame with the header that lets it stand alone.
Result<Bytes> ADTS(ByteView asc, ByteView frame);

// The units, each behind a start code.
Bytes AnnexB(std::span<const ByteView> units);

}  // namespace tarnwel::flv
