/*
 * Turns values into D-Bus octets and back, one complete type at a time. A caller splits a
 * signature with splitTypes and calls encode or decode once for each type on the same object,
 * which carries the position, and with it the padding, from one value to the next.
 */
#pragma once

#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/dbus/value.h"

// Encodes and decodes values. A `type` is one complete type out of splitTypes.
namespace tarnwel::dbus {

inline constexpr ErrorKind errTooShort{"dbus: message too short"};
inline constexpr ErrorKind errTooLong{"dbus: message too long"};

// "sa{sv}" gives "s" and "a{sv}".
Result<std::vector<std::string_view>> splitTypes(std::string_view signature);

// Writes numbers in little-endian order; decoder reads either order.
class encoder {
public:
    Result<void> encode(std::string_view type, const Value& value, int depth = 0);
    void pad(size_t alignment);

    Bytes octets;  // alignment counts from their start

private:
    template <class Bits, class... Kinds>
    bool number(const Value& value);
    bool basic(char code, const Value& value);
    void string(std::string_view text);
    Result<void> signature(std::string_view text);
    Result<void> variant(const Variant& value, int depth);
    Result<void> fields(std::string_view type, const List& values, int depth);
    Result<void> array(std::string_view type, const Value& value, int depth);
    Result<void> entries(std::string_view type, const Dict& dict, int depth);
};

class decoder {
public:
    // start is where reading begins, and has to lie within octets. Padding still counts from the
    // first octet, not from start.
    decoder(ByteView octets, bool bigEndian, size_t start = 0)
        : octets(octets), bigEndian(bigEndian), position(start) {}

    Result<Value> decode(std::string_view type, int depth = 0);

private:
    Result<ByteView> take(uint64_t count);
    Result<void> align(size_t alignment);
    template <class Number>
    Result<Number> number();
    template <class Number>
    Result<Value> numberValue();
    template <class Length>
    Result<std::string> text(std::string_view kind);
    Result<Value> boolean();
    Result<Value> variant(int depth);
    Result<Value> fields(std::string_view type, int depth);
    Result<Value> array(std::string_view element, int depth);
    Result<Value> items(std::string_view type, size_t end, int depth);
    Result<Value> entries(std::string_view type, size_t end, int depth);

    // A view, so the message has to stay alive while it is decoded.
    const ByteView octets;
    const bool bigEndian;
    size_t position;
    // Isn't reset between calls of decode, so the limit holds for all of them together.
    size_t values = 0;
};

}  // namespace tarnwel::dbus
