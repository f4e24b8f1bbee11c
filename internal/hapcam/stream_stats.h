#pragma once

#include <optional>
#include <string>

#include "base/clock.h"
#include "homekit/camera/stream.h"
#include "media/rtp/packet.h"

// The numbers of a live view, which it logs in one line at its end.
namespace tarnwel::hapcam {

struct videoStats {
    // From the first valid parameter set.
    struct format {
        const char* codec;
        int width;
        int height;
        uint8_t profile;
        uint8_t level;
    };

    void count(const rtp::Packet& packet, uint32_t mtu);  // an MTU of 0 is no limit
    void lookAtH264(ByteView payload);                    // takes an RTP packet's payload
    void lookAtH265(ByteView accessUnit);

    MonoTime first;  // when the first packet was relayed
    int64_t packets = 0;
    int64_t octets = 0;
    int64_t frames = 0;
    int64_t missing = 0;  // sequence numbers that the source skipped
    int64_t late = 0;
    int64_t oversize = 0;
    std::optional<format> picture;
    int64_t h265KeyFrames = 0;
};

struct audioStats {
    int64_t in = 0;  // packets
    int64_t out = 0;
};

struct viewStats {
    videoStats video;
    audioStats audio;
    int32_t lostByHome = 0;
};

// "Home asked for 1280x720 at 30 fps, …; the camera sent …". The selection must have video.
std::string statsText(const camera::Selected& selected, const viewStats& stats, MonoTime now);

}  // namespace tarnwel::hapcam
