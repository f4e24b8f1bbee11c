#include "internal/bridge/names.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tarnwel::bridge {
namespace {

constexpr std::array<std::string_view, 25> spaces = {
    "\t",     "\n",     "\v",     "\f",     "\r",     " ",      "\u0085", "\u00A0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};

}  // namespace

std::string_view withoutOuterSpace(std::string_view name) {
    const auto begins = [&](std::string_view space) { return name.starts_with(space); };
    const auto ends = [&](std::string_view space) { return name.ends_with(space); };
    for (auto at = spaces.begin(); (at = std::ranges::find_if(spaces, begins)) != spaces.end();) {
        name.remove_prefix(at->size());
    }
    for (auto at = spaces.begin(); (at = std::ranges::find_if(spaces, ends)) != spaces.end();) {
        name.remove_suffix(at->size());
    }
    return name;
}

std::string plainName(std::string_view name) {
    std::string plain;
    for (const char c : ToUtf8(name)) {
        const bool stays =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
        if (stays) {
            plain += c;
        } else if (!continuesCharacter(c)) {
            plain += '-';
        }
    }
    return plain;
}

}  // namespace tarnwel::bridge
