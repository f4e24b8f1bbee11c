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

}  // namespace

size_t CountCharacters(std::string_view text) {
    size_t count = 0;
    for (; !text.empty(); count++) takeCharacter(text);
    return count;
}

std::string_view FirstCharacters(std::string_view text, size_t max) {
    auto rest = text;
    for (; max > 0 && !rest.empty(); max--) takeCharacter(rest);
    return text.substr(0, text.size() - rest.size());
}

std::string_view CutUtf8(std::string_view text, size_t maxOctets) {
    size_t end = 0;
    for (auto rest = text; !rest.empty();) {
        const auto next = takeCharacter(rest).octets;
        if (end + next.size() > maxOctets) break;
        end += next.size();
    }
    return text.substr(0, end);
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
        const auto character = takeCharacter(text).octets;
        const bool blank = character == " " || HasControl(character);
        if (!blank) line.append(gap ? " " : "").append(character);
        gap = blank && !line.empty();
    }
    return line.size() <= maxOctets ? line : std::string(CutUtf8(line, maxOctets)) + "…";
}

}  // namespace tarnwel
