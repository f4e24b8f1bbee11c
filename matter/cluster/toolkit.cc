#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

// The value, if the field is there and of the right form.
template <class T>
std::optional<T> valueOf(const Result<std::optional<T>>& field) {
    return field ? *field : std::nullopt;
}

}  // namespace

uint64_t Args::number(uint8_t field, uint64_t max) {
    return required(valueOf(fields.Uint(field, max)));
}

bool Args::isNull(uint8_t field) const {
    const auto value = fields.Field(field);
    return value && (*value)->Type == tlv::Type::Null;
}

int64_t Args::Int(uint8_t field, int64_t min, int64_t max) {
    auto value = valueOf(fields.Int(field));
    if (value && (*value < min || *value > max)) value.reset();
    return required(value);
}

Bytes Args::Octets(uint8_t field, size_t min, size_t max) {
    return Copy(required(valueOf(fields.Bytes(field, min, max))));
}

std::optional<Bytes> Args::OptOctets(uint8_t field, size_t min, size_t max) {
    if (!fields.Field(field)) return std::nullopt;
    return Octets(field, min, max);
}

std::optional<Bytes> Args::NullableOctets(uint8_t field, size_t min, size_t max) {
    if (isNull(field)) return std::nullopt;
    return Octets(field, min, max);
}

std::string Args::Str(uint8_t field, size_t max) {
    return required(valueOf(fields.Str(field, max)));
}

bool Args::OptBool(uint8_t field) {
    return fields.Field(field) && required(valueOf(fields.Bool(field)));
}

Result<void> Args::Err() const {
    if (failed) return im::Status::InvalidCommand;
    return {};
}

dm::Encoder Struct(std::function<void(tlv::Writer& to)> members) {
    return [members = std::move(members)](tlv::Writer& to, tlv::Tag tag) {
        to.StartStruct(tag);
        members(to);
        to.End();
    };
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

Result<uint64_t> WriteUint(const dm::WriteValue& value, uint64_t max) {
    TRY(expect(value, tlv::Type::Uint));
    if (value.Data->Uint > max) return im::Status::ConstraintError;
    return value.Data->Uint;
}

Result<std::string> WriteString(const dm::WriteValue& value, size_t max) {
    TRY(expect(value, tlv::Type::String));
    if (value.Data->Data.size() > max) return im::Status::ConstraintError;
    return std::string(AsText(value.Data->Data));
}

Result<bool> WriteBool(const dm::WriteValue& value) {
    TRY(expect(value, tlv::Type::Bool));
    return value.Data->Bool;
}

Result<std::vector<tlv::Node>> WriteList(const dm::WriteValue& value) {
    if (value.Append) return std::vector{value.Data};
    TRY(expect(value, tlv::Type::Array));
    const auto entries = value.Data.Kids();
    return std::vector(entries.begin(), entries.end());
}

}  // namespace tarnwel::cluster
