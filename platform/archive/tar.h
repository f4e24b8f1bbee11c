#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/archive/gzip.h"

namespace tarnwel::archive {

enum class Kind : uint8_t { File, Folder, Link, Other };

struct Entry {
    std::string Name;  // as it stands there: it may well be "../../etc/passwd"
    archive::Kind Kind = Kind::Other;
    uint64_t Size = 0;
};

// Reads a gzip-compressed tar archive entry by entry, as old and new tar programs write them.
// Nothing is ever written to disk. It stops at tar's own end, before gzip's checksum: whether the
// archive is the right one is for the caller to know.
class TarReader {
public:
    // `packed` must outlive it. More entries or more octets than that are ErrTooLarge.
    explicit TarReader(ByteView packed, size_t maxEntries = 10'000,
                       uint64_t maxOctets = uint64_t{1} << 30);

    // Nothing after the last one.
    Result<std::optional<Entry>> Next();

    // What the latest entry holds, to be asked for once; ErrTooLarge when it is more than `max`
    // octets.
    Result<Bytes> Content(size_t max);

private:
    Result<bool> readHeader(std::span<uint8_t, 512> into);  // false at the archive's end
    Result<void> read(std::span<uint8_t> into);
    Result<void> skipRest();
    Result<std::string> longName(char type);

    GzipReader unpacked;
    size_t entriesLeft;
    uint64_t octetsLeft;
    uint64_t size = 0;  // of the latest entry's content, until it is read
    uint64_t rest = 0;  // octets up to the next header
};

}  // namespace tarnwel::archive
