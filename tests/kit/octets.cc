/*
 * Strips blanks and line ends from hexadecimal digits before parsing them. Failure prints the
 * stripped digits to stderr and aborts, so callers get octets without checking.
 */
#include "tests/kit/octets.h"

#include <cstdio>
#include <cstdlib>

namespace tarnwel::kit {

Bytes FromHex(std::string_view digits) {
    std::string plain;
    for (const char c : digits) {
        if (c != ' ' && c != '\n') plain += c;
    }
    auto octets = ParseHex(plain);
    if (!octets) {
        std::fprintf(stderr, "FromHex: not hexadecimal: %s\n", plain.c_str());
        std::abort();
    }
    return std::move(*octets);
}

}  // namespace tarnwel::kit
