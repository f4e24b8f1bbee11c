#pragma once

#include <array>
#include <span>

#include "base/bytes.h"

namespace tarnwel::crypto {

// Compares in a time that depends only on the lengths.
bool SameSecret(ByteView a, ByteView b);

// Overwrites with zeros; the compiler can't leave it out.
void Wipe(std::span<uint8_t> secret);

// Wipes a secret at the end of the block.
class Wiper {
public:
    explicit Wiper(Bytes& secret) : vector(&secret) {}
    template <size_t N>
    explicit Wiper(std::array<uint8_t, N>& secret) : octets(secret) {}
    ~Wiper() { Wipe(vector != nullptr ? std::span<uint8_t>(*vector) : octets); }
    Wiper(const Wiper&) = delete;
    Wiper& operator=(const Wiper&) = delete;

private:
    Bytes* vector = nullptr;
    std::span<uint8_t> octets;
};

}  // namespace tarnwel::crypto
