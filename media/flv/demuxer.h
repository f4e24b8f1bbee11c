#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::flv {

// Like Stream::Read: waits for at least one octet and returns the number of octets, or ErrEnd.
using Source = std::function<Result<size_t>(std::span<uint8_t> into)>;

inline constexpr size_t MaxTagSize = 4 << 20;

struct Tag {
    uint8_t Type = 0;
    uint32_t Time = 0;  // in milliseconds
    Bytes Data;
};

// Splits an FLV stream into its tags. Not thread-safe.
class Reader {
public:
    explicit Reader(Source source) : source(std::move(source)) {}

    // ErrEnd only when the stream ends between two tags. Don't call it again after a failure.
    Result<Tag> Next();

private:
    Result<void> readHeader();
    Result<void> fill();
    Result<Bytes> read(size_t count, std::string_view what);

    const Source source;
    std::array<uint8_t, 4096> buffer{};
    size_t taken = 0, filled = 0;
    bool begun = false;
};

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
