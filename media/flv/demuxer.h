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
    int32_t Composition = 0;      // the picture is shown this long after `Time`
    std::vector<ByteView> NALUs;  // without their lengths
    ByteView AAC;                 // raw
};

// Takes H.264 video and AAC sound out of an FLV stream. It skips everything else, and frames before
// their configuration. Not thread-safe.
class Demuxer {
public:
    explicit Demuxer(Source source) : reader(std::move(source)) {}

    // The frame's octets are valid until the next call. ErrEnd only when the stream has ended in
    // order.
    Result<Frame> Next();

    // The latest configurations.
    std::vector<Bytes> SPS, PPS;
    Bytes ASC;  // the AudioSpecificConfig

private:
    Result<std::optional<Frame>> video();
    Result<std::optional<Frame>> audio();
    Result<void> configureVideo(ByteView record);

    Reader reader;
    Tag tag;
    size_t lengthSize = 0;  // size of a NAL unit's length field; 0 until configured
};

// Puts an ADTS header before a raw frame, so that it can be decoded alone.
Result<Bytes> ADTS(ByteView asc, ByteView frame);

// Joins the units, each after a start code.
Bytes AnnexB(std::span<const ByteView> units);

}  // namespace tarnwel::flv
