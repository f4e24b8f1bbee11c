#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "matter/dm/cluster.h"
#include "matter/tlv/fields.h"

// The application clusters, and what they share.
namespace tarnwel::cluster {

// Reads a command's fields:
//
//     Args args(fields);
//     const auto level = args.Uint<uint8_t>(0);
//     TRY(args.Err());  // InvalidCommand if one was missing or wrong
struct Args : tlv::Fields {
    using Fields::Fields;

    Result<void> Err() const;
};

// A structure with these members: an event's data or a command's answer.
dm::Encoder Struct(std::function<void(tlv::Writer& to)> members);
// The same with this number as its only member, under the tag 0.
dm::Encoder StructOf(uint64_t number);

// Null when there is no value.
void WriteNullable(tlv::Writer& to, tlv::Tag tag, std::optional<uint64_t> value);
template <class Enum>
requires std::is_enum_v<Enum>
void WriteNullable(tlv::Writer& to, tlv::Tag tag, std::optional<Enum> value) {
    WriteNullable(to, tag, value ? std::optional(static_cast<uint64_t>(*value)) : std::nullopt);
}
void WriteNullableInt(tlv::Writer& to, tlv::Tag tag, std::optional<int64_t> value);

// The value that a controller has written to an attribute: InvalidDataType for another type or one
// more entry of a list, ConstraintError when it is out of range.
Result<uint64_t> WrittenUint(const dm::WriteValue& value, uint64_t max);
// The same where null stands for no value.
template <class Number>
Result<std::optional<Number>> WrittenNullableUint(const dm::WriteValue& value, Number min,
                                                  Number max) {
    if (!value.Append && value.Data->Type == tlv::Type::Null) return std::optional<Number>();
    TRY(const auto number, WrittenUint(value, max));
    if (number < min) return im::Status::ConstraintError;
    return std::optional(static_cast<Number>(number));
}
Result<std::string> WrittenString(const dm::WriteValue& value, size_t max);
Result<bool> WrittenBool(const dm::WriteValue& value);
// The entries of a written list: the whole list, or the one entry to append.
Result<std::vector<tlv::Node>> WrittenList(const dm::WriteValue& value);

}  // namespace tarnwel::cluster
