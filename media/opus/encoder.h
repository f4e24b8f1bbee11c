#pragma once

#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::opus {

inline constexpr int SampleRate = 16'000;
inline constexpr size_t FrameSize = 320;  // 20 ms

inline constexpr ErrorKind ErrOverflow{"opus: packet overflow"};

// Makes Opus packets (RFC 6716) of mono sound: only CELT, wideband, at a constant bit rate. For one
// stream. Not thread-safe.
class Encoder {
public:
    explicit Encoder(int bitRate);  // packets have from 8 to 1275 octets
    ~Encoder();

    // Samples are from -1 to 1. A frame that is far beyond that, or has NaNs, counts as silence.
    Result<Bytes> Encode(std::span<const float, FrameSize> frame);
    // The range coder's state after the latest packet. A decoder that has read every symbol
    // correctly ends in the same state (RFC 6716, section 6).
    uint32_t FinalRange() const;

private:
    struct state;
    const std::unique_ptr<state> own;
};

}  // namespace tarnwel::opus
