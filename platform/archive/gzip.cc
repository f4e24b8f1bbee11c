/*
 * Unpacks and packs gzip through zlib, all in memory. GzipReader holds a zlib stream together with
 * the input not yet consumed, and Read steps zlib until the caller's span is full or the input has
 * ended. Gunzip runs such a reader into a growing buffer up to a limit. Gzip goes the other way
 * with a stream of its own.
 */
#include "platform/archive/gzip.h"

#include <zlib.h>

#include <algorithm>
#include <limits>
#include <new>

namespace tarnwel::archive {

namespace {

constexpr int gzipWindow = 16 + MAX_WBITS;  // the 16 asks zlib for gzip's header and trailer

}  // namespace

// zlib's inner state points back to its z_stream, so this must stay at one address. On the heap it
// does: moving a GzipReader moves just the pointer.
struct GzipReader::state {
    explicit state(ByteView packed) : left(packed) {
        usable = inflateInit2(&zlib, gzipWindow) == Z_OK;
    }
    ~state() {
        if (usable) inflateEnd(&zlib);
    }
    state(const state&) = delete;
    state& operator=(const state&) = delete;

    // One step of zlib, which counts in 32 bits.
    int step(std::span<uint8_t>& into) {
        constexpr size_t max = std::numeric_limits<uInt>::max();
        const auto input = static_cast<uInt>(std::min(left.size(), max));
        const auto room = static_cast<uInt>(std::min(into.size(), max));
        zlib.next_in = const_cast<Bytef*>(left.data());
        zlib.avail_in = input;
        zlib.next_out = into.data();
        zlib.avail_out = room;
        const int result = inflate(&zlib, Z_NO_FLUSH);
        left = left.subspan(input - zlib.avail_in);
        into = into.subspan(room - zlib.avail_out);
        return result;
    }

    z_stream zlib{};
    bool usable = false;
    ByteView left;
    bool ended = false;
};

GzipReader::GzipReader(ByteView packed) : unpacking(std::make_unique<state>(packed)) {}
GzipReader::GzipReader(GzipReader&&) noexcept = default;
GzipReader& GzipReader::operator=(GzipReader&&) noexcept = default;
GzipReader::~GzipReader() = default;

Result<size_t> GzipReader::Read(std::span<uint8_t> into) {
    auto& own = *unpacking;
    if (!own.usable) return Error("archive: out of memory");
    const size_t wanted = into.size();
    while (!into.empty() && !own.ended) {
        const int result = own.step(into);
        if (result == Z_STREAM_END) {
            own.ended = own.left.empty();  // archives can be joined
            if (!own.ended) inflateReset(&own.zlib);
        } else if (result == Z_BUF_ERROR) {
            // There is still room for output here, so no progress means that the input ran out.
            // Empty input ends here too.
            return Error("archive: cut short", ErrCutShort);
        } else if (result != Z_OK) {
            return ErrDamaged;
        }
    }
    return wanted - into.size();
}

Result<Bytes> Gunzip(ByteView packed, size_t max) {
    GzipReader reader(packed);
    Bytes unpacked;
    for (;;) {
        const size_t have = unpacked.size();
        // The extra octet tells a full buffer from the end: Read gives less than `room` only once
        // zlib has seen the trailer and checked the sum. With a max of 10000 the buffer grows to
        // 4097, 8195 and 10001 octets; filling the last one proves that there is too much. `max -
        // have` can't wrap, since a larger `have` has returned below.
        const size_t room = std::min(std::max<size_t>(have, 4096), max - have) + 1;
        unpacked.resize(have + room);
        TRY(const size_t got, reader.Read(std::span(unpacked).subspan(have)));
        unpacked.resize(have + got);
        if (unpacked.size() > max) return ErrTooLarge;
        if (got < room) return unpacked;
    }
}

Bytes Gzip(ByteView octets) {
    constexpr int memoryLevel = 8;  // zlib's default
    constexpr size_t pieceSize = 16384;
    z_stream zlib{};
    if (deflateInit2(&zlib, Z_DEFAULT_COMPRESSION, Z_DEFLATED, gzipWindow, memoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK) {
        throw std::bad_alloc();
    }
    const std::unique_ptr<z_stream, int (*)(z_stream*)> ending(&zlib, deflateEnd);
    Bytes packed;
    for (int result = Z_OK; result != Z_STREAM_END;) {
        const size_t input = std::min(octets.size(), pieceSize);
        packed.resize(packed.size() + pieceSize);
        zlib.next_in = const_cast<Bytef*>(octets.data());
        zlib.avail_in = static_cast<uInt>(input);
        zlib.next_out = std::span(packed).last(pieceSize).data();
        zlib.avail_out = pieceSize;
        // After Z_FINISH zlib accepts nothing but Z_FINISH. That holds because `octets` only
        // shrinks: once the remainder fits into one piece, it always does. Empty input finishes at
        // once and gives a valid, empty archive.
        result = deflate(&zlib, input == octets.size() ? Z_FINISH : Z_NO_FLUSH);
        octets = octets.subspan(input - zlib.avail_in);
        packed.resize(packed.size() - zlib.avail_out);
    }
    return packed;
}

}  // namespace tarnwel::archive
