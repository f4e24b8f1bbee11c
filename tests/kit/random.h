#pragma once

#include "base/bytes.h"
#include "platform/crypto/random.h"

namespace tarnwel::kit {

// Repeats the same octets. The test's package must depend on platform/crypto.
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

// Gives random-looking octets, always the same for the same seed.
class SeededRandom final : public crypto::Random {
public:
    explicit SeededRandom(uint64_t seed) : state(seed) {}

    void Fill(std::span<uint8_t> into) override {
        for (uint8_t& octet : into) {
            uint64_t mixed = state += 0x9E3779B97F4A7C15;  // splitmix64
            mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
            mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
            octet = static_cast<uint8_t>(mixed >> 56);
        }
    }

private:
    uint64_t state;
};

}  // namespace tarnwel::kit
