/*
 * Derives the keys of sessions and groups and uses them to seal and open datagrams. A datagram is
 * a readable header, then the encrypted protocol header and payload, then a tag of 16 octets that
 * also covers the readable header. With privacy, `hide` masks part of that header as the last step
 * of sealing, and opening undoes this first, because decoding, the nonce and the tag all need the
 * plain header.
 */
#include "matter/message/cipher.h"

#include <algorithm>

#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

namespace tarnwel::message {

namespace {

constexpr size_t tagLength = 16;

using nonce = std::array<uint8_t, 13>;

Key derive(ByteView secret, std::string_view info, ByteView salt = {}) {
    Bytes octets = crypto::HkdfSha256(secret, salt, AsBytes(info), std::tuple_size_v<Key>);
    // Clears the derived octets on leaving, so that the returned key is the only copy made here.
    const crypto::Wiper wiper(octets);
    Key key;
    std::ranges::copy(octets, key.begin());
    return key;
}

// The nonce: security flags 1 | counter 4 | sender's node 8
nonce nonceOf(const Header& header, uint64_t source) {
    nonce octets{header.SecurityFlags()};
    const uint32_t counter = header.MessageCounter;
    // Lowest octet first: counter 0x01020304 gives 04 03 02 01. Both ends must build the same 13
    // octets, and under one key they must not repeat for different messages, or CCM loses its
    // protection.
    for (int i = 0; i < 4; i++) octets[1 + i] = static_cast<uint8_t>(counter >> 8 * i);
    for (int i = 0; i < 8; i++) octets[5 + i] = static_cast<uint8_t>(source >> 8 * i);
    return octets;
}

// The length check comes first so that octet 3 exists; isGroup relies on it having been made.
bool isPrivate(ByteView message) { return message.size() > 3 && (message[3] & 0x80) != 0; }

bool isGroup(ByteView message) { return (message[3] & 3) == 1; }

}  // namespace

SessionKeys::~SessionKeys() {
    for (auto* key : {&I2R, &R2I, &AttestationChallenge}) crypto::Wipe(*key);
}

SessionKeys DeriveSessionKeys(ByteView secret, ByteView salt, std::string_view info) {
    SessionKeys keys;
    Bytes octets = crypto::HkdfSha256(secret, salt, AsBytes(info), 48);
    const crypto::Wiper wiper(octets);
    auto* from = octets.data();
    // The order is fixed by the protocol: octets 0 to 15, 16 to 31 and 32 to 47. If two were
    // swapped, the peers would no longer agree on their keys.
    for (auto* key : {&keys.I2R, &keys.R2I, &keys.AttestationChallenge}) {
        std::copy_n(from, key->size(), key->begin());
        from += key->size();
    }
    return keys;
}

Result<Key> GroupOperationalKey(ByteView epochKey, uint64_t compressedFabric) {
    if (epochKey.size() != std::tuple_size_v<Key>) return ErrKeySize;
    Bytes salt;
    AppendBig(salt, compressedFabric);
    return derive(epochKey, "GroupKey v1.0", salt);
}

uint16_t GroupSessionID(const Key& operationalKey) {
    // Octets 12 34 give 0x1234. With only 16 bits, different keys can share a number, so it
    // doesn't identify a key for certain.
    return ReadBig<uint16_t>(crypto::HkdfSha256(operationalKey, {}, AsBytes("GroupKeyHash"), 2));
}

Key PrivacyKey(const Key& key) { return derive(key, "PrivacyKey"); }

Cipher::Cipher(const Key& key)
    : sealing(*crypto::CcmKey::New(key, std::tuple_size_v<nonce>, tagLength)),
      privacy(PrivacyKey(key)) {}

Cipher::~Cipher() { crypto::Wipe(privacy); }

Result<Bytes> Cipher::Seal(const Header& header, uint64_t source, const ProtocolHeader& protocol,
                           ByteView payload) {
    if (header.Privacy && header.SessionType != SessionType::Group) return ErrPrivacyGroupOnly;
    Bytes message, plain;
    message.reserve(64 + payload.size());
    plain.reserve(32 + payload.size());
    TRY(header.AppendTo(message));
    TRY(protocol.AppendTo(plain));
    Append(plain, payload);
    // At this point `message` holds just the header, which is authenticated but not encrypted.
    TRY(const auto sealed, sealing.Seal(nonceOf(header, source), plain, message));
    Append(message, sealed);
    // Must follow the sealing, since the mask is computed from the tag at the message's end.
    if (header.Privacy) TRY(hide(message));
    return message;
}

Result<Opened> Cipher::Open(ByteView message, uint64_t peer) { return open(message, peer); }

Result<Opened> Cipher::OpenGroup(ByteView message) { return open(message, std::nullopt); }

Result<Opened> Cipher::open(ByteView message, std::optional<uint64_t> peer) {
    Bytes shown;
    if (isPrivate(message)) {
        if (!isGroup(message)) return ErrPrivacyGroupOnly;
        // The caller's octets are read-only. The copy has to live as long as the views below,
        // which point into it.
        shown = Copy(message);
        TRY(hide(shown));
        message = shown;
    }
    ByteView sealed = message;
    Opened opened;
    TRY(opened.Header, DecodeHeader(sealed));
    if (!peer) {
        peer = opened.Header.Source;
        if (!peer || opened.Header.SessionType != SessionType::Group) {
            return Error("message: a group message needs a group session and a source node ID");
        }
    }
    // DecodeHeader moved `sealed` past the header: of 100 octets with 84 left, the first 16 are
    // the header.
    const ByteView head = message.first(message.size() - sealed.size());
    // The sender's node is part of the nonce, so a wrong `peer` fails just like a changed octet.
    auto plain = sealing.Open(nonceOf(opened.Header, *peer), sealed, head);
    if (!plain) return ErrAuthFailed;
    opened.Payload = *std::move(plain);
    ByteView rest = opened.Payload;
    TRY(opened.Protocol, DecodeProtocolHeader(rest));
    // Removes the decoded protocol header from the front: of 30 octets with 24 in `rest`, the
    // first 6 go.
    opened.Payload.erase(opened.Payload.begin(), opened.Payload.end() - std::ssize(rest));
    return opened;
}

// Hides the counter and the nodes, which begin at octet 4, with a key stream that depends on the
// message's tag. A second call shows them again.
Result<void> Cipher::hide(Bytes& message) const {
    constexpr size_t start = 4;
    // The counter is present in every header; the flags add a source of 8 octets and a destination
    // of 8 or 2. Source and group together make 4 + 8 + 2 = 14. Octet 0 stays readable, so the
    // second call finds the same length.
    size_t length = 4;
    if ((message[0] & 0x04) != 0) length += 8;
    if ((message[0] & 0x03) == 1) length += 8;
    if ((message[0] & 0x03) == 2) length += 2;
    if (message.size() < start + length + tagLength) return ErrTruncated;

    Bytes counter{0x01, message[2], message[1]};  // the session's number is big-endian here
    // The last 11 octets of the tag complete a block of 3 + 11 + 2 = 16. The masked range ends
    // before the tag, so both calls get the same key stream.
    counter.insert(counter.end(), message.end() - 11, message.end());
    counter.insert(counter.end(), {0x00, 0x01});
    TRY(const auto mixed,
        crypto::AesCtr(privacy, counter, ByteView(message).subspan(start, length)));
    std::ranges::copy(mixed, message.begin() + start);
    return {};
}

}  // namespace tarnwel::message
