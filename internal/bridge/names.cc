#include "internal/bridge/names.h"

#include <cstdint>

namespace tarnwel::bridge {

std::string plainName(std::string_view name) {
    std::string plain;
    for (const char c : name) {
        const bool stays =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
        const bool goesOn = (static_cast<uint8_t>(c) & 0xC0) == 0x80;  // of the character before
        if (stays) {
            plain += c;
        } else if (!goesOn) {
            plain += '-';
        }
    }
    return plain;
}

}  // namespace tarnwel::bridge
