#include "platform/archive/gzip.h"

#include <zlib.h>

#include <algorithm>
#include <limits>

namespace tarnwel::archive {

struct GzipReader::state {
    explicit state(ByteView packed) : left(packed) {
        constexpr int gzipOnly = 16;
        usable = inflateInit2(&zlib, gzipOnly + MAX_WBITS) == Z_OK;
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
    if (!own.usable) return Error("archive: no memory to unpack with");
    const size_t wanted = into.size();
    while (!into.empty() && !own.ended) {
        const int result = own.step(into);
        if (result == Z_STREAM_END) {
            own.ended = own.left.empty();  // archives can be joined
            if (!own.ended) inflateReset(&own.zlib);
        } else if (result == Z_BUF_ERROR) {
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
        const size_t room = std::min(std::max<size_t>(have, 4096), max - have) + 1;
        unpacked.resize(have + room);
        TRY(const size_t got, reader.Read(std::span(unpacked).subspan(have)));
        unpacked.resize(have + got);
        if (unpacked.size() > max) return ErrTooLarge;
        if (got < room) return unpacked;
    }
}

}  // namespace tarnwel::archive
