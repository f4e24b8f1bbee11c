#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "media/rtp/packet.h"

namespace tarnwel::fmp4 {

// Puts RTP packets of video into the order of their numbers, each once. It gives up a missing
// packet when a second of video waits behind it, since a lost packet that is sent again can take
// that long on its way. When the source changes, it starts again and drops the old source's waiting
// packets. Not thread-safe.
class Reorder {
public:
    static constexpr size_t MaxHeld = 2048;  // packets; a second of 20 Mbit/s

    using Deliver = std::function<void(const rtp::Packet&)>;

    // Delivers all packets that are due before it returns. Copies only packets that must wait.
    void Push(const rtp::Packet& packet, const Deliver& deliver);

private:
    struct waiting {
        uint32_t time;
        Bytes octets;
    };

    bool isFull() const;
    void releaseFirst(const Deliver& deliver);

    std::optional<uint32_t> ssrc;
    int64_t next = 0;  // never wraps; the same holds for the keys of `held`
    std::map<int64_t, waiting> held;
    int late = 0;  // number of late packets in a row
};

// One picture.
struct AccessUnit {
    uint32_t Time = 0;        // at 90 kHz; wraps
    std::vector<Bytes> NALs;  // without start codes
    bool Key = false;
};

using SharedUnit = std::shared_ptr<const AccessUnit>;

// Joins the RTP packets of H.264 video (RFC 6184, non-interleaved) into access units, which keep
// their parameter sets but no delimiters. A NAL unit is left out if one of its fragments was lost,
// or if it would make its picture larger than the limits. Not thread-safe.
class Depacketizer {
public:
    static constexpr size_t MaxUnitSize = 8 << 20;
    static constexpr size_t MaxNALs = 4096;

    // Takes packets in order. A unit ends with the marker, or else when the time changes. If one
    // packet ends two units, the second comes out with a later packet.
    std::optional<AccessUnit> Push(const rtp::Packet& packet);

    Bytes SPS, PPS;  // the latest; empty until seen

private:
    void addAggregate(ByteView payload);
    void addFragment(ByteView payload);
    void add(Bytes nal);
    std::optional<AccessUnit> finish();

    AccessUnit current;
    size_t size = 0;  // of its NAL units
    Bytes partial;    // the fragments so far; empty until a first one arrives
    uint16_t nextSequence = 0;
};

// Makes access units of H.265 pictures in Annex B, without parameter sets and delimiters. Not
// thread-safe.
struct HEVCFrames {
    AccessUnit Unit(ByteView picture, uint32_t time);

    Bytes VPS, SPS, PPS;  // the latest; empty until seen
};

}  // namespace tarnwel::fmp4
