#pragma once

#include <string>
#include <string_view>

namespace tarnwel::bridge {

// Whether this octet continues a UTF-8 character.
inline bool continuesCharacter(char octet) { return (octet & 0xC0) == 0x80; }

// A name for a folder: letters, digits and "-" stay, every other character becomes "-".
std::string plainName(std::string_view name);

}  // namespace tarnwel::bridge
