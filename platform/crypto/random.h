#pragma once

#include <array>
#include <span>
#include <string>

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

using Uuid = std::array<uint8_t, 16>;

Uuid RandomUuid(Random& random = SystemRandom());  // version 4 (RFC 9562)
std::string UuidText(const Uuid& id);              // "919108f7-52d1-4320-9bac-f847db4148a8"

}  // namespace tarnwel::crypto
