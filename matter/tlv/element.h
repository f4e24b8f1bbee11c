#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

// Matter's tag-length-value encoding: numbers, texts and octets, nested in structures, arrays and
// lists. Numbers are little-endian.
namespace tarnwel::tlv {

inline constexpr ErrorKind ErrMalformed{"tlv: malformed message"};
inline constexpr ErrorKind ErrReservedType{"tlv: reserved element type"};
inline constexpr ErrorKind ErrTagNotAllowed{"tlv: tag not allowed here"};
inline constexpr ErrorKind ErrUnbalanced{"tlv: unbalanced container"};

enum class Type : uint8_t {
    Int,
    Uint,
    Bool,
    Float32,
    Float64,
    String,
    Octets,
    Null,
    Struct,
    Array,
    List,
    End,  // ends the innermost container
};

std::string String(Type type);  // "uint"
bool IsContainer(Type type);

enum class TagKind : uint8_t { Anonymous, Context, Profile };

// The name of an element within its container. A plain number is a context tag, the usual name of a
// structure's member: writer.Uint(3, level).
struct Tag {
    constexpr Tag() = default;
    constexpr Tag(uint8_t context) : Kind(TagKind::Context), Number(context) {}  // NOLINT
    constexpr Tag(TagKind kind, uint32_t profile, uint32_t number)
        : Kind(kind), Profile(profile), Number(number) {}

    bool operator==(const Tag&) const = default;
    std::string String() const;  // "anonymous", "3", "0xFFF1DEED::1"

    TagKind Kind = TagKind::Anonymous;
    uint32_t Profile = 0;  // vendor << 16 | profile number; 0 is the common profile
    uint32_t Number = 0;
};

inline constexpr Tag Anonymous;
constexpr Tag Context(uint8_t number) { return {number}; }

// One element as read or written. Only the field for its type is valid.
struct Element {
    tlv::Tag Tag;
    tlv::Type Type = tlv::Type::Int;
    bool Bool = false;
    int64_t Int = 0;
    uint64_t Uint = 0;
    double Float = 0;
    ByteView Data;  // of a String or Octets; points into the encoded octets
};

}  // namespace tarnwel::tlv
