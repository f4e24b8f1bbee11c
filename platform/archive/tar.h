#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/archive/gzip.h"

namespace tarnwel::archive {

enum class Kind : uint8_t { File, Folder, Link, Other };

struct Entry {
    std::string Name;  // as the archive gives it: it may be "../../etc/passwd"
    archive::Kind Kind = Kind::Other;
    uint64_t Size = 0;
};

// Reads a gzip-compressed tar archive entry by entry, as old and new tar programs write them.
// Nothing is ever written to disk. It stops at tar's own end, before gzip's checksum, so the caller
// must check by other means that the archive is the right one.
class TarReader {
public:
    // `packed` must outlive it. Fails with ErrTooLarge beyond `maxEntries` or `maxOctets`.
    explicit TarReader(ByteView packed, size_t maxEntries = 10'000,
                       uint64_t maxOctets = uint64_t{1} << 30);

    // The next entry, or nothing after the last one.
    Result<std::optional<Entry>> Next();

    // The content of the latest entry. Call it once for each; ErrTooLarge when it is more than
    // `max` octets.
    Result<Bytes> Content(size_t max);

private:
    Result<bool> readHeader(std::span<uint8_t, 512> into);  // false at the archive's end
    Result<void> read(std::span<uint8_t> into);
    Result<void> skipRest();
    Result<std::string> longName(char type);

    GzipReader unpacked;
    size_t entriesLeft;
    uint64_t octetsLeft;
    uint64_t size = 0;  // size of the latest entry's content, until it is read
    uint64_t rest = 0;  // octets up to the next header
};

}  // namespace tarnwel::archive
