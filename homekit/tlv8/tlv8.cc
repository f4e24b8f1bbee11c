#include "homekit/tlv8/tlv8.h"

#include <algorithm>

namespace tarnwel::tlv8 {

Result<std::vector<Item>> Decode(ByteView octets) {
    std::vector<Item> items;
    bool goesOn = false;  // the last fragment was full: the next of its type belongs to it
    while (!octets.empty()) {
        if (octets.size() < 2 || octets.size() - 2 < octets[1]) return ErrTruncated;
        const uint8_t type = octets[0];
        const auto value = octets.subspan(2, octets[1]);
        if (!goesOn || items.back().Type != type) items.push_back({type, {}});
        Append(items.back().Value, value);
        goesOn = value.size() == 255;
        octets = octets.subspan(2 + value.size());
    }
    return items;
}

const Bytes* Find(const std::vector<Item>& items, uint8_t type) {
    const auto item = std::find_if(items.begin(), items.end(),
                                   [&](const Item& candidate) { return candidate.Type == type; });
    return item == items.end() ? nullptr : &item->Value;
}

Writer& Writer::Add(uint8_t type, ByteView value) {
    do {
        const auto fragment = value.first(std::min<size_t>(value.size(), 255));
        octets.push_back(type);
        octets.push_back(static_cast<uint8_t>(fragment.size()));
        Append(octets, fragment);
        value = value.subspan(fragment.size());
    } while (!value.empty());
    return *this;
}

}  // namespace tarnwel::tlv8
