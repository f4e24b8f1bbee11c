/*
 * Converts between TLV and the values that clusters work with. Encoders write structures and
 * nullable values, and the Written functions check what a controller sent. These test the type
 * before the range, so a value of the wrong type gets InvalidDataType whatever its size.
 */
#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

Result<void> Args::Err() const {
    if (Failed()) return im::Status::InvalidCommand;
    return {};
}

// The members function runs when the encoder is called, not here. Anything it captures by
// reference must live until then.
dm::Encoder Struct(std::function<void(tlv::Writer& to)> members) {
    return [members = std::move(members)](tlv::Writer& to, tlv::Tag tag) {
        to.StartStruct(tag);
        members(to);
        to.End();
    };
}

dm::Encoder StructOf(uint64_t number) {
    return Struct([number](tlv::Writer& to) { to.Uint(0, number); });
}

void WriteNullable(tlv::Writer& to, tlv::Tag tag, std::optional<uint64_t> value) {
    if (value) {
        to.Uint(tag, *value);
    } else {
        to.Null(tag);
    }
}

void WriteNullableInt(tlv::Writer& to, tlv::Tag tag, std::optional<int64_t> value) {
    if (value) {
        to.Int(tag, *value);
    } else {
        to.Null(tag);
    }
}

namespace {

Result<void> expect(const dm::WriteValue& value, tlv::Type type) {
    if (value.Append || value.Data->Type != type) return im::Status::InvalidDataType;
    return {};
}

}  // namespace

Result<uint64_t> WrittenUint(const dm::WriteValue& value, uint64_t max) {
    TRY(expect(value, tlv::Type::Uint));
    if (value.Data->Uint > max) return im::Status::ConstraintError;
    return value.Data->Uint;
}

Result<std::string> WrittenString(const dm::WriteValue& value, size_t max) {
    TRY(expect(value, tlv::Type::String));
    // The limit counts octets, not characters: a letter that takes two octets in UTF-8 uses up
    // two.
    if (value.Data->Data.size() > max) return im::Status::ConstraintError;
    return std::string(AsText(value.Data->Data));
}

Result<bool> WrittenBool(const dm::WriteValue& value) {
    TRY(expect(value, tlv::Type::Bool));
    return value.Data->Bool;
}

Result<std::vector<tlv::Node>> WrittenList(const dm::WriteValue& value) {
    // An appended entry is wrapped without a look at its type, and the entries of a whole list
    // aren't checked either. That is left to the caller.
    if (value.Append) return std::vector{value.Data};
    TRY(expect(value, tlv::Type::Array));
    const auto entries = value.Data.Kids();
    return std::vector(entries.begin(), entries.end());
}

}  // namespace tarnwel::cluster
