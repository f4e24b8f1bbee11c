/*
 * Splits an FLV stream into tags, pulling octets from the source through one fixed buffer. `Next`
 * checks the file header on its first call, and `read` collects each header or body across as many
 * fills as it takes. `taken` and `filled` bound the unread part of the buffer and carry over
 * between calls.
 */
#include "media/flv/reader.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::flv {
namespace {

constexpr size_t minHeaderSize = 9, maxHeaderSize = 1024;
constexpr size_t tagHeaderSize = 11;
constexpr size_t trailerSize = 4;  // after the header and each tag, for reading backwards

}  // namespace

// A tag's header, in octets: type 1, size 3, time 3, the time's highest 1, stream 3.
Result<Tag> Reader::Next() {
    if (!std::exchange(begun, true)) TRY(readHeader());
    // Must come before `read`, which would report even an orderly end between tags as cut short.
    if (const auto more = fill(); !more) {
        return Is(more.error(), ErrEnd) ? more.error() : Wrap("flv: tag", more.error());
    }
    TRY(const auto header, read(tagHeaderSize, "flv: tag"));
    const size_t size = ReadBig<uint32_t>(header) & 0xffffff;
    if (size > MaxTagSize) return Errorf("flv: tag of {} bytes", size);
    // The trailer is read along with the data, to move past it, and then cut off.
    TRY(auto data, read(size + trailerSize, "flv: tag"));
    data.resize(size);
    const auto time = ReadBig<uint32_t>(ByteView(header).subspan(4));
    return Tag{static_cast<uint8_t>(header[0] & 0x1f), time >> 8 | time << 24, std::move(data)};
}

Result<void> Reader::readHeader() {
    TRY(const auto header, read(minHeaderSize, "flv: header"));
    if (!AsText(header).starts_with("FLV")) return Error("flv: not an FLV stream");
    const auto size = ReadBig<uint32_t>(ByteView(header).subspan(5));
    if (size < minHeaderSize || size > maxHeaderSize) {
        return Errorf("flv: header size {}", size);
    }
    // For the smallest header, 9 octets, this skips just the trailer of 4.
    TRY(read(size - minHeaderSize + trailerSize, "flv: header"));
    return {};
}

// Reads more if the buffer is empty.
Result<void> Reader::fill() {
    if (taken < filled) return {};
    TRY(filled, source(buffer));
    taken = 0;
    return {};
}

Result<Bytes> Reader::read(size_t count, std::string_view what) {
    Bytes octets;
    octets.reserve(count);
    while (octets.size() < count) {
        if (const auto more = fill(); !more) {
            // Here the end comes while octets are still wanted, so it must not look like ErrEnd to
            // the caller.
            return Wrap(what, Is(more.error(), ErrEnd) ? Error(ErrCutShort) : more.error());
        }
        const size_t step = std::min(count - octets.size(), filled - taken);
        Append(octets, ByteView(buffer).subspan(taken, step));
        taken += step;
    }
    return octets;
}

}  // namespace tarnwel::flv
