#pragma once

#include "base/bytes.h"
#include "platform/crypto/random.h"

namespace tarnwel::kit {

// Gives the same octets again and again. The test's package must depend on platform/crypto.
class ScriptedRandom final : public crypto::Random {
public:
    explicit ScriptedRandom(Bytes octets) : octets(std::move(octets)) {}

    void Fill(std::span<uint8_t> into) override {
        for (uint8_t& octet : into) octet = octets[given++ % octets.size()];
    }
    size_t Given() const { return given; }

private:
    const Bytes octets;
    size_t given = 0;
};

}  // namespace tarnwel::kit
