/*
 * Splits Opus packets into frames and joins the frames of successive packets into longer packets,
 * without decoding. push has opusFrames parse a packet, then copies its frames to the pending
 * ones, and flush emits those as one packet with a new header. The pending frames share one TOC
 * octet and last at most 120 ms, so push flushes first when a packet wouldn't fit. A group shorter
 * than packetTime stays pending until a later push or a call of flush.
 */
#include "internal/hapcam/opus_packer.h"

#include <algorithm>

#include "base/cursor.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration maxPacketTime = 120ms;
constexpr size_t maxFrameSize = 1275;  // the longest that the length field can express

// The two lowest bits of the TOC octet.
enum code : uint8_t { oneFrame, twoEqual, twoDifferent, counted };
constexpr uint8_t codeBits = 0x03;

// The octet that follows the code `counted`.
constexpr uint8_t variableBit = 0x80;
constexpr uint8_t paddingBit = 0x40;
constexpr uint8_t countBits = 0x3f;

constexpr size_t minTwoOctetLength = 252;

// See table 2 of the RFC.
Duration timeOf(uint8_t toc, size_t frames) {
    constexpr std::array<Duration, 4> silk = {10ms, 20ms, 40ms, 60ms};
    constexpr std::array<Duration, 4> celt = {2500us, 5ms, 10ms, 20ms};
    constexpr size_t firstHybrid = 12;
    constexpr size_t firstCelt = 16;
    const size_t configuration = toc >> 3;
    // The upper five bits select the duration: f8 gives 31, so celt[3], 20 ms, and 18 gives 3, so
    // silk[3], 60 ms. Configurations 12 to 15 have only 10 and 20 ms, hence the modulo 2.
    const Duration one = configuration < firstHybrid ? silk[configuration % 4]
                         : configuration < firstCelt ? silk[configuration % 2]
                                                     : celt[configuration % 4];
    return one * static_cast<int>(frames);
}

size_t readLength(Cursor& in) {
    const size_t first = in.Octet();
    return first < minTwoOctetLength ? first : first + size_t{4} * in.Octet();
}

void appendLength(Bytes& to, size_t length) {
    // The first octet takes the remainder, so that the rest divides by 4: 301 becomes 253 and 12,
    // since 253 + 4 * 12 = 301.
    const size_t first = length < minTwoOctetLength ? length : minTwoOctetLength + length % 4;
    to.push_back(static_cast<uint8_t>(first));
    if (length >= minTwoOctetLength) to.push_back(static_cast<uint8_t>((length - first) / 4));
}

size_t readPadding(Cursor& in) {
    constexpr uint8_t more = 255;
    size_t padding = 0;
    uint8_t octet = in.Octet();
    // An octet of 255 means 254 octets of padding and that another length octet follows, so ff 01
    // is 254 + 1 = 255.
    for (; octet == more; octet = in.Octet()) padding += more - 1;
    return padding + octet;
}

struct layout {
    size_t count = 0;
    bool variable = false;  // the lengths of all frames but the last come first
    size_t padding = 0;
};

layout readLayout(uint8_t toc, Cursor& in) {
    switch (toc & codeBits) {
        case oneFrame: return {.count = 1};
        case twoEqual: return {.count = 2};
        case twoDifferent: return {.count = 2, .variable = true};
        default: break;
    }
    const uint8_t octet = in.Octet();
    return {.count = static_cast<size_t>(octet & countBits),
            .variable = (octet & variableBit) != 0,
            .padding = (octet & paddingBit) != 0 ? readPadding(in) : 0};
}

}  // namespace

Result<opusContents> opusFrames(ByteView packet) {
    Cursor in(packet);
    const uint8_t toc = in.Octet();
    const auto [count, variable, padding] = readLayout(toc, in);
    // Must precede the loops and the division below: the count field can hold 0 to 63, but the
    // arrays have room for 48.
    if (count == 0 || timeOf(toc, count) > maxPacketTime) return errNotOpus;

    std::array<size_t, maxOpusFrames> sizes{};
    for (size_t i = 0; variable && i + 1 < count; i++) sizes[i] = readLength(in);
    if (in.Failed() || padding > in.Left()) return errNotOpus;
    Cursor data(in.Take(in.Left() - padding));
    if (!variable) {
        if (data.Left() % count != 0) return errNotOpus;
        sizes.fill(data.Left() / count);
    }

    opusContents contents{static_cast<uint8_t>(toc & ~codeBits), count, {}};
    for (size_t i = 0; i < count; i++) {
        contents.frames[i] = i + 1 < count ? data.Take(sizes[i]) : data.TakeRest();
        if (data.Failed() || contents.frames[i].size() > maxFrameSize) return errNotOpus;
    }
    return contents;
}

void opusPacker::push(ByteView packet, uint32_t timestamp) {
    const auto contents = opusFrames(packet);
    // What is pending goes out before a packet that is passed on unchanged, which keeps the order.
    if (!contents) flush();
    if (!contents || (sizes.empty() && timeOf(contents->toc, contents->count) >= packetTime)) {
        emit(packet, timestamp);
        return;
    }
    // With 60 ms frames and a packetTime of 200 ms, the third would make 180 ms, so the first two
    // leave without it.
    if (contents->toc != toc || timeOf(toc, sizes.size() + contents->count) > maxPacketTime)
        flush();
    if (sizes.empty()) {
        toc = contents->toc;
        firstTimestamp = timestamp;
    }
    for (const auto frame : std::span(contents->frames).first(contents->count)) {
        sizes.push_back(frame.size());
        Append(frames, frame);
    }
    if (timeOf(toc, sizes.size()) >= packetTime) flush();
}

void opusPacker::flush() {
    if (sizes.empty()) return;
    joined.assign(1, toc);
    if (sizes.size() > 1) {
        const bool variable = std::ranges::min(sizes) != std::ranges::max(sizes);
        joined[0] |= counted;
        // The count fits into its six bits, since push never lets more than 48 frames gather.
        joined.push_back(static_cast<uint8_t>(sizes.size() | (variable ? variableBit : 0)));
        for (size_t i = 0; variable && i + 1 < sizes.size(); i++) appendLength(joined, sizes[i]);
    }
    Append(joined, frames);
    sizes.clear();
    frames.clear();
    // The view points into joined, which the next flush overwrites.
    emit(joined, firstTimestamp);
}

}  // namespace tarnwel::hapcam
