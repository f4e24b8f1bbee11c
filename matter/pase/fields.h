#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "base/text.h"
#include "matter/pase/reply.h"
#include "matter/tlv/element.h"

// Inside this package only.

namespace tarnwel::pase {

// The members of a received structure that have a context tag, found by it. Members that nobody
// asks for are passed over however deep they nest: nothing here recurses.
//
// The received octets must outlive it.
class fields {
public:
    struct member {
        tlv::Element Element;
        ByteView Raw;  // its whole encoding
    };

    // `element` must be exactly one structure.
    static Result<fields> Of(ByteView element);
    // The same of a whole message, which has no tag.
    static Result<fields> OfMessage(ByteView payload);

    const member* Find(uint8_t tag) const;
    Result<std::optional<uint64_t>> Uint(uint8_t tag, uint64_t most) const;
    Result<uint64_t> NeedUint(uint8_t tag, uint64_t most) const;
    Result<bool> NeedBool(uint8_t tag) const;

    template <size_t N>
    Result<std::array<uint8_t, N>> NeedOctets(uint8_t tag) const {
        TRY(const auto octets, needOctets(tag, N));
        std::array<uint8_t, N> copy;
        std::copy(octets.begin(), octets.end(), copy.begin());
        return copy;
    }

private:
    Result<ByteView> needOctets(uint8_t tag, size_t length) const;

    tlv::Tag own;
    std::vector<member> members;
};

}  // namespace tarnwel::pase
