#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "base/bytes.h"
#include "base/error.h"

namespace tarnwel::hap {

// The formats of a characteristic's value, by HomeKit's names.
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

// A value that is written to or read from a characteristic. A driver may pass any kind. Normalize
// turns it into the kind in which the format is stored: a truth value, a whole number, a real
// number, or a text (octets as base64). An empty Value is JSON's null.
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

    // The content if it has that kind, else `otherwise`. These don't convert between whole and real
    // numbers.
    bool TruthOr(bool otherwise = false) const { return Truth() ? *Truth() : otherwise; }
    int64_t WholeOr(int64_t otherwise = 0) const { return Whole() ? *Whole() : otherwise; }
    double RealOr(double otherwise = 0) const { return Real() ? *Real() : otherwise; }
    std::string TextOr(std::string otherwise = "") const { return Text() ? *Text() : otherwise; }

    bool operator==(const Value&) const = default;

private:
    std::variant<std::monostate, bool, int64_t, double, std::string, Bytes> held;
};

// Never clamps: a driver that stores 300 into a uint8 stores 300. A value that can't be converted
// becomes the empty value of the format's kind.
Value Normalize(ValueFormat format, const Value& value);

// HomeKit's result codes for one characteristic. A driver's callback chooses the code that the
// controller sees by returning one as its error, alone or wrapped: `return Fail(Status::Busy);`.
enum class Status : int {
    Ok = 0,
    InsufficientPrivileges = -70401,
    Unreachable = -70402,
    Busy = -70403,
    ReadOnly = -70404,
    WriteOnly = -70405,
    NoEvents = -70406,
    OutOfResources = -70407,
    NoSuchResource = -70409,
    InvalidValue = -70410,
};

Error Fail(Status status);  // "hap: status -70403"

// The code in the error; Unreachable when there is none.
Status StatusOf(const Error& error);

}  // namespace tarnwel::hap
