#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "matter/pase/params.h"
#include "matter/pase/reply.h"
#include "matter/tlv/element.h"

// Inside this package only.

namespace tarnwel::pase {

// The members of a received structure that have a context tag, by that tag. Members that nobody
// asks for are skipped however deeply they are nested: nothing here recurses.
//
// The received octets must outlive it.
class fields {
public:
    struct member {
        tlv::Element Element;
        ByteView Raw;  // the complete encoding
    };

    // A message must be exactly one structure without a tag.
    static Result<fields> OfMessage(ByteView payload);
    static Result<fields> Of(const member& structure);

    const member* Find(uint8_t tag) const;
    Result<std::optional<uint64_t>> Uint(uint8_t tag, uint64_t max) const;
    Result<uint64_t> NeedUint(uint8_t tag, uint64_t max) const;
    Result<bool> NeedBool(uint8_t tag) const;

    template <size_t N>
    Result<std::array<uint8_t, N>> NeedOctets(uint8_t tag) const {
        TRY(const auto octets, needOctets(tag, N));
        std::array<uint8_t, N> copy;
        std::copy(octets.begin(), octets.end(), copy.begin());
        return copy;
    }

private:
    static Result<fields> read(ByteView element, tlv::Tag tag);
    Result<ByteView> needOctets(uint8_t tag, size_t length) const;

    std::vector<member> members;
};

// Stricter than ParseSessionParams: refuses repeated tags.
Result<SessionParams> readParams(const fields& members);

}  // namespace tarnwel::pase
