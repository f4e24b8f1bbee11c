#include "base/line_reader.h"

#include <algorithm>
#include <array>
#include <utility>

namespace tarnwel {

LineReader::LineReader(Stream& stream, size_t maxLength, std::string ends)
    : stream(stream), maxLength(maxLength), ends(std::move(ends)) {}

Result<std::string> LineReader::Next(const Context& context) {
    for (size_t searched = 0;;) {
        if (const size_t at = held.find_first_of(ends, searched); at != std::string::npos) {
            auto line = takeLine(at);
            if (!std::exchange(skipping, false)) return line;
            searched = 0;
            continue;
        }
        if (skipping) held.clear();
        if (held.size() - (held.ends_with('\r') ? 1 : 0) > maxLength) {
            held.clear();
            skipping = true;
            return ErrLineTooLong;
        }
        searched = held.size();
        if (const auto more = readMore(context); !more) {
            if (Is(more.error(), ErrEnd) && !held.empty()) return takeLine(held.size());
            return more.error();
        }
    }
}

Result<size_t> LineReader::Read(const Context& context, std::span<uint8_t> into) {
    if (held.empty()) return stream.Read(context, into);
    const size_t count = std::min(held.size(), into.size());
    std::ranges::copy(AsBytes(held).first(count), into.begin());
    held.erase(0, count);
    return count;
}

Result<void> LineReader::readMore(const Context& context) {
    std::array<uint8_t, 4096> piece;
    TRY(const size_t count, stream.Read(context, piece));
    held += AsText(std::span(piece).first(count));
    return {};
}

Result<std::string> LineReader::takeLine(size_t length) {
    std::string line = held.substr(0, length);
    held.erase(0, length + 1);
    if (line.ends_with('\r')) line.pop_back();
    if (line.size() > maxLength) return ErrLineTooLong;
    return line;
}

}  // namespace tarnwel
