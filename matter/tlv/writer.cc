/*
 * Turns typed values into TLV octets. The value methods go through `head`, which refuses
 * everything after a failure, checks the tag against the innermost container, and only then writes
 * the control octet and the tag. The value follows, low octet first, so a refused element leaves
 * no octets behind. Open containers are a stack in `open`: `start` pushes the code, `End` pops it,
 * and `Finish` wants the stack empty.
 */
#include "matter/tlv/writer.h"

#include <array>
#include <bit>
#include <utility>

#include "base/text.h"
#include "matter/tlv/control.h"
#include "matter/tlv/reader.h"

namespace tarnwel::tlv {

namespace {

// Gives the number to add to an element's code for the width of its value or length: 0 to 3 for 1,
// 2, 4 or 8 octets.
int widthCode(uint64_t value) {
    if (value <= 0xFF) return 0;
    if (value <= 0xFFFF) return 1;
    return value <= 0xFFFFFFFF ? 2 : 3;
}

// The smallest width that keeps the value and its sign.
int signedWidthCode(int64_t value) {
    const auto magnitude = static_cast<uint64_t>(value < 0 ? ~value : value);
    // The shift makes room for the sign bit. 127 gives 254 and fits one octet, 128 gives 256 and
    // takes two. -128 is first flipped to 127, so it also fits one.
    return widthCode(magnitude << 1);
}

// Reads one whole element. If the first Next enters a container, the loop goes on until its end
// brings the depth back to 0; a plain value takes a single pass.
Result<void> checkSingle(ByteView octets) {
    Reader reader(octets);
    do {
        TRY(reader.Next());
    } while (reader.Depth() > 0);
    if (!reader.AtEnd()) return Error("data after the element");
    return {};
}

}  // namespace

void Writer::Int(Tag tag, int64_t value) {
    const int width = signedWidthCode(value);
    // Two's complement lets the high octets be dropped: -2 is written as the single octet FE.
    if (head(tag, control::Int + width)) little(static_cast<uint64_t>(value), 1 << width);
}

void Writer::Uint(Tag tag, uint64_t value) {
    const int width = widthCode(value);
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
    octets.push_back(control::End);
}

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
    fail(Error("tlv: cannot write " + tlv::String(element.Type)));
}

void Writer::Copy(Tag tag, ByteView element) {
    if (failure) return;
    // Must come before the reads of element[0], which need at least one octet.
    if (const auto single = checkSingle(element); !single) {
        return fail(Detailed(ErrMalformed, single.error().Text()));
    }
    // Uses `head` and not `start`, because a copied container brings its own end and must not stay
    // in `open`.
    if (!head(tag, control::Code(element[0]))) return;
    // Skips the old control octet and tag. Length, value and members follow unchanged, and the
    // code kept from the old control octet still gives their width.
    Append(octets, element.subspan(1 + control::TagLength(control::Form(element[0]))));
}

Result<Bytes> Writer::Finish() {
    // Leaves a fresh writer behind on every path, so it can be used again even after a failure.
    Writer done = std::exchange(*this, {});
    if (done.failure) return *std::move(done.failure);
    if (!done.open.empty()) return ErrUnbalanced;
    return std::move(done.octets);
}

// Writes the control octet and the tag. Returns false when the writer has failed and no value may
// follow.
bool Writer::head(Tag tag, uint8_t code) {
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
    octets.push_back(control::Make(form + (wide ? 1 : 0), code));
    if (tag.Profile != 0) {
        // Profile 0xFFF10001 with number 1 gives F1 FF, then 01 00, then the number as 01 00.
        little(tag.Profile >> 16, 2);
        little(tag.Profile & 0xFFFF, 2);
    }
    little(tag.Number, wide ? 4 : 2);
}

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
        // The number would not fit the single octet that `head` writes for it.
        wrong = Format("context tag {}", tag.Number);
    } else if (tag.Kind > TagKind::Profile) {
        // `head` has no case for such a kind and would let a value follow without a control octet.
        wrong = Format("unknown tag kind {}", static_cast<uint8_t>(tag.Kind));
    }
    if (!wrong.empty()) fail(Detailed(ErrTagNotAllowed, wrong));
    return wrong.empty();
}

void Writer::sized(Tag tag, uint8_t code, ByteView data) {
    // 300 octets of data need a two-octet length, 2C 01, and a code raised by 1.
    const int width = widthCode(data.size());
    if (!head(tag, code + width)) return;
    little(data.size(), 1 << width);
    Append(octets, data);
}

void Writer::start(Tag tag, uint8_t code) {
    if (head(tag, code)) open.push_back(code);
}

void Writer::little(uint64_t value, int width) {
    std::array<uint8_t, 8> into;
    for (int i = 0; i < width; i++) into[i] = static_cast<uint8_t>(value >> (8 * i));
    octets.insert(octets.end(), into.begin(), into.begin() + width);
}

void Writer::fail(Error error) {
    if (!failure) failure = std::move(error);
}

}  // namespace tarnwel::tlv
