/*
 * Cuts the octets that ffmpeg writes into units for the caller: pictures out of an H.264 stream,
 * and Opus packets out of Ogg pages. Both readers add each piece to a buffer, deliver through a
 * callback what is complete, and keep the rest for the next call. What they deliver is a view of
 * their own buffer, which changes after the callback has returned.
 */
#include "media/transcode/output.h"

#include <numeric>
#include <string_view>

#include "media/rtp/nal.h"

namespace tarnwel::transcode {
namespace {

constexpr std::string_view startCode{"\0\0\1", 3};
constexpr size_t nowhere = std::string_view::npos;

// Position of the first start code at `from` or later that is followed by a unit's first octet.
size_t findUnit(ByteView stream, size_t from) {
    const size_t at = AsText(stream).find(startCode, from);
    return at != nowhere && at + startCode.size() < stream.size() ? at : nowhere;
}

bool isDelimiter(ByteView stream, size_t at) {
    return rtp::h264::TypeOf(stream[at + startCode.size()]) == rtp::h264::Delimiter;
}

// A start code may have a third zero before it.
size_t withLeadingZero(ByteView stream, size_t at) {
    return at > 0 && stream[at - 1] == 0 ? at - 1 : at;
}

void deliverWithoutDelimiter(ByteView unit, const deliver& picture) {
    const size_t first = findUnit(unit, 0);
    if (first != nowhere && withLeadingZero(unit, first) == 0 && isDelimiter(unit, first)) {
        const size_t second = findUnit(unit, first + startCode.size());
        unit = second == nowhere ? ByteView() : unit.subspan(withLeadingZero(unit, second));
    }
    if (!unit.empty()) picture(unit);
}

// Offsets in an Ogg page's header.
constexpr size_t versionAt = 4, flagsAt = 5, headerSize = 27;
constexpr uint8_t continuedFlag = 1;
constexpr uint8_t fullSegment = 255;  // the packet continues after it

}  // namespace

// The buffer begins with the current picture. Each delimiter ends that picture and begins the
// next; one at the very beginning only ends an empty unit, which isn't delivered. With a delimiter
// of 6 octets, 11 octets of picture and another delimiter, begin moves from 0 to 17, and octets 6
// to 16 come out.
void pictureReader::take(ByteView piece, const deliver& picture) {
    Append(pending, piece);
    const ByteView stream = pending;
    size_t begin = 0;
    for (size_t at; (at = findUnit(stream, searched)) != nowhere;) {
        searched = at + startCode.size();
        if (!isDelimiter(stream, at)) continue;
        const size_t end = withLeadingZero(stream, at);
        deliverWithoutDelimiter(stream.subspan(begin, end - begin), picture);
        begin = end;
    }
    if (piece.empty()) return deliverWithoutDelimiter(stream.subspan(begin), picture);

    // The piece may have ended inside a start code.
    if (searched + startCode.size() < stream.size()) searched = stream.size() - startCode.size();
    searched -= begin;
    pending.erase(pending.begin(), pending.begin() + static_cast<ptrdiff_t>(begin));
}

Result<void> oggReader::take(ByteView piece, const deliver& opus) {
    // Octets left over at the end belong to a page that was never completed.
    if (piece.empty() && !pending.empty()) return ErrCutShort;
    Append(pending, piece);
    size_t used = 0;
    while (true) {
        TRY(const size_t size, page(ByteView(pending).subspan(used), opus));
        if (size == 0) break;
        used += size;
    }
    pending.erase(pending.begin(), pending.begin() + static_cast<ptrdiff_t>(used));
    return {};
}

// Reads the first page and returns its size; 0 if it isn't complete.
Result<size_t> oggReader::page(ByteView octets, const deliver& opus) {
    if (octets.size() < headerSize) return 0;
    if (!AsText(octets).starts_with("OggS") || octets[versionAt] != 0) return ErrNotOgg;
    size_t at = headerSize + octets[headerSize - 1];
    if (octets.size() < at) return 0;
    const ByteView segments = octets.subspan(headerSize, at - headerSize);
    if (octets.size() < std::accumulate(segments.begin(), segments.end(), at)) return 0;

    // The rest of an unfinished packet was lost if this page doesn't continue it, so its beginning
    // is dropped.
    if ((octets[flagsAt] & continuedFlag) == 0) packet.clear();
    for (const uint8_t size : segments) {
        Append(packet, octets.subspan(at, size));
        at += size;
        // Only a shorter segment ends a packet: 255 and 2 make one of 257 octets, 255 and 0 make
        // one of 255.
        if (size == fullSegment) continue;
        const std::string_view text = AsText(packet);
        if (!text.empty() && !text.starts_with("OpusHead") && !text.starts_with("OpusTags")) {
            opus(packet);
        }
        packet.clear();
    }
    return at;
}

}  // namespace tarnwel::transcode
