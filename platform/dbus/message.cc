/*
 * Turns messages into octets and back. Both ways go through one table of header fields, which
 * links each code and type to a member of Message, while the encoder and decoder handle the values
 * themselves. A reader calls MessageSize on the fixed header to learn how much to fetch, then
 * Decode on the whole. Encode writes little-endian only; reading follows the order named in the
 * first octet.
 */
#include "platform/dbus/message.h"

#include "base/text.h"
#include "platform/dbus/wire.h"

namespace tarnwel::dbus {
namespace {

constexpr uint8_t littleEndian = 'l';
constexpr uint8_t bigEndian = 'B';
constexpr uint8_t protocolVersion = 1;
constexpr size_t bodyAlignment = 8;
constexpr std::string_view fieldsType = "a(yv)";

// Offsets in the fixed header.
constexpr size_t bodyLengthAt = 4, serialAt = 8, fieldsAt = 12;

constexpr struct {
    uint8_t code;
    const char* type;
    std::string Message::*text;  // null for the only number
} headerFields[] = {
    {1, "o", &Message::Path},   {2, "s", &Message::Interface},
    {3, "s", &Message::Member}, {4, "s", &Message::ErrorName},
    {5, "u", nullptr},          {6, "s", &Message::Destination},
    {7, "s", &Message::Sender}, {8, "g", &Message::Signature},
};

Value fieldsOf(const Message& message) {
    List fields;
    for (const auto& [code, type, text] : headerFields) {
        // Leaves out what is empty or zero, so a message without a body carries no signature
        // field.
        if (text != nullptr ? (message.*text).empty() : message.ReplySerial == 0) continue;
        const auto content = text != nullptr ? Value(message.*text) : Value(message.ReplySerial);
        fields.emplace_back(List{code, Variant(Signature{type}, content)});
    }
    return Value(std::move(fields));
}

// Ignores unknown fields and those of the wrong type.
void setField(Message& message, const List& field) {
    // The dereferences here and below hold because the fields were decoded as "a(yv)": a byte,
    // then a variant.
    const auto& variant = *field[1].If<Variant>();
    for (const auto& [code, type, text] : headerFields) {
        if (*field[0].If<uint8_t>() != code || variant.Sig.Text != type) continue;
        if (text != nullptr) {
            message.*text = variant.Content->Text();
        } else {
            // Only the "u" entry has no text member, and the type was compared above, so the
            // content is a uint32.
            message.ReplySerial = *variant.Content->If<uint32_t>();
        }
    }
}

uint32_t numberAt(ByteView header, size_t at) {
    return header[0] == bigEndian ? ReadBig<uint32_t>(header.subspan(at))
                                  : ReadLittle<uint32_t>(header.subspan(at));
}

// Encodes from offset 0. The alignment still holds in the message, where the body begins at a
// multiple of 8.
Result<Bytes> encodeBody(const Message& message) {
    TRY(const auto types, splitTypes(message.Signature));
    if (types.size() != message.Body.size()) {
        return Errorf("dbus: signature {} needs {} values, not {}", Quote(message.Signature),
                      types.size(), message.Body.size());
    }
    encoder body;
    for (size_t i = 0; i < types.size(); i++) TRY(body.encode(types[i], message.Body[i]));
    return std::move(body.octets);
}

}  // namespace

Result<Bytes> Encode(const Message& message) {
    // Comes first, because the header states the body's length.
    TRY(const auto body, encodeBody(message));
    encoder out;
    out.octets = {littleEndian, static_cast<uint8_t>(message.Type), message.Flags, protocolVersion};
    AppendLittle(out.octets, static_cast<uint32_t>(body.size()));
    AppendLittle(out.octets, message.Serial);
    // Twelve octets are out by now, so the array's own length lands at `fieldsAt`.
    TRY(out.encode(fieldsType, fieldsOf(message)));
    // This padding isn't part of the fields' length: 34 octets of fields end at 50, and the body
    // begins at 56.
    out.pad(bodyAlignment);
    if (out.octets.size() + body.size() > MaxMessageSize) return errTooLong;
    Append(out.octets, body);
    return std::move(out.octets);
}

Result<size_t> MessageSize(ByteView start) {
    if (start.size() < FixedHeaderSize) return errTooShort;
    if (start[0] != littleEndian && start[0] != bigEndian) return Error("dbus: bad byte order");
    if (start[3] != protocolVersion) return Error("dbus: unknown protocol version");
    // Computed in 64 bits: a length of 4294967289 rounds up to 4294967296, which would be 0 in 32
    // bits and pass the limit. With 34 octets of fields and 16 of body, the size is 16 + 40 + 16 =
    // 72.
    const uint64_t fields = numberAt(start, fieldsAt);
    const uint64_t padded = (fields + bodyAlignment - 1) / bodyAlignment * bodyAlignment;
    const uint64_t size = FixedHeaderSize + padded + numberAt(start, bodyLengthAt);
    if (size > MaxMessageSize) return errTooLong;
    return static_cast<size_t>(size);
}

Result<Message> Decode(ByteView octets) {
    TRY(const size_t size, MessageSize(octets));
    if (octets.size() < size) return errTooShort;
    const bool isBig = octets[0] == bigEndian;
    Message message{
        .Type = MessageType{octets[1]}, .Flags = octets[2], .Serial = numberAt(octets, serialAt)};

    // Starts at offset 12 of the message rather than in a slice of its own, so that alignment
    // counts from the message's beginning.
    decoder header(octets.first(FixedHeaderSize + numberAt(octets, fieldsAt)), isBig, fieldsAt);
    TRY(const auto fields, header.decode(fieldsType));
    for (const auto& field : fields.Items()) setField(message, field.Items());

    // Drops octets after the message, then counts back from its end, which skips the padding
    // between fields and body.
    decoder body(octets.first(size).last(numberAt(octets, bodyLengthAt)), isBig);
    // Only possible now, as the signature is itself one of the fields.
    TRY(const auto types, splitTypes(message.Signature));
    for (const auto type : types) {
        TRY(auto value, body.decode(type));
        message.Body.push_back(std::move(value));
    }
    return message;
}

}  // namespace tarnwel::dbus
