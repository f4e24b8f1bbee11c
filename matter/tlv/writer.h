#pragma once

#include <optional>
#include <string_view>

#include "matter/tlv/element.h"

namespace tarnwel::tlv {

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
