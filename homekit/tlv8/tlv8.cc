/*
 * Turns lists of typed values into octets and back. Encode cuts long values into fragments, and
 * Decode joins them again by remembering whether the last fragment was full. The number helpers
 * work on single values, and the lookups scan the list from the front, so the first item of a type
 * wins.
 */
#include "homekit/tlv8/tlv8.h"

#include <algorithm>

namespace tarnwel::tlv8 {

namespace {

constexpr size_t fullFragment = 255;
// Limit for reading. A light's schedule for a day has a few hundred items. A megabyte of empty
// items would take twenty times as much memory.
constexpr size_t maxItems = 10'000;

}  // namespace

Item Byte(uint8_t type, uint8_t number) { return {type, {&number, 1}}; }

Item Uint(uint8_t type, uint64_t number) {
    Bytes octets;
    AppendLittle(octets, number);
    // The low octets come first, so cutting the end off drops only zeros: 300 becomes 2c 01. The
    // item copies the view before the local octets go.
    const size_t length = number <= 0xFF ? 1 : number <= 0xFFFF ? 2 : number <= 0xFFFFFFFF ? 4 : 8;
    return {type, ByteView(octets).first(length)};
}

std::optional<uint64_t> ReadUint(ByteView value) {
    switch (value.size()) {
        case 1: return value[0];
        case 2: return ReadLittle<uint16_t>(value);
        case 4: return ReadLittle<uint32_t>(value);
        case 8: return ReadLittle<uint64_t>(value);
        default: return {};
    }
}

std::optional<ByteView> Items::Get(uint8_t type) const {
    for (const auto& item : *this) {
        if (item.Type == type) return item.Value;
    }
    return {};
}

std::vector<ByteView> Items::All(uint8_t type) const {
    std::vector<ByteView> values;
    for (const auto& item : *this) {
        if (item.Type == type) values.emplace_back(item.Value);
    }
    return values;
}

int Items::Byte(uint8_t type) const {
    // A missing item reads as an empty value, which fails the length check just as a long one
    // does.
    const auto value = GetOrEmpty(type);
    return value.size() == 1 ? value[0] : -1;
}

std::optional<uint64_t> Items::Uint(uint8_t type) const { return ReadUint(GetOrEmpty(type)); }

Bytes Encode(const Items& items) {
    Bytes octets;
    for (const auto& item : items) {
        ByteView rest = item.Value;
        // The body runs at least once, so that an empty value still writes its type and a length
        // of 0. A value of 510 octets gives two full fragments and no empty third.
        do {
            const auto fragment = rest.first(std::min(rest.size(), fullFragment));
            octets.push_back(item.Type);
            octets.push_back(static_cast<uint8_t>(fragment.size()));
            Append(octets, fragment);
            rest = rest.subspan(fragment.size());
        } while (!rest.empty());
    }
    return octets;
}

Result<Items> Decode(ByteView octets) {
    Items items;
    bool goesOn = false;  // the last fragment was full, so the next one of its type continues it
    while (!octets.empty()) {
        // The order matters: octets[1] may be read only once two octets are known to be there, and
        // the subtraction can't wrap then.
        if (octets.size() < 2 || octets.size() - 2 < octets[1]) return ErrTruncated;
        const uint8_t type = octets[0];
        const auto value = octets.subspan(2, octets[1]);
        if (goesOn && items.back().Type == type) {
            Append(items.back().Value, value);
        } else if (items.size() == maxItems) {
            return ErrTooMany;
        } else {
            items.emplace_back(type, value);
        }
        // Goes by this fragment and not by the joined value: after 255 + 1 octets the value has
        // ended, and the next item of that type stands apart.
        goesOn = value.size() == fullFragment;
        octets = octets.subspan(2 + value.size());
    }
    return items;
}

}  // namespace tarnwel::tlv8
