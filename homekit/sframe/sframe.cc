/*
 * Encrypts and decrypts SFrame frames: a header with key ID and counter, the encrypted text, and a
 * tag. NewKey looks up the suite, and the Key derives its cipher key and salt once. Seal and Open
 * then get the nonce from salt and counter and authenticate header and metadata along with the
 * text. Counters come from the caller, who must not repeat one under the same key.
 */
#include "homekit/sframe/sframe.h"

#include "base/cursor.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sframe {

struct params {
    enum class mode : uint8_t { CtrHmac, Gcm };
    enum class hash : uint8_t { Sha256, Sha512 };

    Suite Number;
    mode Mode;
    hash Hash;
    size_t KeySize;
    size_t AesKeySize;  // the rest of the key is for the HMAC
    size_t TagSize;
};

namespace {

using mode = params::mode;
using hash = params::hash;

// In the CTR rows the key is split: 48 is 16 for AES and 32 for the HMAC, 96 is 32 and 64. The GCM
// rows give all of it to AES. Each Key keeps a pointer to its row.
constexpr params suites[] = {
    {Suite::Aes128CtrSha256Tag80, mode::CtrHmac, hash::Sha256, 48, 16, 10},
    {Suite::Aes128CtrSha256Tag64, mode::CtrHmac, hash::Sha256, 48, 16, 8},
    {Suite::Aes128CtrSha256Tag32, mode::CtrHmac, hash::Sha256, 48, 16, 4},
    {Suite::Aes128GcmSha256, mode::Gcm, hash::Sha256, 16, 16, 16},
    {Suite::Aes256GcmSha512, mode::Gcm, hash::Sha512, 32, 32, 16},
    {Suite::Aes256CtrSha512Tag80, mode::CtrHmac, hash::Sha512, 96, 32, 10},
    {Suite::Aes256CtrSha512Tag64, mode::CtrHmac, hash::Sha512, 96, 32, 8},
    {Suite::Aes256CtrSha512Tag32, mode::CtrHmac, hash::Sha512, 96, 32, 4},
};

constexpr size_t nonceSize = 12;
constexpr size_t counterBlockSize = 16;
constexpr size_t streamKeySize = 64;

// The two halves of a header's first octet: each has a flag, and a number or a length.
constexpr unsigned extended = 0x8;
constexpr unsigned valueBits = 0x7;

// Returns the half octet for `number`, and appends the number if it doesn't fit.
unsigned appendField(Bytes& header, uint64_t number) {
    // Numbers up to 7 fit. A larger one follows in as few octets as it needs, high first, and the
    // half holds the flag and the length less one: 300 appends 01 2C and returns 0x9.
    if (number <= valueBits) return static_cast<unsigned>(number);
    // The loop tests the length first, because shifting a 64-bit number by 64 is undefined.
    unsigned length = 1;
    while (length < sizeof number && number >> (8 * length) != 0) length++;
    for (unsigned i = length; i-- > 0;) header.push_back(static_cast<uint8_t>(number >> (8 * i)));
    return extended | (length - 1);
}

uint64_t readField(Cursor& in, unsigned half) {
    if ((half & extended) == 0) return half & valueBits;
    uint64_t number = 0;
    // Too few octets aren't reported here; ParseHeader asks the cursor after both fields.
    for (const uint8_t octet : in.Take((half & valueBits) + 1)) number = number << 8 | octet;
    return number;
}

// Section 4.4.2.
Bytes derive(const params& p, ByteView baseKey, std::string_view label, uint64_t kid, size_t size) {
    // The label, 8 octets of key ID and 2 of suite number, so that every such combination gives
    // its own key. Changing a width or the order would break agreement with the other side.
    Bytes info = Copy(AsBytes(label));
    AppendBig(info, kid);
    AppendBig(info, static_cast<uint16_t>(p.Number));
    const auto hkdf = p.Hash == hash::Sha256 ? crypto::HkdfSha256 : crypto::HkdfSha512;
    return hkdf(baseKey, /*salt=*/{}, info, size);
}

// AES-CTR with HMAC as one authenticated cipher (section 4.5.1).

Result<Bytes> applyCtr(const params& p, ByteView key, ByteView nonce, ByteView text) {
    Bytes start = Copy(nonce);
    // Fills up with four zero octets, so the block counter starts at 0. In CTR mode the same call
    // encrypts and decrypts.
    start.resize(counterBlockSize);
    return crypto::AesCtr(key.first(p.AesKeySize), start, text);
}

Bytes ctrTag(const params& p, ByteView key, ByteView nonce, ByteView encrypted, ByteView aad) {
    Bytes lengths;
    // Each length takes 8 octets. Without them, octets could move between `aad` and `encrypted`
    // without changing the tag.
    for (const size_t n : {aad.size(), encrypted.size(), p.TagSize})
        AppendBig<uint64_t>(lengths, n);
    const auto macKey = key.subspan(p.AesKeySize);
    const std::initializer_list<ByteView> parts = {lengths, nonce, aad, encrypted};
    Bytes tag = p.Hash == hash::Sha256 ? Copy(crypto::HmacSha256(macKey, parts))
                                       : Copy(crypto::HmacSha512(macKey, parts));
    // Cuts the HMAC to its first octets, for example 32 to 10.
    tag.resize(p.TagSize);
    return tag;
}

Result<Bytes> openCtr(const params& p, ByteView key, ByteView nonce, ByteView sealed,
                      ByteView aad) {
    // Without this check the subtraction below would wrap around.
    if (sealed.size() < p.TagSize) return ErrNotAuthentic;
    const auto encrypted = sealed.first(sealed.size() - p.TagSize);
    // The tag is checked before anything is decrypted, so unauthentic text never reaches the
    // caller.
    if (!crypto::SameSecret(ctrTag(p, key, nonce, encrypted, aad), sealed.last(p.TagSize))) {
        return ErrNotAuthentic;
    }
    return applyCtr(p, key, nonce, encrypted);
}

Bytes additionalData(ByteView header, ByteView metadata) {
    Bytes aad = Copy(header);
    Append(aad, metadata);
    return aad;
}

}  // namespace

Bytes Header(uint64_t kid, uint64_t counter) {
    // The first octet is reserved now and filled in last, when both halves are known. Key ID 5 and
    // counter 300 give 59 01 2C.
    Bytes header(1);
    const unsigned high = appendField(header, kid);
    const unsigned low = appendField(header, counter);
    header[0] = static_cast<uint8_t>(high << 4 | low);
    return header;
}

Result<ParsedHeader> ParseHeader(ByteView frame) {
    Cursor in(frame);
    const unsigned config = in.Octet();
    const uint64_t kid = readField(in, config >> 4);
    const uint64_t counter = readField(in, config & 0xF);
    if (in.Failed()) return ErrBadHeader;
    // What the cursor has consumed is the header's length: 3 for 59 01 2C.
    return ParsedHeader{kid, counter, frame.size() - in.Left()};
}

Result<Key> NewKey(Suite suite, uint64_t kid, ByteView baseKey) {
    for (const auto& known : suites) {
        if (known.Number == suite) return Key(known, kid, baseKey);
    }
    return ErrUnknownSuite;
}

Key::Key(const params& suite, uint64_t kid, ByteView baseKey)
    : p(&suite),
      kid(kid),
      key(derive(suite, baseKey, "SFrame 1.0 Secret key ", kid, suite.KeySize)),
      salt(derive(suite, baseKey, "SFrame 1.0 Secret salt ", kid, nonceSize)) {}

size_t Key::TagSize() const { return p->TagSize; }

Bytes Key::nonce(uint64_t counter) const {
    // The counter goes into the last 8 octets, its lowest octet at the end; the first 4 stay those
    // of the salt. For 300 the last two are mixed with 01 and 2C.
    Bytes mixed = salt;
    for (size_t i = 0; i < sizeof counter; i++) {
        mixed[nonceSize - 1 - i] ^= static_cast<uint8_t>(counter >> (8 * i));
    }
    return mixed;
}

// The ciphers refuse only wrong key lengths, which the table excludes, and texts over 1 GiB.
Bytes Key::Seal(uint64_t counter, ByteView metadata, ByteView plain) const {
    Bytes frame = Header(kid, counter);
    // Taken while `frame` holds just the header, before the text is appended.
    const Bytes aad = additionalData(frame, metadata);
    const Bytes once = nonce(counter);
    frame.reserve(frame.size() + plain.size() + p->TagSize);
    if (p->Mode == mode::Gcm) {
        Append(frame, crypto::SealGcm(key, once, plain, aad).value());
    } else {
        const Bytes encrypted = applyCtr(*p, key, once, plain).value();
        Append(frame, encrypted);
        Append(frame, ctrTag(*p, key, once, encrypted, aad));
    }
    return frame;
}

Result<Bytes> Key::Open(ByteView metadata, ByteView frame) const {
    TRY(const auto header, ParseHeader(frame));
    // Another key ID has an error of its own, so a caller can tell a wrong key from a damaged
    // frame.
    if (header.KID != kid) return ErrWrongKeyID;
    // Uses the header octets as received, not rebuilt ones, so any change to them fails
    // authentication.
    const Bytes aad = additionalData(frame.first(header.Length), metadata);
    const Bytes once = nonce(header.Counter);
    const auto sealed = frame.subspan(header.Length);
    auto plain = p->Mode == mode::Gcm ? crypto::OpenGcm(key, once, sealed, aad)
                                      : openCtr(*p, key, once, sealed, aad);
    if (!plain) return ErrNotAuthentic;
    return plain;
}

Bytes StreamBaseKey(ByteView sessionKey, uint32_t ssrc) {
    Bytes salt;
    // The SSRC is the salt, as 4 octets, high first. Each stream thus gets its own key from one
    // session key, and streams may use the same counters.
    AppendBig(salt, ssrc);
    return crypto::HkdfSha512(sessionKey, salt, AsBytes("SFrame 1.0 RTP Stream"), streamKeySize);
}

}  // namespace tarnwel::sframe
