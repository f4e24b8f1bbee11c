#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

#include "media/rtp/packet.h"

namespace tarnwel::fmp4 {

// Puts RTP packets into the order of their numbers, each once. It gives up a missing packet when
// more than `depth` wait behind it. When the source changes, it starts again and drops the old
// source's waiting packets. Not thread-safe.
class Reorder {
public:
    using Deliver = std::function<void(const rtp::Packet&)>;

    explicit Reorder(int depth = 64) : depth(depth) {}  // above zero

    // Delivers all packets that are due before it returns. Copies only packets that must wait.
    void Push(const rtp::Packet& packet, const Deliver& deliver);

private:
    void release(size_t maxHeld, const Deliver& deliver);

    const int depth;
    std::optional<uint32_t> ssrc;
    int64_t next = 0;  // never wraps; the same holds for the keys of `held`
    std::map<int64_t, Bytes> held;
    int late = 0;  // number of late packets in a row
};

}  // namespace tarnwel::fmp4
