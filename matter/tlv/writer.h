#pragma once

#include <optional>
#include <string_view>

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

    // One element as a Reader gives it: of a container only the start, or the end.
    void Put(const Element& element);

    // An element that we encoded before, under this tag in place of its own; what is inside it
    // stays as it is. ErrMalformed unless it is exactly one.
    void Copy(Tag tag, ByteView element);

    // What was written, or the first failure, or ErrUnbalanced while a container is open. The
    // writer is empty afterwards.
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
    Bytes open;  // the codes of containers, the innermost last
    std::optional<Error> failure;
};

}  // namespace tarnwel::tlv
