#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "matter/message/header.h"
#include "platform/crypto/cipher.h"

namespace tarnwel::message {

inline constexpr ErrorKind ErrAuthFailed{"ccm: message authentication failed"};
inline constexpr ErrorKind ErrKeySize{"message: keys must be 16 bytes"};
inline constexpr ErrorKind ErrPrivacyGroupOnly{
    "message: privacy is supported on group sessions only"};

using Key = std::array<uint8_t, 16>;

// Wiped at the end of its life, as every copy is.
struct SessionKeys {
    Key I2R{};  // initiator to responder
    Key R2I{};
    Key AttestationChallenge{};

    ~SessionKeys();
};

// `info` is "SessionKeys" for a new session and "SessionResumptionKeys" for a resumed one.
SessionKeys DeriveSessionKeys(ByteView secret, ByteView salt, std::string_view info);

// The key of a group's messages on one fabric, from the epoch key that its administrator chose.
Result<Key> GroupOperationalKey(ByteView epochKey, uint64_t compressedFabric);
uint16_t GroupSessionID(const Key& operationalKey);

// Hides counter and nodes in the headers of messages that are sealed with `key`.
Key PrivacyKey(const Key& key);

struct Opened {
    message::Header Header;
    ProtocolHeader Protocol;
    Bytes Payload;
};

// Protects messages with one key: a session has one for each direction, a group one for each key.
// One thread at a time.
class Cipher {
public:
    explicit Cipher(const Key& key);
    Cipher(Cipher&&) noexcept = default;
    Cipher& operator=(Cipher&&) noexcept = default;
    ~Cipher();

    // A whole datagram. `source` is the sender's node, also where the header leaves it out; 0
    // before there is one.
    Result<Bytes> Seal(const Header& header, uint64_t source, const ProtocolHeader& protocol,
                       ByteView payload);

    // Fails with ErrAuthFailed unless every octet is as it was sealed by `peer`.
    Result<Opened> Open(ByteView message, uint64_t peer);
    // The header names the sender of a group's message.
    Result<Opened> OpenGroup(ByteView message);

private:
    Result<Opened> open(ByteView message, std::optional<uint64_t> peer);
    Result<void> hide(Bytes& message) const;  // or shows it again

    crypto::CcmKey sealing;
    Key privacy;
};

}  // namespace tarnwel::message
