#pragma once

#include <initializer_list>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::tlv8 {

// HomeKit's item format: type, length and value, one octet each for the first two. A value over 255
// octets is carried by several fragments of one type, all but the last of exactly 255.

inline constexpr ErrorKind ErrTruncated{"tlv8: truncated item"};

struct Item {
    uint8_t Type = 0;
    Bytes Value;
};

Result<std::vector<Item>> Decode(ByteView octets);

// The value of the first item of this type; nullptr when there is none.
const Bytes* Find(const std::vector<Item>& items, uint8_t type);

// Builds a message item by item. Two items of one type need another between them, else the reader
// may join them.
class Writer {
public:
    Writer& Add(uint8_t type, ByteView value);
    Writer& Add(uint8_t type, uint8_t value) { return Add(type, ByteView(&value, 1)); }

    const Bytes& Octets() const { return octets; }

private:
    Bytes octets;
};

}  // namespace tarnwel::tlv8
