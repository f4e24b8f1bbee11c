#pragma once

#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::tlv8 {

// HomeKit's item format: type, length and value, one octet each for the first two. A value over 255
// octets is split into several fragments of one type; all except the last have exactly 255.
//
//     const Bytes message = Encode({Byte(6, 1), {3, key}, {5, Encode({Uint(1, 300)})}});
//
//     TRY(const auto items, Decode(message));
//     if (items.Byte(6) != 1) …

inline constexpr ErrorKind ErrTruncated{"tlv8: truncated item"};
inline constexpr ErrorKind ErrTooMany{"tlv8: too many items"};

struct Item {
    Item(uint8_t type, ByteView value) : Type(type), Value(Copy(value)) {}

    uint8_t Type;
    Bytes Value;
};

Item Byte(uint8_t type, uint8_t number);
Item Uint(uint8_t type, uint64_t number);  // low octet first, in 1, 2, 4 or 8 octets

// The items of a message in their order. Get finds the first item of a type. Returned views point
// into the list.
struct Items : std::vector<Item> {
    using std::vector<Item>::vector;

    std::optional<ByteView> Get(uint8_t type) const;
    ByteView GetOrEmpty(uint8_t type) const { return Get(type).value_or(ByteView()); }
    std::vector<ByteView> All(uint8_t type) const;

    int Byte(uint8_t type) const;  // -1 when it is missing or not of one octet
    std::optional<uint64_t> Uint(uint8_t type) const;
};

// A number of 1, 2, 4 or 8 octets, the low one first. Nothing for any other length.
std::optional<uint64_t> ReadUint(ByteView value);

// Put another item between two items of one type; otherwise the reader may join them.
Bytes Encode(const Items& items);
Result<Items> Decode(ByteView octets);

}  // namespace tarnwel::tlv8
