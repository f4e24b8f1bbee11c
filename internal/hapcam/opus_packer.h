#pragma once

#include <array>
#include <functional>
#include <span>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

// Opus packets are a TOC octet and frames of one configuration (RFC 6716, section 3), so frames can
// be regrouped without being decoded.
namespace tarnwel::hapcam {

inline constexpr ErrorKind errNotOpus{"hapcam: not an Opus packet"};
inline constexpr size_t maxOpusFrames = 48;  // 120 ms of the shortest

// It points into the packet.
struct opusContents {
    uint8_t toc = 0;  // without the code of the frame count
    size_t count = 0;
    std::array<ByteView, maxOpusFrames> frames;
};

Result<opusContents> opusFrames(ByteView packet);

// Joins a source's packets until they last as long as the viewer wants them to. It never splits
// one. For one thread at a time; after the first groups it needs no new memory.
class opusPacker {
public:
    using Emit = std::function<void(ByteView packet, uint32_t timestamp)>;

    opusPacker(Duration packetTime, Emit emit) : packetTime(packetTime), emit(std::move(emit)) {}

    void push(ByteView packet, uint32_t timestamp);  // what isn't Opus goes out as it is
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
