/*
 * Feeds the fuzzer's bytes to the tar reader twice: as they are, which mostly tries the unpacking,
 * and as tar blocks with corrected checksums in a valid gzip wrapper, which gets past it to the
 * headers.
 */
#include <zlib.h>

#include <cstdio>
#include <numeric>

#include "platform/archive/tar.h"

namespace archive = tarnwel::archive;
using tarnwel::Bytes;
using tarnwel::ByteView;

namespace {

void readAll(ByteView packed) {
    archive::TarReader reader(packed, 100, 1 << 20);
    for (auto entry = reader.Next(); entry && *entry; entry = reader.Next()) {
        if ((*entry)->Kind == archive::Kind::File) (void)reader.Content(1 << 16);
    }
}

// Makes every block a header with the right checksum, which no fuzzer finds by itself.
void correctSums(Bytes& tar) {
    for (size_t at = 0; at + 512 <= tar.size(); at += 512) {
        const auto block = tar.begin() + static_cast<ptrdiff_t>(at);
        // The checksum counts its own field as spaces. The sum stays below 512 * 255 = 130560, so
        // six octal digits and the zero fit, and the last space remains.
        std::fill(block + 148, block + 156, ' ');
        const auto sum = std::accumulate(block, block + 512, 0U);
        std::snprintf(reinterpret_cast<char*>(&block[148]), 8, "%06o", sum);
    }
}

Bytes packed(const Bytes& tar) {
    z_stream zlib{};
    // Level 0 stores without compressing, and adding 16 selects the gzip format. deflateBound
    // makes room for finishing in one call.
    deflateInit2(&zlib, 0, Z_DEFLATED, 16 + MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    Bytes result(deflateBound(&zlib, tar.size()));
    zlib.next_in = const_cast<Bytef*>(tar.data());
    zlib.avail_in = static_cast<uInt>(tar.size());
    zlib.next_out = result.data();
    zlib.avail_out = static_cast<uInt>(result.size());
    deflate(&zlib, Z_FINISH);
    result.resize(zlib.total_out);
    deflateEnd(&zlib);
    return result;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    readAll({data, size});
    Bytes tar(data, data + size);
    correctSums(tar);
    readAll(packed(tar));
    return 0;
}
