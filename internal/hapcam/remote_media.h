#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/mutex.h"
#include "homekit/sframe/sframe.h"
#include "internal/hapcam/camera.h"

// The differences between a remote view and ordinary WebRTC: its offer, and its payload format.
namespace tarnwel::hapcam {

inline constexpr uint8_t h265PayloadType = 99;
inline constexpr uint8_t opusPayloadType = 110;

inline int64_t peakKbps(const Secure& settings) { return int64_t{settings.Kbps} * 3 / 2; }

// Announces the video as one simulcast layer with its limits (RFC 8851, 8853), as Home expects it.
std::string addRID(std::string_view description, const Secure& settings);

// Converts an H.265 picture from Annex B: lengths replace the start codes, and delimiters are
// dropped.
Bytes lengthPrefixed(ByteView accessUnit);

// One stream of a remote view. Each frame is encrypted as a whole, so that no relay can read it,
// and then split into payloads that begin with one octet:
//
//     | first last 0 0 0 0 0 0 | up to 1199 octets of the protected frame |
//
// Any thread may call it.
class protectedTrack {
public:
    using Send = std::function<Result<void>(const rtp::Packet&)>;

    protectedTrack(sframe::Key key, Send send);

    // A failure drops the rest of the frame, unless there is just no connection.
    Result<void> write(ByteView frame, uint32_t timestamp, bool marker);
    int64_t frames() const;

private:
    const Send send;

    mutable Mutex mutex;
    sframe::Sender sender GUARDED_BY(mutex);
    uint16_t sequence GUARDED_BY(mutex);
    uint32_t timestampOffset GUARDED_BY(mutex) = 0;
    int64_t written GUARDED_BY(mutex) = 0;
    Bytes payload GUARDED_BY(mutex);
};

}  // namespace tarnwel::hapcam
