#pragma once

#include <array>

#include "base/bytes.h"
#include "base/result.h"

// The TLV8 values of a camera's characteristics: stream.h has live views, recording.h recordings,
// and secure_video.h the secure-video camera with its remote view. This header has what they share.
//
// All functions are pure. Encoders cut a number to the width of its item. Parsers fail with
// ErrMalformed or tlv8::ErrTruncated. They pass on codes that have no name here, so that the camera
// can decide how to answer them.
namespace tarnwel::camera {

inline constexpr ErrorKind ErrMalformed{"camera: malformed TLV"};

using SessionID = std::array<uint8_t, 16>;

struct Resolution {
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint32_t FPS = 0;
};

enum class VideoCodec : uint8_t { H264 = 0, H265 = 2 };
enum class H264Profile : uint8_t { ConstrainedBaseline = 0, Main = 1, High = 2 };
enum class H264Level : uint8_t { Level31 = 0, Level32 = 1, Level40 = 2 };

// Of live views; recordings have numbers of their own.
enum class AudioCodec : uint8_t { Opus = 3 };
enum class AudioRate : uint8_t { KHz8 = 0, KHz16 = 1, KHz24 = 2 };
enum class BitrateMode : uint8_t { Variable = 0, Constant = 1 };

}  // namespace tarnwel::camera
