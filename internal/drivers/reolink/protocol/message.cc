/*
 * Turns octets from a camera into messages and requests into octets, and takes video or pictures
 * out of replies. ParseMessage checks the header, splits the body and tries to decipher its first
 * part as XML, first with the session's cipher and then with the older one. The second part stays
 * as received until `binaryData::data` works out whether it is enciphered. That class remembers
 * its finding between calls, so one object must see the replies of a series in order.
 */
#include "internal/drivers/reolink/protocol/message.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"

namespace tarnwel::reolink::protocol {
namespace {

constexpr uint32_t magic = 0x0ABCDEF0;
constexpr uint32_t reversedMagic = 0x0FEDCBA0;  // some cameras begin pictures with it
constexpr size_t legacyHeaderSize = 20;
constexpr size_t headerSize = 24;

// Constants of the protocol, the same in every camera.
constexpr uint8_t xorKey[] = {0x1F, 0x2D, 0x3C, 0x4B, 0x5A, 0x69, 0x78, 0xFF};
// Every part starts from this same vector, so each can be deciphered without those before it.
constexpr std::string_view aesVector = "0123456789abcdef";

// The legacy classes have these instead of a status. Every other one means AES.
namespace marker {
constexpr uint16_t Offer = 0xDC12;
constexpr uint16_t None = 0xDD00, Xor = 0xDD01;
}  // namespace marker

bool isLegacy(Class kind) { return kind == Class::Legacy || kind == Class::LegacyReply; }

CipherKind chosenBy(uint16_t marker) {
    if (marker == marker::None) return CipherKind::None;
    return marker == marker::Xor ? CipherKind::Xor : CipherKind::Aes;
}

// Returns the deciphered part if it is XML, else nothing. Deciphers the rest only if the first
// block looks like XML, because most parts are video.
std::string xmlOf(ByteView part, uint8_t channel, const Cipher& cipher) {
    constexpr std::string_view start = "<?xml";
    // The first five characters after any line feeds. If there is nothing else, the search finds
    // no position, and the limit makes the result empty.
    const auto opening = [&](const Bytes& plain) {
        const auto text = AsText(plain);
        return text.substr(std::min(text.find_first_not_of('\n'), text.size()), start.size());
    };
    const auto block = part.first(std::min(part.size(), crypto::AesBlockSize));
    // The block may hold less than the whole "<?xml", for instance after 13 line feeds, so a
    // beginning of it is enough here. The full text is compared after everything is deciphered.
    if (!start.starts_with(opening(cipher.Decipher(block, channel)))) return "";
    const Bytes plain = cipher.Decipher(part, channel);
    return opening(plain) == start ? std::string(AsText(plain)) : "";
}

}  // namespace

Bytes Cipher::Encipher(ByteView plain, uint8_t channel) const {
    if (Kind == CipherKind::Aes) return Encrypt(Key, plain);
    return Kind == CipherKind::Xor ? Xor(plain, channel) : Copy(plain);
}

Bytes Cipher::Decipher(ByteView enciphered, uint8_t channel) const {
    if (Kind == CipherKind::Aes) return Decrypt(Key, enciphered);
    // XOR undoes itself and no cipher changes nothing, so enciphering again is right for both.
    return Encipher(enciphered, channel);
}

// Leaves `into` as it was if the message is incomplete or wrong.
Result<size_t> ParseMessage(ByteView octets, const Cipher& cipher, Message& into) {
    if (octets.size() < legacyHeaderSize) return 0;
    const auto word = [&](size_t at) { return ReadLittle<uint32_t>(octets.subspan(at)); };
    if (word(0) != magic && word(0) != reversedMagic) {
        return Errorf("reolink: not a Baichuan reply ({})", Hex(octets.first(4)));
    }
    // The class lies within the 20 octets that both kinds of header share, so it can be read
    // before the header's size is known.
    const auto kind = static_cast<Class>(ReadLittle<uint16_t>(octets.subspan(18)));
    if (!isLegacy(kind) && kind != Class::Modern && kind != Class::ModernReply) {
        return Error("reolink: unknown message class " + Hex(octets.subspan(18, 2)));
    }
    const uint32_t length = word(8);
    // Comes before the check for completeness, else the caller would go on collecting octets for a
    // length of up to 4 GiB.
    if (length > MaxBodySize) return Errorf("reolink: a {}-byte reply is too big", length);
    const size_t header = isLegacy(kind) ? legacyHeaderSize : headerSize;
    if (octets.size() < header + length) return 0;

    into = {
        .Command = word(4), .ID = word(12), .Class = kind, .Raw = octets.subspan(header, length)};
    const auto statusOrMarker = ReadLittle<uint16_t>(octets.subspan(16));
    auto first = into.Raw;
    if (isLegacy(kind)) {
        into.Chosen = chosenBy(statusOrMarker);
    } else {
        // With a length of 100, an offset of 30 gives parts of 30 and 70 octets. An offset of 0 or
        // 120 makes the whole body the first part.
        const uint32_t offset = word(20) != 0 && word(20) <= length ? word(20) : length;
        into.Status = statusOrMarker;
        into.Payload = into.Raw.subspan(offset);
        first = into.Raw.first(offset);
    }
    into.Deciphered = xmlOf(first, into.Channel(), cipher);
    // Set before the older cipher is tried below, because only XML found with the session's key
    // counts.
    into.Sealed = cipher.Kind == CipherKind::Aes && !into.Deciphered.empty();
    // A camera may answer in the older cipher even after the login.
    if (into.Deciphered.empty()) into.Deciphered = xmlOf(first, into.Channel(), {});
    return header + length;
}

Bytes EncodeMessage(uint32_t command, uint32_t id, Class kind, ByteView extension,
                    ByteView payload) {
    Bytes message;
    message.reserve(headerSize + extension.size() + payload.size());
    AppendLittle(message, magic);
    AppendLittle(message, command);
    AppendLittle(message, static_cast<uint32_t>(extension.size() + payload.size()));
    AppendLittle(message, id);
    AppendLittle(message, isLegacy(kind) ? marker::Offer : status::None);
    AppendLittle(message, static_cast<uint16_t>(kind));
    if (!isLegacy(kind)) AppendLittle(message, static_cast<uint32_t>(extension.size()));
    Append(message, extension);
    Append(message, payload);
    return message;
}

ByteView binaryData::data(const Message& message) {
    const bool split = !message.Payload.empty();
    if (!split && Trim(message.Deciphered).starts_with("<?xml")) return {};  // only a document
    const ByteView content = split ? message.Payload : message.Raw;
    if (content.empty()) return content;

    if (split) {
        // An explicit length goes before any guess and leaves `found` alone. For 20 of 77 octets,
        // the first 20 are deciphered and the other 57 appended as they are. The limit is applied
        // in 64 bits, before the number is narrowed.
        const auto length = wideNumber(xmlText(LowerCase(message.Body()), "encryptlen"));
        if (length && *length >= 0) {
            const auto count = static_cast<size_t>(std::min<uint64_t>(*length, content.size()));
            deciphered = session.Decipher(content.first(count), message.Channel());
            Append(deciphered, content.subspan(count));
            return deciphered;
        }
    }
    // Tested only until it is settled, because later replies usually continue a packet or picture
    // and don't begin with anything recognizable.
    if (found == state::Undecided && looksPlain(content)) found = state::Plain;
    if (found == state::Plain) return content;
    deciphered = session.Decipher(content, message.Channel());
    if (found == state::Undecided && looksPlain(deciphered)) found = state::Enciphered;
    // If neither form was recognized, returns the data as received, and the next call tries again.
    return enciphered() ? deciphered : content;
}

// The channel shifts where the key begins and is also mixed into each octet. Channel 250 starts at
// the key's third octet, as 250 % 8 is 2; channel 0 uses the key unchanged.
Bytes Xor(ByteView octets, uint8_t channel) {
    Bytes result = Copy(octets);
    for (size_t i = 0; i < result.size(); i++) {
        result[i] ^= xorKey[(channel + i) % sizeof xorKey] ^ channel;
    }
    return result;
}

// These can only fail for a key of the wrong length, which would be a bug.
Bytes Encrypt(ByteView key, ByteView plain) {
    return crypto::EncryptCfb(key, AsBytes(aesVector), plain).value();
}

Bytes Decrypt(ByteView key, ByteView encrypted) {
    return crypto::DecryptCfb(key, AsBytes(aesVector), encrypted).value();
}

std::string Md5Modern(std::string_view text) {
    return HexUpper(crypto::Md5(AsBytes(text))).substr(0, 31);
}

}  // namespace tarnwel::reolink::protocol
