#pragma once

#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "matter/im/block.h"
#include "matter/tlv/fields.h"

// Reads the members of blocks and messages. Failures are ErrMalformed and name the member by its
// `label`.
namespace tarnwel::im {

Error malformed(const std::string& detail);

// Gives the member, if there is one; it must be of this container type.
Result<std::optional<tlv::Node>> container(const tlv::Node& from, uint8_t tag, tlv::Type type,
                                           const char* label);

// Reads a number or a truth value. An optional one may be absent.
template <class T>
Result<void> read(const tlv::Node& from, uint8_t tag, const char* label, T& into) {
    tlv::Fields fields(from);
    fields.Read(tag, into);
    if (!fields.Failed()) return {};
    return malformed(label + std::string(fields.Has(tag) ? "" : " missing"));
}

// Reads a required block within a block.
template <class Block>
Result<void> readBlock(const tlv::Node& from, uint8_t tag, tlv::Type type, const char* label,
                       Block& into) {
    TRY(const auto member, container(from, tag, type, label));
    if (!member) return malformed(std::string(label) + " missing");
    TRY(into, Block::Decode(*member));
    return {};
}

// Reads an array of blocks; false when there is none.
template <class Block>
Result<bool> readArray(const tlv::Node& from, uint8_t tag, const char* label,
                       std::vector<Block>& into) {
    TRY(const auto array, container(from, tag, tlv::Type::Array, label));
    if (!array) return false;
    for (const tlv::Node& entry : array->Kids()) {
        TRY(auto block, Block::Decode(entry));
        into.push_back(std::move(block));
    }
    return true;
}

// Fails unless the block is of this container type.
Result<void> expect(const tlv::Node& from, tlv::Type type, const char* name);

template <class Number>
void writeOptional(tlv::Writer& to, uint8_t tag, const std::optional<Number>& value) {
    if (!value) return;
    if constexpr (std::is_same_v<Number, bool>) {
        to.Bool(tag, *value);
    } else {
        to.Uint(tag, *value);
    }
}

}  // namespace tarnwel::im
