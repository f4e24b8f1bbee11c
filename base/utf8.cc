#include "base/utf8.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tarnwel {

namespace {

constexpr std::array<std::string_view, 25> spaces = {
    "\t",     "\n",     "\v",     "\f",     "\r",     " ",      "\u0085", "\u00A0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};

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

std::string_view TrimUtf8(std::string_view text) {
    const auto begins = [&](std::string_view space) { return text.starts_with(space); };
    const auto ends = [&](std::string_view space) { return text.ends_with(space); };
    for (auto at = spaces.begin(); (at = std::ranges::find_if(spaces, begins)) != spaces.end();) {
        text.remove_prefix(at->size());
    }
    for (auto at = spaces.begin(); (at = std::ranges::find_if(spaces, ends)) != spaces.end();) {
        text.remove_suffix(at->size());
    }
    return text;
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
