#pragma once

#include <span>

#include "base/bytes.h"

namespace tarnwel::crypto {

// A source of random octets. Tests use a source of their own.
class Random {
public:
    virtual ~Random() = default;
    virtual void Fill(std::span<uint8_t> into) = 0;

    Bytes Octets(size_t count);
    uint64_t Number();
    uint64_t Below(uint64_t limit);  // each from 0 to limit - 1 is equally likely; limit > 0
};

// The system's cryptographic source; the program ends when it fails. Any thread may use it.
Random& SystemRandom();

}  // namespace tarnwel::crypto
