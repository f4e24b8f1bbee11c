#include "tests/kit/octets.h"

#include <cstdio>
#include <cstdlib>

namespace tarnwel::kit {

Bytes FromHex(std::string_view digits) {
    std::string plain;
    for (const char c : digits) {
        if (c != ' ' && c != '\n') plain += c;
    }
    Bytes octets;
    if (!ParseHex(plain, octets)) {
        std::fprintf(stderr, "FromHex: not hexadecimal: %s\n", plain.c_str());
        std::abort();
    }
    return octets;
}

}  // namespace tarnwel::kit
