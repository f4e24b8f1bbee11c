/*
 * Reads and writes TLV elements. Reader::Next takes one control octet, its tag and its value off
 * the front of the input and counts open containers in `depth`; texts and octets are returned as
 * views into the input. Writer appends to `octets` and keeps the codes of its open containers in
 * `open`, which decide the tags that are allowed. Its first failure is kept and turns later writes
 * into no-ops, so callers may write a whole message and look at the result of Finish alone.
 */
#include "matter/tlv/encoding.h"

#include <array>
#include <bit>
#include <utility>

#include "base/text.h"

namespace tarnwel::tlv {

namespace {

// The first octet of every element.
//
//     form of the tag, 3 bits | code of the type, 5 bits
namespace control {

// Numbers and texts have four codes each: for 1, 2, 4 and 8 octets of value or length.
constexpr uint8_t Int = 0x00;
constexpr uint8_t Uint = 0x04;
constexpr uint8_t False = 0x08;
constexpr uint8_t True = 0x09;
constexpr uint8_t Float32 = 0x0A;
constexpr uint8_t Float64 = 0x0B;
constexpr uint8_t String = 0x0C;
constexpr uint8_t Octets = 0x10;
constexpr uint8_t Null = 0x14;
constexpr uint8_t Struct = 0x15;
constexpr uint8_t Array = 0x16;
constexpr uint8_t List = 0x17;
constexpr uint8_t End = 0x18;  // higher codes are reserved

// Each kind of profile tag has two forms: for numbers of 2 and of 4 octets.
constexpr uint8_t NoTag = 0;
constexpr uint8_t ContextTag = 1;
constexpr uint8_t CommonTag = 2;
constexpr uint8_t QualifiedTag = 6;  // includes vendor and profile; 4 and 5 imply them

constexpr uint8_t Code(uint8_t octet) { return octet & 0x1F; }
constexpr uint8_t Form(uint8_t octet) { return octet >> 5; }
// The reverse of Form and Code: form 1 and code 5 give 0x25, a context tag before a Uint of 2
// octets.
constexpr uint8_t Make(int form, int code) { return static_cast<uint8_t>(form << 5 | code); }

constexpr uint8_t TagLength(uint8_t form) {
    // Indexed by form. The last two add 4 octets of vendor and profile to a number of 2 or 4. A
    // form comes from the top 3 bits of an octet, so it is at most 7.
    constexpr std::array<uint8_t, 8> lengths{0, 1, 2, 4, 2, 4, 6, 8};
    return lengths[form];
}

}  // namespace control

uint64_t readLittle(ByteView octets) {
    uint64_t value = 0;
    // Runs from the last octet to the first, as the last is the most significant: 2C 01 gives
    // 0x012C, or 300. No octets give 0.
    for (size_t i = octets.size(); i-- > 0;) value = value << 8 | octets[i];
    return value;
}

int64_t signExtended(ByteView octets) {
    // Moves the number's sign bit up to bit 63, so that the shift back to the right copies it
    // downwards. The octet FE is shifted by 56 each way and gives -2. There must be 1 to 8 octets,
    // since a shift by 64 is undefined.
    const auto unused = 64 - 8 * octets.size();
    return static_cast<int64_t>(readLittle(octets) << unused) >> unused;
}

// Gives the number to add to an element's code for the width of its value or length: 0 to 3 for 1,
// 2, 4 or 8 octets.
int widthCode(uint64_t value) {
    if (value <= 0xFF) return 0;
    if (value <= 0xFFFF) return 1;
    return value <= 0xFFFFFFFF ? 2 : 3;
}

// The smallest width that keeps the value and its sign.
int signedWidthCode(int64_t value) {
    // The complement maps -128 to 127, and doubling makes room for the sign bit. So -128 becomes
    // 254 and fits one octet, while 128 becomes 256 and needs two. It also works for the lowest
    // int64_t, which has no positive counterpart.
    const auto magnitude = static_cast<uint64_t>(value < 0 ? ~value : value);
    return widthCode(magnitude << 1);
}

// Accepts exactly one element, which may be a container with all its contents. An empty input
// fails in the first Next, and a lone end of container fails there as unbalanced.
Result<void> checkSingle(ByteView octets) {
    Reader reader(octets);
    do {
        TRY(reader.Next());
    } while (reader.Depth() > 0);
    if (!reader.AtEnd()) return Error("data after the element");
    return {};
}

}  // namespace

Result<Element> Reader::Next() {
    // Running out between top-level elements is the normal end; inside a container it means that
    // the message was cut short.
    if (rest.empty()) return depth == 0 ? ErrEnd : ErrCutShort;
    const uint8_t form = control::Form(rest[0]);
    const uint8_t code = control::Code(rest[0]);
    // The position moves on before the rest is checked, so reading cannot be resumed after an
    // error.
    rest = rest.subspan(1);

    Element element;
    // Comes before the checks of the code, so an element cut off within its tag is reported as cut
    // short even if its type is reserved.
    if (!readTag(form, element.Tag)) return ErrCutShort;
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
    // Counted once the element has been read. The matching End lowers the depth again, and the
    // caller sees both as elements.
    if (IsContainer(element.Type)) depth++;
    return element;
}

bool Reader::take(uint64_t length, ByteView& into) {
    // The length may come from the message and be as large as 64 bits allow. Comparing it with
    // what is left, without adding to it, cannot overflow.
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
    // Forms 6 and 7 begin with vendor and profile, 2 octets each. What remains after them is the
    // number, 2 or 4 octets, as in the shorter forms.
    if (form >= control::QualifiedTag) {
        const uint32_t vendor = ReadLittle<uint16_t>(octets);
        profile = vendor << 16 | ReadLittle<uint16_t>(octets.subspan(2));
        octets = octets.subspan(4);
    }
    into = {TagKind::Profile, profile, static_cast<uint32_t>(readLittle(octets))};
    return true;
}

bool Reader::readValue(uint8_t code, Element& into) {
    // The low two bits of a number's or text's code choose the width: code 0x05 is Uint with 1 <<
    // 1, so 2 octets follow. For other types this value goes unused.
    const uint64_t width = uint64_t{1} << (code & 3);
    ByteView octets;
    // Clearing the low two bits folds the four widths into one case. Codes of the other types
    // never match a case here: 0x09 becomes 0x08 and 0x17 becomes 0x14.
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
            // The first take reads the length field, the second as many octets as it says. Data is
            // a view, so the input must outlive the element.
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
            // Widening to double is exact, so Put can narrow the number again without loss.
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
        // Just List is left: Next has already dealt with End and refused the codes above it.
        default: into.Type = Type::List; return true;
    }
}

std::string String(Type type) {
    static constexpr std::array<const char*, 12> names{"int",     "uint",   "bool",   "float32",
                                                       "float64", "string", "octets", "null",
                                                       "struct",  "array",  "list",   "end"};
    const auto number = static_cast<uint8_t>(type);
    return number < names.size() ? names[number] : Format("Type({})", number);
}

bool IsContainer(Type type) {
    return type == Type::Struct || type == Type::Array || type == Type::List;
}

std::string Tag::String() const {
    switch (Kind) {
        case TagKind::Anonymous: return "anonymous";
        case TagKind::Context: return Format("{}", Number);
        case TagKind::Profile: break;
    }
    return Format("0x{:08X}::{}", Profile, Number);
}

void Writer::Int(Tag tag, int64_t value) {
    const int width = signedWidthCode(value);
    // The cast keeps two's complement and `little` writes the low octets: -2 becomes the single
    // octet FE.
    if (head(tag, control::Int + width)) little(static_cast<uint64_t>(value), 1 << width);
}

void Writer::Uint(Tag tag, uint64_t value) {
    const int width = widthCode(value);
    // Uint(3, 300) writes 25 03 2C 01: control octet, tag, then the value in 2 octets.
    if (head(tag, control::Uint + width)) little(value, 1 << width);
}

void Writer::Bool(Tag tag, bool value) { head(tag, value ? control::True : control::False); }

void Writer::Float32(Tag tag, float value) {
    if (head(tag, control::Float32)) little(std::bit_cast<uint32_t>(value), 4);
}

void Writer::Float64(Tag tag, double value) {
    if (head(tag, control::Float64)) little(std::bit_cast<uint64_t>(value), 8);
}

void Writer::String(Tag tag, std::string_view text) { sized(tag, control::String, AsBytes(text)); }

void Writer::OctetString(Tag tag, ByteView data) { sized(tag, control::Octets, data); }

void Writer::Null(Tag tag) { head(tag, control::Null); }

void Writer::StartStruct(Tag tag) { start(tag, control::Struct); }

void Writer::StartArray(Tag tag) { start(tag, control::Array); }

void Writer::StartList(Tag tag) { start(tag, control::List); }

void Writer::End() {
    if (failure) return;
    if (open.empty()) return fail(ErrUnbalanced);
    open.pop_back();
    // An end has no tag, so its code alone is the whole control octet.
    octets.push_back(control::End);
}

// Writes an element as Reader::Next returned it. Type::End closes the innermost container, so a
// nested message can be passed on element by element.
void Writer::Put(const Element& element) {
    const Tag tag = element.Tag;
    switch (element.Type) {
        case Type::Int: return Int(tag, element.Int);
        case Type::Uint: return Uint(tag, element.Uint);
        case Type::Bool: return Bool(tag, element.Bool);
        case Type::Float32: return Float32(tag, static_cast<float>(element.Float));
        case Type::Float64: return Float64(tag, element.Float);
        case Type::String: return String(tag, AsText(element.Data));
        case Type::Octets: return OctetString(tag, element.Data);
        case Type::Null: return Null(tag);
        case Type::Struct: return StartStruct(tag);
        case Type::Array: return StartArray(tag);
        case Type::List: return StartList(tag);
        case Type::End: return End();
    }
    // Reached with a number outside the enum, as every named type returns above.
    fail(Error("tlv: cannot write " + tlv::String(element.Type)));
}

// Inserts an encoded element under a new tag. A container brings its own end along, so `open` is
// not touched.
void Writer::Copy(Tag tag, ByteView element) {
    if (failure) return;
    if (const auto single = checkSingle(element); !single) {
        return fail(Detailed(ErrMalformed, single.error().Text()));
    }
    // Reading element[0] relies on the check above, which refuses an empty input. The code is kept
    // as it is, including its width bits.
    if (!head(tag, control::Code(element[0]))) return;
    // Skips the old control octet and tag; value and nested elements follow unchanged.
    Append(octets, element.subspan(1 + control::TagLength(control::Form(element[0]))));
}

Result<Bytes> Writer::Finish() {
    // Leaves an empty writer behind whatever the outcome, ready for another message. An earlier
    // failure takes precedence over containers left open.
    Writer done = std::exchange(*this, {});
    if (done.failure) return *std::move(done.failure);
    if (!done.open.empty()) return ErrUnbalanced;
    return std::move(done.octets);
}

// Writes the control octet and the tag. Returns false when the writer has failed and no value may
// follow.
bool Writer::head(Tag tag, uint8_t code) {
    // The check must come before the first octet is written, so that a refused tag leaves nothing
    // behind in the output.
    if (failure || !check(tag)) return false;
    switch (tag.Kind) {
        case TagKind::Anonymous: octets.push_back(control::Make(control::NoTag, code)); break;
        case TagKind::Context:
            octets.push_back(control::Make(control::ContextTag, code));
            octets.push_back(static_cast<uint8_t>(tag.Number));
            break;
        case TagKind::Profile: profileTag(tag, code);
    }
    return true;
}

void Writer::profileTag(Tag tag, uint8_t code) {
    const bool wide = tag.Number > 0xFFFF;
    const int form = tag.Profile == 0 ? control::CommonTag : control::QualifiedTag;
    // The wide form is one above the narrow one: 2 and 3 for the common profile, 6 and 7
    // otherwise. Tag 0xFFF1DEED::1 on a one-octet Uint gives C4 F1 FF ED DE 01 00.
    octets.push_back(control::Make(form + (wide ? 1 : 0), code));
    if (tag.Profile != 0) {
        little(tag.Profile >> 16, 2);
        little(tag.Profile & 0xFFFF, 2);
    }
    little(tag.Number, wide ? 4 : 2);
}

// Judges the tag by the innermost open container. Structure members need a tag, array members must
// have none, and lists and the top level take either. A context number must fit its single octet,
// and an unknown kind is refused because `head` has no case for it.
bool Writer::check(Tag tag) {
    const auto inside = [&](uint8_t container) {
        return !open.empty() && open.back() == container;
    };
    std::string wrong;
    if (inside(control::Struct) && tag.Kind == TagKind::Anonymous) {
        wrong = "anonymous structure member";
    } else if (inside(control::Array) && tag.Kind != TagKind::Anonymous) {
        wrong = Format("array member tagged {}", tag.String());
    } else if (tag.Kind == TagKind::Context && tag.Number > 0xFF) {
        wrong = Format("context tag {}", tag.Number);
    } else if (tag.Kind > TagKind::Profile) {
        wrong = Format("unknown tag kind {}", static_cast<uint8_t>(tag.Kind));
    }
    if (!wrong.empty()) fail(Detailed(ErrTagNotAllowed, wrong));
    return wrong.empty();
}

void Writer::sized(Tag tag, uint8_t code, ByteView data) {
    // The width is that of the length, not of the data: a text of 300 octets uses code 0x0D and
    // the length 2C 01.
    const int width = widthCode(data.size());
    if (!head(tag, code + width)) return;
    little(data.size(), 1 << width);
    Append(octets, data);
}

void Writer::start(Tag tag, uint8_t code) {
    // Pushed after `head`, so the container's own tag is checked against the container around it.
    // A refused start opens nothing.
    if (head(tag, code)) open.push_back(code);
}

void Writer::little(uint64_t value, int width) {
    // Left uninitialised, as just the first `width` octets are filled and appended. The width must
    // not exceed 8.
    std::array<uint8_t, 8> into;
    for (int i = 0; i < width; i++) into[i] = static_cast<uint8_t>(value >> (8 * i));
    octets.insert(octets.end(), into.begin(), into.begin() + width);
}

void Writer::fail(Error error) {
    // Later failures are dropped, so Finish reports the first cause.
    if (!failure) failure = std::move(error);
}

}  // namespace tarnwel::tlv
