#include "base/utf8.h"

#include "base/text.h"

namespace tarnwel {

namespace {

// The octets of the first character of a text that isn't empty.
size_t firstLength(std::string_view text) {
    constexpr size_t maxLength = 4;
    for (size_t length = 1; length <= maxLength; length++) {
        if (IsUtf8(text.substr(0, length))) return length;
    }
    return 1;
}

}  // namespace

size_t CountCharacters(std::string_view text) {
    size_t count = 0;
    for (; !text.empty(); count++) text.remove_prefix(firstLength(text));
    return count;
}

std::string_view FirstCharacters(std::string_view text, size_t max) {
    size_t end = 0;
    for (; max > 0 && end < text.size(); max--) end += firstLength(text.substr(end));
    return text.substr(0, end);
}

std::string_view CutUtf8(std::string_view text, size_t maxOctets) {
    if (text.size() <= maxOctets) return text;
    for (size_t end = 0;;) {
        const size_t next = end + firstLength(text.substr(end));
        if (next > maxOctets) return text.substr(0, end);
        end = next;
    }
}

std::string OneLine(std::string_view text, size_t maxOctets) {
    std::string line;
    bool gap = false;
    while (!text.empty() && line.size() <= maxOctets) {
        const auto character = text.substr(0, firstLength(text));
        text.remove_prefix(character.size());
        const bool blank = character == " " || HasControl(character);
        if (!blank) line.append(gap ? " " : "").append(character);
        gap = blank && !line.empty();
    }
    return line.size() <= maxOctets ? line : std::string(CutUtf8(line, maxOctets)) + "…";
}

}  // namespace tarnwel
