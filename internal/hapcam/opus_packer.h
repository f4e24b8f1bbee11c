#pragma once

#include <array>
#include <functional>
#include <span>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

// An Opus packet is a TOC octet and frames with the same configuration (RFC 6716, section 3). So
// frames can be regrouped without decoding.
namespace tarnwel::hapcam {

inline constexpr ErrorKind errNotOpus{"hapcam: not an Opus packet"};
inline constexpr size_t maxOpusFrames = 48;  // 120 ms of the shortest frames

// Points into the packet.
struct opusContents {
    uint8_t toc = 0;  // with the frame count code set to 0
    size_t count = 0;
    std::array<ByteView, maxOpusFrames> frames;
};

Result<opusContents> opusFrames(ByteView packet);

// Joins packets until they have the duration that the viewer wants. It never splits one. For one
// thread at a time. After the first groups it allocates no memory.
class opusPacker {
public:
    using Emit = std::function<void(ByteView packet, uint32_t timestamp)>;

    opusPacker(Duration packetTime, Emit emit) : packetTime(packetTime), emit(std::move(emit)) {}

    void push(ByteView packet, uint32_t timestamp);  // packets that aren't Opus are sent unchanged
    void flush();

private:
    const Duration packetTime;
    const Emit emit;

    // The pending frames.
    uint8_t toc = 0;
    uint32_t firstTimestamp = 0;
    std::vector<size_t> sizes;
    Bytes frames;

    Bytes joined;
};

}  // namespace tarnwel::hapcam
