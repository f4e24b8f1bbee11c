/*
 * Walks through a tar archive strictly forwards, since the gzip stream below can't seek. Next
 * skips what is left of the previous entry, reads and checks a 512-octet header, and either
 * returns the entry or takes in a record about the following one and goes on. Content and the
 * skipping share `size` and `rest`, which say how much of the current entry is still unread. Both
 * draw on one budget of octets, so skipped content counts as well.
 */
#include "platform/archive/tar.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"

namespace tarnwel::archive {

namespace {

constexpr size_t blockSize = 512;
constexpr size_t maxNameOctets = 64 << 10;

// A header block, octet by octet:
//
//     0 name 100 … 124 size 136 … 148 sum 156 type 157 … 257 "ustar" 263 … 345 prefix 500 …
using header = std::array<uint8_t, blockSize>;

// A field that is filled to its last octet has no NUL; `find` then gives npos and the whole field
// is taken.
std::string textAt(const header& from, size_t at, size_t length) {
    const auto field = AsText(from).substr(at, length);
    return std::string(field.substr(0, field.find('\0')));
}

// Octal digits. False for anything else, such as the binary form of sizes from 8 GB on.
bool numberAt(const header& from, size_t at, size_t length, uint64_t& number) {
    const std::string digits(Trim(textAt(from, at, length)));
    number = 0;
    for (const char c : digits) {
        if (c < '0' || c > '7') return false;
        // "644" becomes 6, then 52, then 420. The longest field read here has 12 digits, 36 bits,
        // so nothing overflows. A blank field counts as 0.
        number = number << 3 | static_cast<uint64_t>(c - '0');
    }
    return true;
}

bool sumIsRight(const header& from) {
    uint64_t sum = 0;
    const auto total = std::accumulate(from.begin(), from.end(), uint64_t{0});
    const auto field = std::accumulate(from.begin() + 148, from.begin() + 156, uint64_t{0});
    // The sum is formed as if its own eight octets were blanks, which add 256.
    return numberAt(from, 148, 8, sum) && sum == total - field + 8 * ' ';
}

std::string nameOf(const header& from) {
    const auto name = textAt(from, 0, 100);
    // GNU tar's older format has a blank after "ustar" and keeps other things at 345, so the NUL
    // must be compared too.
    const bool posix = AsText(from).substr(257, 6) == std::string_view("ustar\0", 6);
    const auto prefix = posix ? textAt(from, 345, 155) : "";
    return prefix.empty() ? name : prefix + '/' + name;
}

Kind kindOf(char type, const std::string& name) {
    switch (type) {
        case '\0':
        case '0':
        // Old archives mark a folder by nothing but the slash at the end of its name.
        case '7': return name.ends_with('/') ? Kind::Folder : Kind::File;
        case '1':
        case '2': return Kind::Link;
        case '5': return Kind::Folder;
        default: return Kind::Other;
    }
}

// The path among records of the form "23 path=some/long/name\n", each led by its own length.
std::string pathOf(std::string_view records) {
    std::string path;
    while (!records.empty()) {
        const size_t blank = records.find(' ');
        if (blank == records.npos) break;
        const auto length = ParseNumber<size_t>(records.substr(0, blank)).value_or(0);
        // For the record above, `blank` is 2 and `length` 23, which leaves the 19 octets of
        // "path=some/long/name" without the line's end. A length that doesn't even reach past the
        // blank would make the subtraction below wrap.
        if (length <= blank + 1 || length > records.size()) break;
        const auto record = records.substr(blank + 1, length - blank - 2);
        if (record.starts_with("path=")) path = record.substr(5);
        records.remove_prefix(length);
    }
    return path;
}

}  // namespace

TarReader::TarReader(ByteView packed, size_t maxEntries, uint64_t maxOctets)
    : unpacked(packed), entriesLeft(maxEntries), octetsLeft(maxOctets) {}

Result<std::optional<Entry>> TarReader::Next() {
    std::string name;  // an earlier entry gave this long name for the next one
    for (;;) {
        header from;
        TRY(skipRest());
        TRY(const bool more, readHeader(from));
        if (!more) return std::optional<Entry>();
        if (!sumIsRight(from)) return ErrDamaged;
        // Records such as long names use up `entriesLeft` too. A size that isn't octal is reported
        // as too large, because the binary form is meant for huge ones.
        if (entriesLeft-- == 0 || !numberAt(from, 124, 12, size)) return ErrTooLarge;

        const char type = static_cast<char>(from[156]);
        if (type >= '1' && type <= '6') size = 0;  // these have no content, whatever they say
        // Content is padded to whole blocks: 1000 octets take up 1024, and 0 take up none.
        rest = (size + blockSize - 1) / blockSize * blockSize;
        if (type == 'L' || type == 'x') {
            // An 'x' record without a path leaves the name empty, and the header's own name is
            // used. 'K' and 'g' records are passed over and keep a name found before them.
            TRY(name, longName(type));
        } else if (type != 'K' && type != 'g') {
            if (name.empty()) name = nameOf(from);
            return std::optional(Entry{name, kindOf(type, name), size});
        }
    }
}

Result<Bytes> TarReader::Content(size_t max) {
    // Checked before the allocation, since the header may claim gigabytes. Nothing has been read
    // yet, so the caller can still go on with Next.
    if (size > max) return ErrTooLarge;
    Bytes content(size);
    TRY(read(content));
    // The padding stays in `rest` for skipRest: after 1000 octets, 24 remain.
    rest -= size;
    size = 0;
    return content;
}

Result<std::string> TarReader::longName(char type) {
    TRY(const auto content, Content(maxNameOctets));
    const auto text = AsText(content);
    return type == 'x' ? pathOf(text) : std::string(text.substr(0, text.find('\0')));
}

Result<bool> TarReader::readHeader(std::span<uint8_t, blockSize> into) {
    TRY(const size_t got, unpacked.Read(into));
    if (got != 0 && got < into.size()) return Error("archive: cut short", ErrCutShort);
    // An archive that stops without a block of zeros is accepted as ended, as long as it stops
    // between blocks.
    return got != 0 && std::any_of(into.begin(), into.end(), [](uint8_t o) { return o != 0; });
}

Result<void> TarReader::read(std::span<uint8_t> into) {
    if (into.size() > octetsLeft) return ErrTooLarge;
    octetsLeft -= into.size();
    TRY(const size_t got, unpacked.Read(into));
    if (got < into.size()) return Error("archive: cut short", ErrCutShort);
    return {};
}

Result<void> TarReader::skipRest() {
    std::array<uint8_t, 16 * blockSize> passed;
    while (rest > 0) {
        const size_t count = std::min<uint64_t>(rest, passed.size());
        TRY(read(std::span(passed).first(count)));
        rest -= count;
    }
    return {};
}

}  // namespace tarnwel::archive
