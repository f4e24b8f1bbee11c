/*
 * Makes a folder name from UTF-8 text, with one ASCII character for each character of the name, so
 * "Küche 1" becomes "K-che-1".
 */
#include "internal/bridge/names.h"

#include "base/text.h"

namespace tarnwel::bridge {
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
