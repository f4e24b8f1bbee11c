/*
 * Builds octet strings, numbers and UUIDs from one virtual call, Fill, so a source has to supply
 * just that. SystemRandom provides the shared source backed by the library.
 */
#include "platform/crypto/random.h"

#include <openssl/rand.h>

#include <cstdio>
#include <cstdlib>
#include <limits>

#include "base/text.h"

namespace tarnwel::crypto {

Bytes Random::Octets(size_t count) {
    Bytes octets(count);
    Fill(octets);
    return octets;
}

uint64_t Random::Number() {
    uint8_t octets[sizeof(uint64_t)];
    Fill(octets);
    return ReadBig<uint64_t>(octets);
}

uint64_t Random::Below(uint64_t limit) {
    // The numbers above the last whole multiple of `limit` would make small results more likely.
    constexpr uint64_t max = std::numeric_limits<uint64_t>::max();
    // This is 2^64 modulo `limit`, found without overflow. For 10 it is 5 + 1 = 6, so the top 6
    // numbers are drawn again; for 8 it is 8 % 8 = 0 and none are.
    const uint64_t extra = (max % limit + 1) % limit;
    for (;;) {
        const uint64_t number = Number();
        if (number <= max - extra) return number % limit;
    }
}

namespace {

class systemRandom final : public Random {
public:
    void Fill(std::span<uint8_t> into) override {
        if (RAND_bytes_ex(nullptr, into.data(), into.size(), 0) == 1) return;
        std::fputs("crypto: the system gives no random numbers\n", stderr);
        // Fill returns nothing, so a caller couldn't tell that its buffer was left unfilled.
        std::abort();
    }
};

}  // namespace

Random& SystemRandom() {
    static systemRandom random;
    return random;
}

Uuid RandomUuid(Random& random) {
    constexpr uint8_t version4 = 0x40;
    constexpr uint8_t variant = 0x80;
    Uuid id;
    random.Fill(id);
    // Keeps the low four random bits: 0x33 becomes 0x43.
    id[6] = static_cast<uint8_t>((id[6] & 0x0F) | version4);
    id[8] = static_cast<uint8_t>((id[8] & 0x3F) | variant);
    return id;
}

std::string UuidText(const Uuid& id) {
    std::string text = Hex(id);
    for (const size_t at : {8U, 13U, 18U, 23U}) text.insert(at, 1, '-');
    return text;
}

}  // namespace tarnwel::crypto
