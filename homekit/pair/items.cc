#include "homekit/pair/items.h"

#include <algorithm>

namespace tarnwel::pair {

ByteView valueOf(const items& in, Item type) {
    const auto* value = tlv8::Find(in, type);
    return value != nullptr ? ByteView(*value) : ByteView();
}

std::optional<uint8_t> numberOf(const items& in, Item type) {
    const auto value = valueOf(in, type);
    return value.size() == 1 ? std::optional(value[0]) : std::nullopt;
}

std::optional<crypto::Key25519> keyOf(const items& in, Item type) {
    const auto value = valueOf(in, type);
    crypto::Key25519 key;
    if (value.size() != key.size()) return {};
    std::copy(value.begin(), value.end(), key.begin());
    return key;
}

std::string textOf(const items& in, Item type) { return std::string(AsText(valueOf(in, type))); }

Bytes joined(std::initializer_list<ByteView> parts) {
    Bytes all;
    for (const auto part : parts) Append(all, part);
    return all;
}

Bytes Reply(uint8_t state, Code code) {
    return tlv8::Writer().Add(State, state).Add(Failure, static_cast<uint8_t>(code)).Octets();
}

}  // namespace tarnwel::pair
