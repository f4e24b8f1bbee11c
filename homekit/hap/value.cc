/*
 * Converts the values that drivers pass into the kind that a characteristic's format stores, and
 * carries HomeKit status codes inside errors. Normalize picks the conversion by format. Fail
 * attaches a code to an error, and StatusOf gets it back.
 */
#include "homekit/hap/value.h"

#include <cmath>
#include <limits>

#include "base/base64.h"
#include "base/text.h"

namespace tarnwel::hap {

// The format is the index, so the words must stay in the order of ValueFormat: Uint8 is 2 and
// gives "uint8".
std::string_view FormatWord(ValueFormat format) {
    constexpr std::string_view words[] = {"bool",   "int",   "uint8",  "uint16", "uint32",
                                          "uint64", "float", "string", "tlv8",   "data"};
    return words[static_cast<size_t>(format)];
}

namespace {

// Values that aren't numbers, texts such as "12" included, become 0.
double toFloat(const Value& value) {
    return value.Whole() ? static_cast<double>(*value.Whole()) : value.RealOr(0);
}

// Rounds toward zero. A number outside the 64-bit range becomes the nearest integer, and NaN 0.
int64_t toWhole(double value) {
    // This is 2^63, which a double holds exactly. The largest int64_t, one less, would be rounded
    // up to it, hence the >= below.
    constexpr double limit = 9223372036854775808.0;
    if (std::isnan(value)) return 0;
    if (value >= limit) return std::numeric_limits<int64_t>::max();
    if (value <= -limit) return std::numeric_limits<int64_t>::min();
    return static_cast<int64_t>(value);
}

struct statusFields : ErrorFields {
    explicit statusFields(Status status) : status(status) {}
    Status status;
};

// Octets become base64 or are taken over as characters. Numbers and truth values give an empty
// text.
Value toText(bool octets, const Value& value) {
    if (!value.Octets()) return value.TextOr();
    return octets ? EncodeBase64(*value.Octets()) : std::string(AsText(*value.Octets()));
}

}  // namespace

Value Normalize(ValueFormat format, const Value& value) {
    switch (format) {
        // 0.5 is true, while the text "true" is false, as it counts as 0.
        case ValueFormat::Bool: return value.Truth() ? *value.Truth() : toFloat(value) != 0;
        case ValueFormat::Int:
        case ValueFormat::Uint8:
        case ValueFormat::Uint16:
        case ValueFormat::Uint32:
        case ValueFormat::Uint64:
            if (value.Truth()) return *value.Truth() ? 1 : 0;
            return value.Whole() ? *value.Whole() : toWhole(value.RealOr(0));
        case ValueFormat::Float: return toFloat(value);
        case ValueFormat::String: return toText(false, value);
        case ValueFormat::Tlv8:
        case ValueFormat::Data: return toText(true, value);
    }
    return {};
}

Error Fail(Status status) {
    return {Format("hap: status {}", static_cast<int>(status)),
            std::make_shared<statusFields>(status)};
}

// Finds only codes that Fail attached. The number in the message isn't parsed.
Status StatusOf(const Error& error) {
    const auto* fields = As<statusFields>(error);
    return fields != nullptr ? fields->status : Status::Unreachable;
}

}  // namespace tarnwel::hap
