#pragma once

#include <functional>
#include <span>
#include <vector>

#include "media/aac/decoder.h"
#include "media/opus/encoder.h"

namespace tarnwel::sound {

// Brings a stream to the encoder's rate by straight lines between its samples, one sample late.
// What lies above 8 kHz is not filtered out first.
class resampler {
public:
    void resample(std::span<const float> block, int blockRate, std::vector<float>& to);  // appends

private:
    int rate = 0;
    int64_t pos = 0;  // of the next output after the block's start, in 16000ths of an input sample
    float prev = 0;   // the last input before the block
};

// Turns a camera's AAC into the Opus of a live view, within the process. For one thread at a time.
class Sound {
public:
    // `out` gets a packet for every 20 ms, on the thread that calls Frame.
    explicit Sound(std::function<void(Bytes packet)> out);

    // Takes one or more ADTS frames. After a failure, give it no more.
    Result<void> Frame(ByteView adts);

private:
    const std::function<void(Bytes)> out;
    aac::Decoder dec;
    opus::Encoder enc;
    sound::resampler resampler;
    std::vector<float> decoded;
    std::vector<float> buf;  // too few for a packet
};

}  // namespace tarnwel::sound
