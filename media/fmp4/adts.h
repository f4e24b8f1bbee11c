#pragma once

#include <array>
#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::fmp4 {

inline constexpr ErrorKind ErrNotADTS{"fmp4: not an ADTS frame"};

// The format of AAC sound, in the numbers of ISO/IEC 14496-3.
struct AAC {
    uint8_t Object = 0;  // 2 is AAC-LC
    uint8_t RateIdx = 0;
    uint8_t Channels = 0;

    uint32_t Rate() const;               // in Hz; 0 for an index that has none
    std::array<uint8_t, 2> ASC() const;  // the AudioSpecificConfig

    bool operator==(const AAC&) const = default;
};

struct ADTSFrame {
    AAC Format;
    ByteView Payload;  // the raw frame; a part of the parsed octets
};

// Reads the first frame in `octets`.
Result<ADTSFrame> ParseADTS(ByteView octets);

}  // namespace tarnwel::fmp4
