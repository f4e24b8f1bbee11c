#pragma once

#include "matter/tlv/element.h"

namespace tarnwel::tlv {

// Reads element after element, at any depth of nesting, without memory of its own. For whole
// messages Decode (node.h) is the pleasant way.
//
// The octets must outlive the reader and the elements that it returns.
class Reader {
public:
    explicit Reader(ByteView octets) : rest(octets) {}

    // The next element, the start and the end of containers included. ErrEnd after the last one,
    // ErrCutShort when a container is still open or an element is incomplete.
    Result<Element> Next();

    // Passes over the rest of the innermost open container, its end included.
    Result<void> Leave();

    bool AtEnd() const { return rest.empty(); }
    size_t Depth() const { return depth; }  // of open containers
    ByteView Rest() const { return rest; }

private:
    bool take(uint64_t length, ByteView& into);
    bool readTag(uint8_t form, Tag& into);
    bool readValue(uint8_t code, Element& into);

    ByteView rest;
    size_t depth = 0;
};

}  // namespace tarnwel::tlv
