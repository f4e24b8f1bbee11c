#include "matter/tlv/writer.h"

#include <array>
#include <bit>
#include <utility>

#include "base/text.h"
#include "matter/tlv/reader.h"

namespace tarnwel::tlv {

namespace {

// What is added to an element's code for the width of its value or length: 0 to 3 for 1 to 8
// octets.
int widthCode(uint64_t value) {
    if (value <= 0xFF) return 0;
    if (value <= 0xFFFF) return 1;
    return value <= 0xFFFFFFFF ? 2 : 3;
}

// The smallest width in which `value` keeps its sign.
int signedWidthCode(int64_t value) {
    const auto magnitude = static_cast<uint64_t>(value < 0 ? ~value : value);
    return widthCode(magnitude << 1);
}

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
    if (head(tag, 0x00 + width)) little(static_cast<uint64_t>(value), 1 << width);
}

void Writer::Uint(Tag tag, uint64_t value) {
    const int width = widthCode(value);
    if (head(tag, 0x04 + width)) little(value, 1 << width);
}

void Writer::Bool(Tag tag, bool value) { head(tag, value ? 0x09 : 0x08); }

void Writer::Float32(Tag tag, float value) {
    if (head(tag, 0x0A)) little(std::bit_cast<uint32_t>(value), 4);
}

void Writer::Float64(Tag tag, double value) {
    if (head(tag, 0x0B)) little(std::bit_cast<uint64_t>(value), 8);
}

void Writer::String(Tag tag, std::string_view text) { sized(tag, 0x0C, AsBytes(text)); }

void Writer::OctetString(Tag tag, ByteView data) { sized(tag, 0x10, data); }

void Writer::Null(Tag tag) { head(tag, 0x14); }

void Writer::StartStruct(Tag tag) { start(tag, Type::Struct); }

void Writer::StartArray(Tag tag) { start(tag, Type::Array); }

void Writer::StartList(Tag tag) { start(tag, Type::List); }

void Writer::End() {
    if (failure) return;
    if (open.empty()) return fail(ErrUnbalanced);
    open.pop_back();
    octets.push_back(0x18);
}

void Writer::Copy(Tag tag, ByteView element) {
    if (failure) return;
    if (const auto single = checkSingle(element); !single) {
        return fail(Detailed(ErrMalformed, single.error().Text()));
    }
    static constexpr std::array<uint8_t, 8> tagLengths{0, 1, 2, 4, 2, 4, 6, 8};
    if (head(tag, element[0] & 0x1F))
        Append(octets, element.subspan(1 + tagLengths[element[0] >> 5]));
}

Result<Bytes> Writer::Finish() {
    Writer done = std::exchange(*this, {});
    if (done.failure) return *std::move(done.failure);
    if (!done.open.empty()) return ErrUnbalanced;
    return std::move(done.octets);
}

// The control octet and the tag; false when nothing was written and no value may follow.
bool Writer::head(Tag tag, uint8_t code) {
    if (failure || !check(tag)) return false;
    const auto control = [&](int form) {
        octets.push_back(static_cast<uint8_t>(code | form << 5));
    };
    const bool wide = tag.Number > 0xFFFF;
    switch (tag.Kind) {
        case TagKind::Anonymous: octets.push_back(code); break;
        case TagKind::Context:
            control(1);
            octets.push_back(static_cast<uint8_t>(tag.Number));
            break;
        case TagKind::Profile:
            control((tag.Profile == 0 ? 2 : 6) + (wide ? 1 : 0));
            if (tag.Profile != 0) {
                little(tag.Profile >> 16, 2);
                little(tag.Profile & 0xFFFF, 2);
            }
            little(tag.Number, wide ? 4 : 2);
    }
    return true;
}

bool Writer::check(Tag tag) {
    std::string wrong;
    if (!open.empty() && open.back() == Type::Struct && tag.Kind == TagKind::Anonymous) {
        wrong = "anonymous structure member";
    } else if (!open.empty() && open.back() == Type::Array && tag.Kind != TagKind::Anonymous) {
        wrong = Format("array member tagged {}", tag.String());
    } else if (tag.Kind == TagKind::Context && tag.Number > 0xFF) {
        wrong = Format("context tag {}", tag.Number);
    }
    if (!wrong.empty()) fail(Detailed(ErrTagNotAllowed, wrong));
    return wrong.empty();
}

void Writer::sized(Tag tag, uint8_t code, ByteView data) {
    const int width = widthCode(data.size());
    if (!head(tag, code + width)) return;
    little(data.size(), 1 << width);
    Append(octets, data);
}

void Writer::start(Tag tag, Type type) {
    static_assert(static_cast<int>(Type::List) - static_cast<int>(Type::Struct) == 2);
    const int which = static_cast<int>(type) - static_cast<int>(Type::Struct);
    if (head(tag, 0x15 + which)) open.push_back(type);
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
