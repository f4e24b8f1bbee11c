#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "base/bytes.h"

namespace tarnwel::hap {

// What a characteristic can hold, as HomeKit names them on the wire.
enum class ValueFormat : uint8_t {
    Bool,
    Int,
    Uint8,
    Uint16,
    Uint32,
    Uint64,
    Float,
    String,
    Tlv8,
    Data
};

std::string_view FormatWord(ValueFormat format);  // "uint8"

// A value on its way into or out of a characteristic. A driver hands over whatever it has;
// Normalize turns it into the one kind that the format is kept in: a truth value, a whole number, a
// real number, or a text (octets as base64). Nothing is JSON's null.
class Value {
public:
    Value() = default;
    Value(bool value) : held(value) {}  // NOLINT
    template <std::integral T>
    Value(T value) : held(static_cast<int64_t>(value)) {}        // NOLINT
    Value(double value) : held(value) {}                         // NOLINT
    Value(const char* value) : held(std::string(value)) {}       // NOLINT
    Value(std::string value) : held(std::move(value)) {}         // NOLINT
    Value(std::string_view value) : held(std::string(value)) {}  // NOLINT
    Value(Bytes value) : held(std::move(value)) {}               // NOLINT

    bool IsNothing() const { return std::holds_alternative<std::monostate>(held); }
    const bool* Truth() const { return std::get_if<bool>(&held); }
    const int64_t* Whole() const { return std::get_if<int64_t>(&held); }
    const double* Real() const { return std::get_if<double>(&held); }
    const std::string* Text() const { return std::get_if<std::string>(&held); }
    const Bytes* Octets() const { return std::get_if<Bytes>(&held); }

    // The value when it is of that kind, else the kind's empty one. Whole and real numbers don't
    // stand for each other here.
    bool TruthOr(bool otherwise = false) const { return Truth() ? *Truth() : otherwise; }
    int64_t WholeOr(int64_t otherwise = 0) const { return Whole() ? *Whole() : otherwise; }
    double RealOr(double otherwise = 0) const { return Real() ? *Real() : otherwise; }
    std::string TextOr(std::string otherwise = "") const { return Text() ? *Text() : otherwise; }

    bool operator==(const Value&) const = default;

private:
    std::variant<std::monostate, bool, int64_t, double, std::string, Bytes> held;
};

// Never clamps: a driver that stores 300 into a uint8 stores 300. What can't become the format's
// kind gives its empty value.
Value Normalize(ValueFormat format, const Value& value);

}  // namespace tarnwel::hap
