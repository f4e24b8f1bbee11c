#pragma once

#include <memory>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::aac {

inline constexpr ErrorKind ErrNoSync{"aac: no ADTS sync word"};
inline constexpr ErrorKind ErrCutShort{"aac: ADTS frame cut short"};
inline constexpr ErrorKind ErrUnsupported{"aac: not mono AAC-LC"};
inline constexpr ErrorKind ErrMalformed{"aac: malformed frame"};

// Decodes the sound of cameras: only mono AAC-LC in ADTS frames, from 8 to 96 kHz. For one stream.
// Not thread-safe.
class Decoder {
public:
    Decoder();
    ~Decoder();

    // Appends the samples (-1 to 1) of any number of whole frames, 1024 for each block. After a
    // failure the samples of all earlier blocks are there, and the decoder can continue with a new
    // frame.
    Result<void> Decode(ByteView frames, std::vector<float>& samples);
    int SampleRate() const;  // rate of the latest frame; 0 before the first

private:
    struct state;
    const std::unique_ptr<state> own;
};

}  // namespace tarnwel::aac
