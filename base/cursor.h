#pragma once

#include <utility>

#include "base/bytes.h"

namespace tarnwel {

// Reads a message from front to back, and never past its end. A read that doesn't fit gives zero or
// nothing, as do all after it, so one check at the end is enough:
//
//     Cursor in(octets);
//     const auto kind = in.Octet();
//     const auto body = in.Take(in.Big<uint16_t>());
//     if (in.Failed()) return ErrCutShort;
class Cursor {
public:
    explicit Cursor(ByteView octets) : rest(octets) {}  // which must outlive all that is taken

    // The count has 64 bits, so that a length out of a message is never cut to a small one.
    ByteView Take(uint64_t count) {
        if (count > rest.size()) {
            Fail();
            return {};
        }
        const auto size = static_cast<size_t>(count);
        return std::exchange(rest, rest.subspan(size)).first(size);
    }
    ByteView TakeRest() { return Take(rest.size()); }
    std::string_view Text(uint64_t count) { return AsText(Take(count)); }
    void Skip(uint64_t count) { Take(count); }

    uint8_t Octet() { return Big<uint8_t>(); }
    template <class Number>
    Number Big() {
        const auto octets = Take(sizeof(Number));
        return octets.empty() ? Number{} : ReadBig<Number>(octets);
    }
    template <class Number>
    Number Little() {
        const auto octets = Take(sizeof(Number));
        return octets.empty() ? Number{} : ReadLittle<Number>(octets);
    }

    ByteView Rest() const { return rest; }  // without taking it
    size_t Left() const { return rest.size(); }
    bool AtEnd() const { return rest.empty(); }  // also after a failure: loops end

    bool Failed() const { return failed; }
    // For what the caller finds wrong.
    void Fail() {
        failed = true;
        rest = {};
    }

private:
    ByteView rest;
    bool failed = false;
};

}  // namespace tarnwel
