#pragma once

#include <memory>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "media/aac/errors.h"

namespace tarnwel::aac {

// Decodes the sound of cameras: mono AAC-LC in ADTS frames, from 8 to 96 kHz, and nothing else. For
// one stream, and one thread at a time.
class Decoder {
public:
    Decoder();
    ~Decoder();

    // Appends the samples (-1 to 1) of any number of whole frames, 1024 for each of their blocks.
    // After a failure those of the blocks before it are there, and the decoder can go on with a new
    // frame.
    Result<void> Decode(ByteView frames, std::vector<float>& samples);
    int SampleRate() const;  // of the latest frame; 0 before the first

private:
    struct state;
    const std::unique_ptr<state> own;
};

}  // namespace tarnwel::aac
