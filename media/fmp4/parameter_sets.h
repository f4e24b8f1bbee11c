#pragma once

#include <array>
#include <cstdint>

#include "base/bytes.h"
#include "base/result.h"

// Reads the parts of a video's sequence parameter set that a container needs. Both parsers take one
// NAL unit, with its header and without a start code.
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

}  // namespace tarnwel::fmp4
