#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace tarnwel::aac {

// Reads bits, the most significant first. Past the end it gives zeros, and overrun() becomes true.
class bitReader {
public:
    explicit bitReader(ByteView octets) : octets(octets) {}

    bool flag() {
        const size_t at = position++;
        return at / 8 < octets.size() && (octets[at / 8] >> (7 - at % 8) & 1) != 0;
    }

    int u(int count) {  // up to 31 bits
        int value = 0;
        for (; count > 0; count--) value = value << 1 | (flag() ? 1 : 0);
        return value;
    }

    void skip(int count) { position += static_cast<size_t>(count); }
    void align() { position = (position + 7) / 8 * 8; }
    bool overrun() const { return position > octets.size() * 8; }

private:
    const ByteView octets;
    size_t position = 0;
};

}  // namespace tarnwel::aac
