#pragma once

#include <memory>
#include <span>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::archive {

inline constexpr ErrorKind ErrDamaged{"archive: damaged"};
inline constexpr ErrorKind ErrTooLarge{"archive: too large"};

// Unpacks gzip piece by piece, so that a small archive of a huge file costs no memory. Checksums
// are checked. An archive that ends too early is ErrCutShort.
class GzipReader {
public:
    explicit GzipReader(ByteView packed);  // which must outlive it
    GzipReader(GzipReader&&) noexcept;
    GzipReader& operator=(GzipReader&&) noexcept;
    ~GzipReader();

    // Fills `into`. Reads less only at the end, and 0 from then on.
    Result<size_t> Read(std::span<uint8_t> into);

private:
    struct state;
    std::unique_ptr<state> unpacking;
};

// Unpacks everything at once; ErrTooLarge when it is more than `max` octets.
Result<Bytes> Gunzip(ByteView packed, size_t max);

// Packs everything at once. The same octets always give the same archive: it has no name or date.
Bytes Gzip(ByteView octets);

}  // namespace tarnwel::archive
