#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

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

// Reads one element after another, at any depth of nesting, without allocating memory. For whole
// messages, Decode (node.h) is easier.
//
// The octets must outlive the reader and the elements that it returns.
class Reader {
public:
    explicit Reader(ByteView octets) : rest(octets) {}

    // The next element, including the start and the end of containers. Gives ErrEnd after the last
    // one, and ErrCutShort when a container is still open or an element is incomplete.
    Result<Element> Next();

    bool AtEnd() const { return rest.empty(); }
    size_t Depth() const { return depth; }  // the number of open containers
    ByteView Rest() const { return rest; }

private:
    bool take(uint64_t length, ByteView& into);
    bool readTag(uint8_t form, Tag& into);
    bool readValue(uint8_t code, Element& into);

    ByteView rest;
    size_t depth = 0;
};

// Writes elements, using the fewest octets for each number and length.
//
//     Writer to;
//     to.StartStruct();
//     to.Uint(1, level);
//     to.String(2, name);
//     to.End();
//     return to.Finish();
//
// The first failure is remembered and stops all further writing, so only Finish needs a check.
// Members of a structure need a tag, members of an array must be Anonymous, a list takes both.
class Writer {
public:
    void Int(Tag tag, int64_t value);
    void Uint(Tag tag, uint64_t value);
    void Bool(Tag tag, bool value);
    void Float32(Tag tag, float value);
    void Float64(Tag tag, double value);
    void String(Tag tag, std::string_view text);
    void OctetString(Tag tag, ByteView octets);
    void Null(Tag tag);

    void StartStruct(Tag tag = Anonymous);
    void StartArray(Tag tag = Anonymous);
    void StartList(Tag tag = Anonymous);
    void End();  // ends the innermost container

    // Writes one element as a Reader gives it. For a container, that is only its start or its end.
    void Put(const Element& element);

    // Writes an element that is already encoded, with this tag in place of its own. Its contents
    // are not encoded again. Fails with ErrMalformed unless it is exactly one element.
    void Copy(Tag tag, ByteView element);

    // Gives the written octets, or the first failure, or ErrUnbalanced while a container is open.
    // Empties the writer.
    Result<Bytes> Finish();

private:
    bool head(Tag tag, uint8_t code);
    void profileTag(Tag tag, uint8_t code);
    bool check(Tag tag);
    void sized(Tag tag, uint8_t code, ByteView data);
    void start(Tag tag, uint8_t code);
    void little(uint64_t value, int width);
    void fail(Error error);

    Bytes octets;
    Bytes open;  // the codes of open containers, the innermost last
    std::optional<Error> failure;
};

}  // namespace tarnwel::tlv
