#pragma once

#include <functional>
#include <span>
#include <vector>

#include "media/aac/decoder.h"
#include "media/opus/encoder.h"

namespace tarnwel::sound {

// Converts a stream to the encoder's rate by linear interpolation, one sample late. It doesn't
// filter out frequencies above 8 kHz first.
class resampler {
public:
    void resample(std::span<const float> block, int blockRate, std::vector<float>& to);  // appends

private:
    int rate = 0;
    // Position of the next output after the block's start, in 16000ths of an input sample.
    int64_t pos = 0;
    float prev = 0;  // the last input before the block
};

// Turns a camera's AAC into the Opus of a live view, without another program. Not thread-safe.
class Sound {
public:
    // `out` gets a packet for every 20 ms, on the thread that calls Frame.
    explicit Sound(std::function<void(Bytes packet)> out);

    // Takes one or more ADTS frames. Don't call it again after a failure.
    Result<void> Frame(ByteView adts);

private:
    const std::function<void(Bytes)> out;
    aac::Decoder dec;
    opus::Encoder enc;
    sound::resampler resampler;
    std::vector<float> decoded;
    std::vector<float> buf;  // samples left over for the next packet
};

}  // namespace tarnwel::sound
