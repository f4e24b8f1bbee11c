#pragma once

#include <atomic>
#include <optional>

#include "internal/hapcam/channel.h"
#include "internal/hapcam/opus_packer.h"
#include "media/rtp/nal.h"
#include "media/rtp/packet.h"

// A controller wants one stream with continuous numbers and timestamps, even when the driver
// changes its source. The relays ensure that. They send each packet on the caller's thread, without
// a queue and without allocating memory. Any thread may call them.
namespace tarnwel::hapcam {

inline constexpr uint32_t opusClockRate = 48'000;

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

// Keeps the source's gaps and order, so that the controller sees what was lost.
class videoRelay {
public:
    videoRelay(Clock& clock, channel& out, const camera::RTP& selected, sendFailures& failures);

    void relayH264(const rtp::Packet& packet);
    void relayH265(ByteView accessUnit, uint32_t timestamp);
    void came(uint32_t timestamp) { newest = timestamp; }  // from the camera, to be relayed later
    Result<void> report(WallTime now);
    videoStats stats() const;

private:
    struct source {
        uint32_t ssrc;
        uint16_t sequenceOffset;
        uint32_t timestampOffset;
        uint16_t highest;
        uint16_t floor;  // older packets would repeat a number that was already sent
    };

    source follow(const rtp::Packet& first) const REQUIRES(mutex);
    void relay(const rtp::Packet& packet) REQUIRES(mutex);

    Clock& clock;
    const camera::RTP selected;
    sendFailures& failures;

    mutable Mutex mutex;
    channel* const out PT_GUARDED_BY(mutex);
    rtp::Packetizer packetizer GUARDED_BY(mutex);
    std::optional<source> current GUARDED_BY(mutex);
    uint16_t lastSequence GUARDED_BY(mutex) = 0;  // of the newest packet, as sent
    uint32_t lastTimestamp GUARDED_BY(mutex) = 0;
    std::atomic<uint32_t> newest = 0;  // picture that came; 0 if the driver doesn't tell
    videoStats counted GUARDED_BY(mutex);
};

// Regroups Opus packets to the controller's packet time, and counts time by the controller's sample
// rate.
class audioRelay {
public:
    audioRelay(channel& out, const camera::SelectedAudio& selected, sendFailures& failures);

    void relay(const rtp::Packet& packet);
    Result<void> report(WallTime now);
    audioStats stats() const;

private:
    struct source {
        uint32_t ssrc = 0;
        rtp::Unwrapper<uint32_t> time;
        int64_t firstIn = 0;
        uint32_t firstOut = 0;
    };

    void follow(const rtp::Packet& first) REQUIRES(mutex);
    void send(ByteView payload, uint32_t timestamp) REQUIRES(mutex);

    const camera::SelectedAudio selected;
    sendFailures& failures;

    mutable Mutex mutex;
    channel* const out PT_GUARDED_BY(mutex);
    opusPacker packer GUARDED_BY(mutex);
    source current GUARDED_BY(mutex);  // set after the first packet
    uint32_t lastTimestamp GUARDED_BY(mutex) = 0;
    audioStats counted GUARDED_BY(mutex);
};

// "Home asked for 1280x720 at 30 fps, …; the camera sent …", for the log at the end of a view. The
// selection must have video.
std::string statsText(const camera::Selected& selected, const videoStats& video,
                      const audioStats& audio, int32_t lostByHome, MonoTime now);

}  // namespace tarnwel::hapcam
