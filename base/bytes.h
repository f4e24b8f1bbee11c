#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace tarnwel {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline ByteView AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

inline std::string_view AsText(ByteView octets) {
    return {reinterpret_cast<const char*>(octets.data()), octets.size()};
}

inline Bytes Copy(ByteView octets) { return {octets.begin(), octets.end()}; }

inline void Append(Bytes& to, ByteView octets) {
    to.insert(to.end(), octets.begin(), octets.end());
}

bool Equal(ByteView a, ByteView b);  // not for secrets: see crypto::SameSecret

// Whole numbers in octets, most significant first (Big) or last (Little). The view must hold
// sizeof(Number) octets at least.
template <class Number>
Number ReadBig(ByteView from) {
    Number value = 0;
    for (size_t i = 0; i < sizeof(Number); i++) {
        value = static_cast<Number>(static_cast<uint64_t>(value) << 8 | from[i]);
    }
    return value;
}

template <class Number>
Number ReadLittle(ByteView from) {
    uint64_t value = 0;
    for (size_t i = 0; i < sizeof(Number); i++) value |= uint64_t{from[i]} << (8 * i);
    return static_cast<Number>(value);
}

template <class Number>
void AppendBig(Bytes& to, Number value) {
    for (size_t i = sizeof(Number); i-- > 0;) {
        to.push_back(static_cast<uint8_t>(static_cast<uint64_t>(value) >> (8 * i)));
    }
}

template <class Number>
void AppendLittle(Bytes& to, Number value) {
    for (size_t i = 0; i < sizeof(Number); i++) {
        to.push_back(static_cast<uint8_t>(static_cast<uint64_t>(value) >> (8 * i)));
    }
}

}  // namespace tarnwel
