#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "matter/dm/cluster.h"

// The application clusters, and what they share.
namespace tarnwel::cluster {

// Reads a command's fields. A missing, mistyped or too large one gives zero and is remembered, so
// one check after the last is enough:
//
//     Args args(fields);
//     const auto level = args.Uint<uint8_t>(0);
//     const auto time = args.NullableUint<uint16_t>(1);
//     TRY(args.Err());  // InvalidCommand
class Args {
public:
    explicit Args(tlv::Node fields) : fields(std::move(fields)) {}

    template <class Number = uint64_t>
    Number Uint(uint8_t field, uint64_t max = std::numeric_limits<Number>::max()) {
        return static_cast<Number>(number(field, max));
    }
    // Nothing when the field is null.
    template <class Number = uint64_t>
    std::optional<Number> NullableUint(uint8_t field,
                                       uint64_t max = std::numeric_limits<Number>::max()) {
        if (isNull(field)) return std::nullopt;
        return Uint<Number>(field, max);
    }
    int64_t Int(uint8_t field, int64_t min, int64_t max);
    Bytes Octets(uint8_t field, size_t min, size_t max);
    std::optional<Bytes> OptOctets(uint8_t field, size_t min, size_t max);
    // Nothing when the field is null.
    std::optional<Bytes> NullableOctets(uint8_t field, size_t min, size_t max);
    std::string Str(uint8_t field, size_t max);  // octets, not characters
    bool OptBool(uint8_t field);                 // false when absent

    Result<void> Err() const;

private:
    uint64_t number(uint8_t field, uint64_t max);
    bool isNull(uint8_t field) const;
    template <class T>
    T required(std::optional<T> value) {
        failed |= !value;
        return value ? *std::move(value) : T{};
    }

    tlv::Node fields;
    bool failed = false;
};

// A structure with these members: an event's data or a command's answer.
dm::Encoder Struct(std::function<void(tlv::Writer& to)> members);

// Null when there is no value.
void WriteNullable(tlv::Writer& to, tlv::Tag tag, std::optional<uint64_t> value);
void WriteNullableInt(tlv::Writer& to, tlv::Tag tag, std::optional<int64_t> value);

// The value that a controller writes to an attribute: InvalidDataType for another type or one more
// entry of a list, ConstraintError when it is out of range.
Result<uint64_t> WriteUint(const dm::WriteValue& value, uint64_t max);
// The same where null stands for no value.
template <class Number>
Result<std::optional<Number>> WriteNullableUint(const dm::WriteValue& value, Number min,
                                                Number max) {
    if (!value.Append && value.Data->Type == tlv::Type::Null) return std::optional<Number>();
    TRY(const auto number, WriteUint(value, max));
    if (number < min) return im::Status::ConstraintError;
    return std::optional(static_cast<Number>(number));
}
Result<std::string> WriteString(const dm::WriteValue& value, size_t max);
Result<bool> WriteBool(const dm::WriteValue& value);
// The entries of a written list: the whole list, or the one entry to append.
Result<std::vector<tlv::Node>> WriteList(const dm::WriteValue& value);

}  // namespace tarnwel::cluster
