#include "matter/tlv/reader.h"

#include <bit>

#include "base/text.h"

namespace tarnwel::tlv {

namespace {

uint64_t readLittle(ByteView octets) {
    uint64_t value = 0;
    for (size_t i = octets.size(); i-- > 0;) value = value << 8 | octets[i];
    return value;
}

int64_t signExtended(ByteView octets) {
    const auto unused = 64 - 8 * octets.size();
    return static_cast<int64_t>(readLittle(octets) << unused) >> unused;
}

}  // namespace

Result<Element> Reader::Next() {
    if (rest.empty()) return depth == 0 ? ErrEnd : ErrCutShort;
    const uint8_t control = rest[0];
    const uint8_t code = control & 0x1F;
    rest = rest.subspan(1);

    Element element;
    if (!readTag(control >> 5, element.Tag)) return ErrCutShort;
    if (code > 0x18) {
        return Error(Format("{} 0x{:02X}", ErrReservedType.Text, code), ErrReservedType);
    }
    if (code == 0x18) {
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
    const size_t inside = depth;
    while (depth >= inside) TRY(Next());
    return {};
}

bool Reader::take(uint64_t length, ByteView& into) {
    if (length > rest.size()) return false;
    into = rest.first(length);
    rest = rest.subspan(length);
    return true;
}

bool Reader::readTag(uint8_t control, Tag& into) {
    static constexpr uint8_t lengths[] = {0, 1, 2, 4, 2, 4, 6, 8};
    ByteView octets;
    if (!take(lengths[control], octets)) return false;
    switch (control) {
        case 0: break;
        case 1: into = Context(octets[0]); break;
        case 2:
        case 3:
        case 4:  // of the profile that the message implies: always the common one
        case 5: into = {TagKind::Profile, 0, static_cast<uint32_t>(readLittle(octets))}; break;
        default: {
            const uint32_t vendor = ReadLittle<uint16_t>(octets);
            const uint32_t profile = ReadLittle<uint16_t>(octets.subspan(2));
            const auto number = static_cast<uint32_t>(readLittle(octets.subspan(4)));
            into = {TagKind::Profile, vendor << 16 | profile, number};
        }
    }
    return true;
}

// The codes of numbers and of texts come in fours: for 1, 2, 4 and 8 octets of value or length.
bool Reader::readValue(uint8_t code, Element& into) {
    const uint64_t width = uint64_t{1} << (code & 3);
    ByteView octets;
    switch (code >> 2) {
        case 0:
            into.Type = Type::Int;
            if (!take(width, octets)) return false;
            into.Int = signExtended(octets);
            return true;
        case 1:
            into.Type = Type::Uint;
            if (!take(width, octets)) return false;
            into.Uint = readLittle(octets);
            return true;
        case 3:
        case 4:
            into.Type = code < 0x10 ? Type::String : Type::Octets;
            return take(width, octets) && take(readLittle(octets), into.Data);
        default: break;
    }
    switch (code) {
        case 0x08:
        case 0x09:
            into.Type = Type::Bool;
            into.Bool = code == 0x09;
            return true;
        case 0x0A:
            into.Type = Type::Float32;
            if (!take(4, octets)) return false;
            into.Float = std::bit_cast<float>(ReadLittle<uint32_t>(octets));
            return true;
        case 0x0B:
            into.Type = Type::Float64;
            if (!take(8, octets)) return false;
            into.Float = std::bit_cast<double>(ReadLittle<uint64_t>(octets));
            return true;
        case 0x14: into.Type = Type::Null; return true;
        case 0x15: into.Type = Type::Struct; return true;
        case 0x16: into.Type = Type::Array; return true;
        default: into.Type = Type::List; return true;
    }
}

}  // namespace tarnwel::tlv
