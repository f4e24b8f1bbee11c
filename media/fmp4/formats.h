#pragma once

#include <array>
#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"

// Reads what a container needs to know of its streams: from a video's sequence parameter set, and
// from the ADTS frames of sound.
namespace tarnwel::fmp4 {

inline constexpr ErrorKind ErrNotSPS{"fmp4: not an SPS this reads"};
inline constexpr ErrorKind ErrNotHEVCSPS{"fmp4: not an H.265 SPS"};
inline constexpr ErrorKind ErrSPSCutShort{"fmp4: SPS cut short"};

struct SPS {
    uint8_t Profile = 0;
    uint8_t Compat = 0;  // the constraint flags
    uint8_t Level = 0;
    int Width = 0;  // after cropping
    int Height = 0;
};

Result<SPS> ParseSPS(ByteView nal);  // H.264, section 7.3.2.1.1

struct HEVCInfo {
    int Width = 0;  // of the conformance window
    int Height = 0;
    std::array<uint8_t, 12> PTL{};  // the general profile, tier and level, unchanged
    uint8_t Chroma = 0;             // chroma_format_idc
    uint8_t DepthLuma = 0;          // bits above 8
    uint8_t DepthChroma = 0;
    uint8_t SubLayers = 0;
    bool Nested = false;  // sps_temporal_id_nesting_flag
};

Result<HEVCInfo> ParseHEVCSPS(ByteView nal);  // H.265, section 7.3.2.2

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
