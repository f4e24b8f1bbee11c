/*
 * Reads and writes STUN messages. Message::Parse checks the form and the fingerprint, and notes
 * which octets the signature covers; SignedWith and the lookups then work on just those octets, so
 * the caller must keep them alive. Writer starts with a header whose length is 0 and appends
 * attributes, and Finish adds the signature and the fingerprint, in that order. Parsing doesn't
 * check the signature: that needs a key and a call of SignedWith.
 */
#include "media/stun/message.h"

#include <algorithm>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

//     00 method and class(14)   octets of attributes(16)   cookie(32)   transaction(96)
//     attribute:   type(16)   length(16)   value, padded to whole words

namespace tarnwel::stun {
namespace {

constexpr uint32_t magicCookie = 0x2112a442;
constexpr uint32_t fingerprintMask = 0x5354554e;
constexpr size_t cookieOffset = 4;
constexpr size_t attributeHeadSize = 4;
constexpr size_t signatureSize = 20;
constexpr size_t fingerprintSize = 4;
constexpr uint8_t familyIPv4 = 1;
constexpr uint8_t familyIPv6 = 2;

// The unsigned negation wraps around, which keeps the remainder right: 9 gives 3, and 8 gives 0.
size_t padding(size_t length) { return -length % 4; }

struct field {
    Attribute type;
    ByteView value;
};

field readField(Cursor& in) {
    // Braces evaluate from left to right, so the type is read before the length. The value
    // excludes its padding.
    const field read{static_cast<Attribute>(in.Big<uint16_t>()), in.Take(in.Big<uint16_t>())};
    in.Skip(padding(read.value.size()));
    return read;
}

void setLength(std::span<uint8_t> header, size_t messageSize) {
    header[2] = static_cast<uint8_t>((messageSize - HeaderSize) >> 8);
    header[3] = static_cast<uint8_t>(messageSize - HeaderSize);
}

// The signature is made as if the message ended with it (section 14.5).
crypto::Sha1Sum signatureOf(ByteView covered, ByteView key) {
    Bytes header = Copy(covered.first(HeaderSize));
    // The header's own length also counts what follows the signature. With 76 octets covered, the
    // length must be 76 + 24 - 20 = 80, even if a fingerprint made it 88.
    setLength(header, covered.size() + attributeHeadSize + signatureSize);
    return crypto::HmacSha1(key, {header, covered.subspan(HeaderSize)});
}

// Addresses are XORed with the cookie and the transaction ID, so that no router rewrites them.
Bytes masked(ByteView value, ByteView header) {
    Bytes result = Copy(value);
    // Four octets of IPv4 use just the cookie; sixteen of IPv6 go on into the transaction ID. A
    // longer value would run past the header. Masking twice gives the value back, so reading and
    // writing share this.
    for (size_t i = 0; i < result.size(); i++) result[i] ^= header[cookieOffset + i];
    return result;
}

// The shift binds tighter than the XOR, so the mask is 0x2112: 0xa147 becomes 0x8055, port 32853.
uint16_t maskedPort(uint16_t port) { return static_cast<uint16_t>(port ^ magicCookie >> 16); }

}  // namespace

TransactionID NewTransactionID(crypto::Random& random) {
    TransactionID id;
    random.Fill(id);
    return id;
}

Result<Message> Message::Parse(ByteView octets) {
    Cursor in(octets);
    const auto type = in.Big<uint16_t>();
    const auto length = in.Big<uint16_t>();
    const auto cookie = in.Big<uint32_t>();
    Message message;
    std::ranges::copy(in.Take(message.ID.size()), message.ID.begin());
    // The length must match what is left exactly, so a cut message and one with extra octets are
    // both refused.
    if (in.Failed() || type >> 14 != 0 || cookie != magicCookie || length != in.Left()) {
        return ErrMalformed;
    }
    // The two bits of the class are among the bits of the method: mmmmm c mmm c mmmm.
    message.Class = static_cast<stun::Class>((type >> 7 & 2) | (type >> 4 & 1));
    // Type 0x0101, for example, gives class 2, Success, and method 1, Binding.
    message.Method =
        static_cast<stun::Method>((type >> 2 & 0xf80) | (type >> 1 & 0x70) | (type & 0xf));
    message.covered = octets;
    while (!in.AtEnd()) {
        // Taken before the attribute is read, because signature and checksum both cover the
        // message up to their own attribute.
        const auto before = octets.first(octets.size() - in.Left());
        const auto [attribute, value] = readField(in);
        if (attribute == Attribute::MessageIntegrity && message.signature.empty()) {
            if (value.size() != signatureSize) return ErrMalformed;
            message.covered = before;
            message.signature = value;
        } else if (attribute == Attribute::Fingerprint) {
            // The fingerprint must come last. Its checksum includes the header with the final
            // length, which already counts the fingerprint.
            if (value.size() != fingerprintSize || !in.AtEnd() ||
                ReadBig<uint32_t>(value) != (crypto::Crc32(before) ^ fingerprintMask)) {
                return ErrMalformed;
            }
        }
    }
    if (in.Failed()) return ErrMalformed;
    return message;
}

bool Message::SignedWith(ByteView key) const {
    return crypto::SameSecret(signature, signatureOf(covered, key));
}

std::optional<ByteView> Message::Find(Attribute attribute) const {
    for (Cursor in(covered.subspan(HeaderSize)); !in.AtEnd();) {
        if (const auto read = readField(in); read.type == attribute) return read.value;
    }
    return std::nullopt;
}

std::string_view Message::Text(Attribute attribute) const {
    return AsText(Find(attribute).value_or(ByteView()));
}

std::optional<net::Endpoint> Message::Address(Attribute attribute) const {
    Cursor in(Find(attribute).value_or(ByteView()));
    in.Skip(1);
    const auto family = in.Octet();
    const auto port = in.Big<uint16_t>();
    // The size must fit the family, which also keeps masked within the header. A missing attribute
    // leaves nothing to read and ends here too.
    if (!(family == familyIPv4 && in.Left() == 4) && !(family == familyIPv6 && in.Left() == 16)) {
        return std::nullopt;
    }
    return net::Endpoint{net::Address::FromOctets(masked(in.Rest(), covered)), maskedPort(port)};
}

int Message::ErrorCode() const {
    Cursor in(Find(Attribute::ErrorCode).value_or(ByteView()));
    const auto word = in.Big<uint32_t>();
    // The hundreds are in three bits of the third octet and the rest in the fourth: 4 and 38 make
    // 438.
    return static_cast<int>((word >> 8 & 7) * 100 + (word & 0xff));
}

Writer::Writer(Method method, Class kind, const TransactionID& id) {
    const auto m = static_cast<unsigned>(method);
    const auto c = static_cast<unsigned>(kind);
    // The reverse of the split in Parse: Allocate (3) with Failure (3) becomes 0x0113.
    AppendBig(octets, static_cast<uint16_t>((m & 0xf80) << 2 | (c & 2) << 7 | (m & 0x70) << 1 |
                                            (c & 1) << 4 | (m & 0xf)));
    AppendBig(octets, uint16_t{0});
    AppendBig(octets, magicCookie);
    Append(octets, id);
}

Writer& Writer::Add(Attribute attribute, ByteView value) {
    AppendBig(octets, static_cast<uint16_t>(attribute));
    // The length leaves out the padding: a value of 9 octets says 9 but takes up 12.
    AppendBig(octets, static_cast<uint16_t>(value.size()));
    Append(octets, value);
    octets.resize(octets.size() + padding(value.size()));
    return *this;
}

Writer& Writer::AddAddress(Attribute attribute, const net::Endpoint& address) {
    Bytes value{0, address.Host.Is4() ? familyIPv4 : familyIPv6};
    AppendBig(value, maskedPort(address.Port));
    // The constructor has already written the cookie and the ID, so octets can serve as the mask.
    Append(value, masked(address.Host.Octets(), octets));
    return Add(attribute, value);
}

Writer& Writer::AddError(int code, std::string_view reason) {
    Bytes value{0, 0, static_cast<uint8_t>(code / 100), static_cast<uint8_t>(code % 100)};
    Append(value, AsBytes(reason));
    return Add(Attribute::ErrorCode, value);
}

Bytes Writer::Finish(ByteView key) {
    if (!key.empty()) Add(Attribute::MessageIntegrity, signatureOf(octets, key));
    // The length has to count the fingerprint before the checksum is made, as Parse computes it
    // over the finished header.
    setLength(octets, octets.size() + attributeHeadSize + fingerprintSize);
    AddNumber(Attribute::Fingerprint, crypto::Crc32(octets) ^ fingerprintMask);
    // The octets are moved out, so a Writer is used up after this.
    return std::move(octets);
}

Bytes LongTermKey(std::string_view username, std::string_view realm, std::string_view password) {
    return Copy(crypto::Md5(AsBytes(Format("{}:{}:{}", username, realm, password))));
}

}  // namespace tarnwel::stun
