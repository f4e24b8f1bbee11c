/*
 * Looks up a structure's members by context tag and hands each back when its type and its range or
 * length fit. On a mismatch, the getters report through Fail and return zero, false or nothing, so
 * a caller can read on and check once. Str and Octets share one length check and copy the view it
 * gives, so their results don't depend on the message.
 */
#include "matter/tlv/fields.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::tlv {

uint64_t Fields::number(uint8_t field, uint64_t max) {
    const auto* found = structure->Find(field);
    // A signed element is refused even when its value is positive.
    if (found != nullptr && found->Type == Type::Uint && found->Uint <= max) return found->Uint;
    Fail(found == nullptr ? Format("field {} missing", field)
                          : Format("field {} is not an unsigned integer up to {}", field, max));
    return 0;
}

int64_t Fields::Int(uint8_t field, int64_t min, int64_t max) {
    const auto* found = structure->Find(field);
    const bool isSigned = found != nullptr && found->Type == Type::Int;
    if (isSigned && found->Int >= min && found->Int <= max) return found->Int;
    // The std::cmp functions compare by value across signedness; a plain >= would turn a min of
    // -10 into a huge unsigned number and refuse 5. As max is at most INT64_MAX, the cast below
    // loses nothing.
    if (found != nullptr && found->Type == Type::Uint && std::cmp_greater_equal(found->Uint, min) &&
        std::cmp_less_equal(found->Uint, max)) {
        return static_cast<int64_t>(found->Uint);
    }
    Fail(Format("field {} is not an integer from {} to {}", field, min, max));
    return 0;
}

bool Fields::Bool(uint8_t field) {
    const auto* found = structure->Find(field);
    if (found != nullptr && found->Type == Type::Bool) return found->Bool;
    Fail(Format("field {} is not a boolean", field));
    return false;
}

ByteView Fields::data(uint8_t field, Type type, size_t min, size_t max) {
    const auto* found = structure->Find(field);
    if (found != nullptr && found->Type == type && found->Data.size() >= min &&
        found->Data.size() <= max) {
        return found->Data;
    }
    Fail(Format("field {} is not a {}{}-byte {} string", field,
                min == max ? "" : Format("{}- to ", min), max,
                type == Type::Octets ? "octet" : "text"));
    return {};
}

std::string Fields::Str(uint8_t field, size_t max) {
    return std::string(AsText(data(field, Type::String, 0, max)));
}

Bytes Fields::Octets(uint8_t field, size_t min, size_t max) {
    return Copy(data(field, Type::Octets, min, max));
}

std::optional<Bytes> Fields::OptOctets(uint8_t field, size_t min, size_t max) {
    // Only absence gives nothing. A field that is present but wrong, even null, is a fault and
    // gives empty octets.
    if (!Has(field)) return std::nullopt;
    return Octets(field, min, max);
}

std::optional<Bytes> Fields::NullableOctets(uint8_t field, size_t min, size_t max) {
    // An absent field isn't null, so it goes on to Octets and becomes a fault.
    if (isNull(field)) return std::nullopt;
    return Octets(field, min, max);
}

bool Fields::isNull(uint8_t field) const {
    const auto* found = structure->Find(field);
    return found != nullptr && found->Type == Type::Null;
}

}  // namespace tarnwel::tlv
