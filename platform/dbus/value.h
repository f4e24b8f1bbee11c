#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace tarnwel::dbus {

struct ObjectPath {
    std::string Text;
};

// Type codes, such as "a{sv}".
struct Signature {
    std::string Text;
};

class Value;
struct Entry;

using List = std::vector<Value>;  // an array, or the fields of a struct; "ay" is Bytes instead
using Dict = std::vector<Entry>;  // if a key comes twice, the last counts

// A value that travels with its type.
struct Variant {
    Variant(Signature sig, Value content);

    Signature Sig;  // of one complete type
    std::shared_ptr<const Value> Content;
};

// Any value of D-Bus's type system. All questions are safe for every kind, so
// `properties["RSSI"].If<int16_t>()` needs no checks on the way.
class Value {
public:
    Value();  // nothing, which can't be sent
    template <class Number>
    requires std::is_arithmetic_v<Number> Value(Number number) : held(number) {}  // NOLINT
    Value(const char* text);  // NOLINT: `{"le", true}` is the point
    Value(std::string text);  // NOLINT
    Value(ObjectPath path);   // NOLINT
    Value(Signature types);   // NOLINT
    Value(Bytes octets);      // NOLINT
    Value(Variant variant);   // NOLINT
    explicit Value(List items);
    explicit Value(Dict entries);
    Value(const Value&);
    Value(Value&&) noexcept;
    Value& operator=(const Value&);
    Value& operator=(Value&&) noexcept;
    ~Value();

    // Null when it is of another kind.
    template <class Kind>
    const Kind* If() const {
        return std::get_if<Kind>(&held);
    }
    template <class Kind>
    Kind Or(Kind otherwise) const {
        return If<Kind>() != nullptr ? *If<Kind>() : otherwise;
    }

    const std::string& Text() const;  // of a string, a path or a signature
    const List& Items() const;
    const Dict& Entries() const;
    // The value under a string or path in a dictionary. If that is a variant, its content.
    const Value& operator[](std::string_view key) const;

    std::string_view KindName() const;  // "uint16"

private:
    std::variant<std::monostate, uint8_t, bool, int16_t, uint16_t, int32_t, uint32_t, int64_t,
                 uint64_t, double, std::string, ObjectPath, Signature, Bytes, Variant, List, Dict>
        held;
};

struct Entry {
    dbus::Value Key;
    dbus::Value Value;
};

// Chooses the type by the value's kind. A List becomes "as", a Dict "a{sv}".
Variant MakeVariant(Value content);

}  // namespace tarnwel::dbus
