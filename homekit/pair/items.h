#pragma once

#include <optional>
#include <string>
#include <vector>

#include "homekit/pair/pairing.h"
#include "homekit/tlv8/tlv8.h"

namespace tarnwel::pair {

// What the messages of this package have in common. The first item of a type counts.
using items = std::vector<tlv8::Item>;

ByteView valueOf(const items& in, Item type);                       // empty when there is none
std::optional<uint8_t> numberOf(const items& in, Item type);        // an item of one octet
std::optional<crypto::Key25519> keyOf(const items& in, Item type);  // an item of 32 octets
std::string textOf(const items& in, Item type);

Bytes joined(std::initializer_list<ByteView> parts);

}  // namespace tarnwel::pair
