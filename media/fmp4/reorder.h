#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

#include "media/rtp/packet.h"

namespace tarnwel::fmp4 {

// Puts RTP packets into the order of their numbers, each once. A missing one is given up when more
// than `depth` wait behind it. A new source starts afresh, without what waited of the old one. For
// one thread at a time.
class Reorder {
public:
    using Deliver = std::function<void(const rtp::Packet&)>;

    explicit Reorder(int depth = 64) : depth(depth) {}  // above zero

    // Delivers whatever is due now, before it returns. Only a packet that must wait is copied.
    void Push(const rtp::Packet& packet, const Deliver& deliver);

private:
    void release(size_t maxHeld, const Deliver& deliver);

    const int depth;
    std::optional<uint32_t> ssrc;
    int64_t next = 0;  // doesn't wrap, nor do the keys of `held`
    std::map<int64_t, Bytes> held;
    int late = 0;  // packets in a row
};

}  // namespace tarnwel::fmp4
