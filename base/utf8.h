#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Measuring and cutting texts by their characters (code points). An octet that is not UTF-8 counts
// as one character. To check or repair a text, see text.h.
namespace tarnwel {

size_t CountCharacters(std::string_view text);
std::string_view FirstCharacters(std::string_view text, size_t max);
// The longest start of at most `maxOctets` that cuts no character in two.
std::string_view CutUtf8(std::string_view text, size_t maxOctets);

// Without the Unicode white space at its ends.
std::string_view TrimUtf8(std::string_view text);

// Makes text from outside fit for a line of the log or a terminal: one blank for every run of
// blanks and control characters, none at the ends, and "…" for what goes beyond `maxOctets`.
std::string OneLine(std::string_view text, size_t maxOctets = 300);

}  // namespace tarnwel
