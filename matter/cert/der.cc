/*
 * Builds DER elements from their parts and takes them off the front of a view, with lengths of at
 * most two octets.
 */
#include "matter/cert/der.h"

namespace tarnwel::cert::der {

Bytes Make(uint8_t type, std::initializer_list<ByteView> parts) {
    size_t length = 0;
    for (const auto part : parts) length += part.size();

    Bytes element{type};
    element.reserve(length + 4);
    // A length of 300 becomes 82 01 2C, 200 becomes 81 C8, and 100 is just 64.
    if (length > 0xFF) {
        element.push_back(0x82);
        element.push_back(static_cast<uint8_t>(length >> 8));
    } else if (length > 0x7F) {
        element.push_back(0x81);
    }
    element.push_back(static_cast<uint8_t>(length));
    for (const auto part : parts) Append(element, part);
    return element;
}

bool Take(ByteView& from, uint8_t type, ByteView& content) {
    if (from.size() < 2 || from[0] != type) return false;
    size_t length = from[1];
    size_t head = 2;
    if (length >= 0x80) {  // the length is in the next octet, or the next two
        head += length - 0x80;
        if (length > 0x82 || head == 2 || from.size() < head) return false;
        length = head == 3 ? from[2] : ReadBig<uint16_t>(from.subspan(2));
    }
    if (from.size() - head < length) return false;
    // Both views change only on success, so after a false the caller can try another type at the
    // same place.
    content = from.subspan(head, length);
    from = from.subspan(head + length);
    return true;
}

}  // namespace tarnwel::cert::der
