#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "matter/tlv/element.h"

namespace tarnwel::tlv {

// Writes elements, each number and length in the fewest octets.
//
//     Writer to;
//     to.StartStruct();
//     to.Uint(1, level);
//     to.String(2, name);
//     to.End();
//     return to.Finish();
//
// The first failure is kept and nothing is written after it, so only Finish needs a look. Members
// of a structure need a tag, members of an array must be Anonymous, a list takes both.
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
    void End();  // of the innermost container

    void Put(const Element& element);  // a container's start or end too

    size_t Size() const { return octets.size(); }  // octets written so far

    // What was written, or the first failure, or ErrUnbalanced while a container is open. The
    // writer is empty afterwards.
    Result<Bytes> Finish();

private:
    bool head(Tag tag, uint8_t type);
    bool allowed(Tag tag);
    void number(Tag tag, uint8_t type, uint64_t value, int width);
    void sized(Tag tag, uint8_t type, ByteView data);
    void start(Tag tag, Type type);

    Bytes octets;
    std::vector<Type> open;
    std::optional<Error> failure;
};

}  // namespace tarnwel::tlv
