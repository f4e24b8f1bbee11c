/*
 * Decodes elements from a view, one per call to Next, by cutting octets off its front. An
 * element's first octet splits into a tag form and a type code; readTag then takes the tag and
 * readValue the value, both through take, which checks the length. The only other state is the
 * number of open containers, so deep nesting costs no memory. A failure doesn't restore the
 * position.
 */
#include "matter/tlv/reader.h"

#include <bit>

#include "base/text.h"
#include "matter/tlv/control.h"

namespace tarnwel::tlv {

namespace {

uint64_t readLittle(ByteView octets) {
    uint64_t value = 0;
    // Goes from the last octet to the first: 00 01 gives 0x01, then 0x0100, which is 256.
    for (size_t i = octets.size(); i-- > 0;) value = value << 8 | octets[i];
    return value;
}

int64_t signExtended(ByteView octets) {
    // Moves the sign to bit 63, so that the arithmetic shift back fills in copies of it: EF
    // becomes -17. Needs one to eight octets, as a shift by 64 is undefined.
    const auto unused = 64 - 8 * octets.size();
    return static_cast<int64_t>(readLittle(octets) << unused) >> unused;
}

}  // namespace

Result<Element> Reader::Next() {
    if (rest.empty()) return depth == 0 ? ErrEnd : ErrCutShort;
    const uint8_t form = control::Form(rest[0]);
    const uint8_t code = control::Code(rest[0]);
    rest = rest.subspan(1);

    Element element;
    if (!readTag(form, element.Tag)) return ErrCutShort;
    // With this check and the next, readValue gets no unknown code, so its last case can stand for
    // List.
    if (code > control::End) {
        return Error(Format("{} 0x{:02X}", ErrReservedType.Text, code), ErrReservedType);
    }
    if (code == control::End) {
        if (element.Tag != Anonymous) {
            return Detailed(ErrTagNotAllowed, "tagged end of container");
        }
        if (depth == 0) return ErrUnbalanced;
        depth--;
        element.Type = Type::End;
        return element;
    }
    if (!readValue(code, element)) return ErrCutShort;
    if (IsContainer(element.Type)) depth++;
    return element;
}

Result<void> Reader::Leave() {
    if (depth == 0) return ErrUnbalanced;
    // Inner containers raise depth and bring it back to this value; only the end of this one takes
    // it below.
    const size_t inside = depth;
    while (depth >= inside) TRY(Next());
    return {};
}

bool Reader::take(uint64_t length, ByteView& into) {
    // Compared before any narrowing or adding, so a length of 2^64 - 1 simply fails and leaves
    // rest as it was.
    if (length > rest.size()) return false;
    into = rest.first(length);
    rest = rest.subspan(length);
    return true;
}

bool Reader::readTag(uint8_t form, Tag& into) {
    ByteView octets;
    if (!take(control::TagLength(form), octets)) return false;
    if (form == control::NoTag) return true;
    if (form == control::ContextTag) {
        into = Context(octets[0]);
        return true;
    }
    uint32_t profile = 0;  // 0 also for implicit profiles: Matter's messages have no other
    // Vendor and profile number come first, two octets each: F1 FF ED DE gives 0xFFF1DEED. The tag
    // number is what remains.
    if (form >= control::QualifiedTag) {
        const uint32_t vendor = ReadLittle<uint16_t>(octets);
        profile = vendor << 16 | ReadLittle<uint16_t>(octets.subspan(2));
        octets = octets.subspan(4);
    }
    into = {TagKind::Profile, profile, static_cast<uint32_t>(readLittle(octets))};
    return true;
}

bool Reader::readValue(uint8_t code, Element& into) {
    // The low two bits of the code choose 1, 2, 4 or 8 octets, for a number itself or for the
    // length before a string. The codes in the second switch don't use it.
    const uint64_t width = uint64_t{1} << (code & 3);
    ByteView octets;
    switch (code & ~3) {
        case control::Int:
            into.Type = Type::Int;
            if (!take(width, octets)) return false;
            into.Int = signExtended(octets);
            return true;
        case control::Uint:
            into.Type = Type::Uint;
            if (!take(width, octets)) return false;
            into.Uint = readLittle(octets);
            return true;
        case control::String:
        case control::Octets:
            into.Type = code < control::Octets ? Type::String : Type::Octets;
            return take(width, octets) && take(readLittle(octets), into.Data);
        default: break;
    }
    switch (code) {
        case control::False:
        case control::True:
            into.Type = Type::Bool;
            into.Bool = code == control::True;
            return true;
        case control::Float32:
            into.Type = Type::Float32;
            if (!take(sizeof(float), octets)) return false;
            into.Float = std::bit_cast<float>(ReadLittle<uint32_t>(octets));
            return true;
        case control::Float64:
            into.Type = Type::Float64;
            if (!take(sizeof(double), octets)) return false;
            into.Float = std::bit_cast<double>(ReadLittle<uint64_t>(octets));
            return true;
        case control::Null: into.Type = Type::Null; return true;
        case control::Struct: into.Type = Type::Struct; return true;
        case control::Array: into.Type = Type::Array; return true;
        default: into.Type = Type::List; return true;
    }
}

}  // namespace tarnwel::tlv
