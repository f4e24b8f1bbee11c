#include "platform/protobuf/protobuf.h"

#include <algorithm>

namespace tarnwel::protobuf {
namespace {

constexpr size_t maxFields = 10'000;
constexpr int wireBits = 3;
constexpr uint8_t more = 0x80;  // set in every octet of a varint except the last

Field takeField(Cursor& in) {
    const auto tag = TakeVarint(in);
    Field field{.Number = tag >> wireBits, .Wire = static_cast<Wire>(tag % (1 << wireBits))};
    switch (field.Wire) {
        case Wire::Varint: field.Value = TakeVarint(in); break;
        case Wire::Fixed64: field.Value = in.Little<uint64_t>(); break;
        case Wire::Delimited: field.Octets = in.Take(TakeVarint(in)); break;
        case Wire::Fixed32: field.Value = in.Little<uint32_t>(); break;
        default: in.Fail();
    }
    return field;
}

}  // namespace

void AppendVarint(Bytes& to, uint64_t value) {
    for (; value >= more; value >>= 7) to.push_back(static_cast<uint8_t>(value | more));
    to.push_back(static_cast<uint8_t>(value));
}

uint64_t TakeVarint(Cursor& in) {
    uint64_t value = 0;
    for (int shift = 0; shift < 64; shift += 7) {
        const uint64_t octet = in.Octet();
        if (shift == 63 && octet > 1) break;
        value |= (octet % more) << shift;
        if (octet < more) return value;
    }
    in.Fail();
    return 0;
}

Result<Message> Message::Parse(ByteView octets) {
    Message message;
    Cursor in(octets);
    while (!in.AtEnd()) {
        message.fields.push_back(takeField(in));
        if (in.Failed() || message.fields.size() > maxFields) return ErrMalformed;
    }
    return message;
}

Field Message::last(uint64_t number, Wire wire) const {
    Field found;
    for (const auto& field : fields) {
        if (field.Number == number && field.Wire == wire) found = field;
    }
    return found;
}

bool Message::Has(uint64_t number, Wire wire) const {
    return std::ranges::any_of(
        fields, [&](const Field& field) { return field.Number == number && field.Wire == wire; });
}

uint64_t Message::Varint(uint64_t number) const { return last(number, Wire::Varint).Value; }
uint64_t Message::Fixed64(uint64_t number) const { return last(number, Wire::Fixed64).Value; }
ByteView Message::Octets(uint64_t number) const { return last(number, Wire::Delimited).Octets; }

std::vector<ByteView> Message::Repeated(uint64_t number) const {
    std::vector<ByteView> all;
    for (const auto& field : fields) {
        if (field.Number == number && field.Wire == Wire::Delimited) all.push_back(field.Octets);
    }
    return all;
}

void Writer::tag(uint64_t number, Wire wire) {
    AppendVarint(octets, number << wireBits | static_cast<uint64_t>(wire));
}

Writer& Writer::Varint(uint64_t number, uint64_t value) {
    tag(number, Wire::Varint);
    AppendVarint(octets, value);
    return *this;
}

Writer& Writer::Fixed64(uint64_t number, uint64_t value) {
    tag(number, Wire::Fixed64);
    AppendLittle(octets, value);
    return *this;
}

Writer& Writer::Text(uint64_t number, std::string_view text) {
    tag(number, Wire::Delimited);
    AppendVarint(octets, text.size());
    Append(octets, AsBytes(text));
    return *this;
}

Writer& Writer::Inner(uint64_t number, const Writer& inner) {
    return Text(number, AsText(inner.octets));
}

}  // namespace tarnwel::protobuf
