#pragma once

#include "matter/tlv/element.h"

namespace tarnwel::tlv {

// Reads one element after another, at any depth of nesting, without allocating memory. For whole
// messages, Decode (node.h) is easier.
//
// The octets must outlive the reader and the elements that it returns.
class Reader {
public:
    explicit Reader(ByteView octets) : rest(octets) {}

    // The next element, including the start and the end of containers. Gives ErrEnd after the last
    // one, and ErrCutShort when a container is still open or an element is incomplete.
    Result<Element> Next();

    // Skips the rest of the innermost open container, including its end.
    Result<void> Leave();

    bool AtEnd() const { return rest.empty(); }
    size_t Depth() const { return depth; }  // the number of open containers
    ByteView Rest() const { return rest; }

private:
    bool take(uint64_t length, ByteView& into);
    bool readTag(uint8_t form, Tag& into);
    bool readValue(uint8_t code, Element& into);

    ByteView rest;
    size_t depth = 0;
};

}  // namespace tarnwel::tlv
