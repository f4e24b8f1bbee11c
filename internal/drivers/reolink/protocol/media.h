#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::reolink::protocol {

enum class MediaKind : uint8_t { Info, KeyFrame, Frame, Aac, Adpcm };

inline constexpr std::string_view H264 = "H264";
inline constexpr std::string_view H265 = "H265";

// One packet of a live view.
struct Media {
    MediaKind Kind = MediaKind::Info;
    ByteView Data;  // a frame or sound; valid only during the call

    // For frames.
    std::string_view Codec;  // H264 or H265 above, which are never destroyed
    uint32_t Micros = 0;     // the camera's time stamp, which wraps

    // For Info.
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint8_t FPS = 0;

    bool IsVideo() const { return Kind == MediaKind::KeyFrame || Kind == MediaKind::Frame; }
};

using OnMedia = std::function<void(const Media&)>;

// Whether the octets can be the start of a packet, even a damaged one.
bool IsMedia(ByteView octets);

// Cuts a stream into packets, however it is divided. After damage it skips to the next packet.
class MediaReader {
public:
    // Fails and drops the buffered data if that is more than a packet can hold.
    Result<void> Add(ByteView octets, const OnMedia& onMedia);

    uint64_t Skipped() const { return skipped; }
    size_t Held() const { return held.size(); }

private:
    ByteView cut(ByteView octets, const OnMedia& onMedia);

    Bytes held;  // the start of a packet
    uint64_t skipped = 0;
};

}  // namespace tarnwel::reolink::protocol
