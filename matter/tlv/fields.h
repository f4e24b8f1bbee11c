#pragma once

#include <algorithm>
#include <limits>
#include <optional>
#include <string>
#include <type_traits>

#include "matter/tlv/node.h"

namespace tarnwel::tlv {

// Reads the fields of a structure by their context tags. A missing or wrong one gives zero or
// nothing, and the first fault is remembered, so one check at the end is enough:
//
//     Fields from(structure);
//     const auto level = from.Uint<uint8_t>(0);
//     const auto time = from.NullableUint<uint16_t>(1);
//     if (from.Failed()) return ErrMalformed;
class Fields {
public:
    explicit Fields(const Node& structure) : structure(&structure) {}  // which must outlive it
    explicit Fields(Node&&) = delete;

    bool Has(uint8_t field) const { return structure->Find(field) != nullptr; }
    std::optional<Node> Field(uint8_t field) const { return structure->Field(field); }

    template <class Number = uint64_t>
    Number Uint(uint8_t field, uint64_t max = std::numeric_limits<Number>::max()) {
        return static_cast<Number>(number(field, max));
    }
    int64_t Int(uint8_t field, int64_t min, int64_t max);  // signed or not
    bool Bool(uint8_t field);
    bool OptBool(uint8_t field) { return Has(field) && Bool(field); }  // false when absent
    std::string Str(uint8_t field, size_t max);                        // octets, not characters
    Bytes Octets(uint8_t field, size_t min, size_t max);
    std::optional<Bytes> OptOctets(uint8_t field, size_t min, size_t max);

    // Nothing when the field is null.
    template <class Number = uint64_t>
    std::optional<Number> NullableUint(uint8_t field,
                                       uint64_t max = std::numeric_limits<Number>::max()) {
        if (isNull(field)) return std::nullopt;
        return Uint<Number>(field, max);
    }
    std::optional<Bytes> NullableOctets(uint8_t field, size_t min, size_t max);

    // Reads a number, a truth value or an array of octets. An optional one may be absent.
    template <class T>
    void Read(uint8_t field, T& into) {
        if constexpr (std::is_same_v<T, bool>) {
            into = Bool(field);
        } else if constexpr (std::is_unsigned_v<T>) {
            into = Uint<T>(field);
        } else {
            std::ranges::copy(data(field, Type::Octets, into.size(), into.size()), into.begin());
        }
    }
    template <class T>
    void Read(uint8_t field, std::optional<T>& into) {
        if (Has(field)) Read(field, into.emplace());
    }

    bool Failed() const { return !fault.empty(); }
    const std::string& Fault() const { return fault; }  // "field 3 missing"
    // For what the caller finds wrong.
    void Fail(const std::string& what) {
        if (!Failed()) fault = what;
    }

private:
    uint64_t number(uint8_t field, uint64_t max);
    ByteView data(uint8_t field, Type type, size_t min, size_t max);
    bool isNull(uint8_t field) const;

    const Node* structure;
    std::string fault;  // the first
};

}  // namespace tarnwel::tlv
