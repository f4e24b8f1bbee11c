#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/cursor.h"
#include "base/result.h"

// Reads and writes the wire format of Protocol Buffers, field by field and without a schema.
namespace tarnwel::protobuf {

inline constexpr ErrorKind ErrMalformed{"protobuf: malformed message"};

enum class Wire : uint8_t { Varint = 0, Fixed64 = 1, Delimited = 2, Fixed32 = 5 };

struct Field {
    uint64_t Number = 0;
    protobuf::Wire Wire = Wire::Varint;
    uint64_t Value = 0;  // if it isn't delimited
    ByteView Octets;     // if it is delimited
};

// One level of a message. It points to the octets that it was read from.
//
// A field of another wire type than asked for counts as absent. Absent fields are zero or empty. If
// a field comes twice, the last counts.
class Message {
public:
    // Refuses groups, and more than 10,000 fields.
    static Result<Message> Parse(ByteView octets);

    const std::vector<Field>& Fields() const { return fields; }
    bool Has(uint64_t number, Wire wire = Wire::Delimited) const;

    uint64_t Varint(uint64_t number) const;
    uint64_t Fixed64(uint64_t number) const;
    ByteView Octets(uint64_t number) const;
    std::string Text(uint64_t number) const { return std::string(AsText(Octets(number))); }
    Result<Message> Inner(uint64_t number) const { return Parse(Octets(number)); }
    std::vector<ByteView> Repeated(uint64_t number) const;

private:
    Field last(uint64_t number, Wire wire) const;

    std::vector<Field> fields;
};

// Writes fields in the order of the calls, even zeros:
//
//     Writer().Inner(16, Writer().Varint(1, milliseconds)).Encoded()
class Writer {
public:
    Writer& Varint(uint64_t number, uint64_t value);
    Writer& Fixed64(uint64_t number, uint64_t value);
    Writer& Text(uint64_t number, std::string_view text);
    Writer& Inner(uint64_t number, const Writer& inner);

    Bytes Encoded() const { return octets; }

private:
    void tag(uint64_t number, Wire wire);

    Bytes octets;
};

// For protocols that also use such numbers to frame their messages.
void AppendVarint(Bytes& to, uint64_t value);
uint64_t TakeVarint(Cursor& in);  // fails the cursor if the number has more than 64 bits

}  // namespace tarnwel::protobuf
