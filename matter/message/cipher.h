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

// The keys are wiped when this is destroyed, and so are those of every copy.
struct SessionKeys {
    Key I2R{};  // initiator to responder
    Key R2I{};
    Key AttestationChallenge{};

    ~SessionKeys();
};

// `info` is "SessionKeys" for a new session and "SessionResumptionKeys" for a resumed one.
SessionKeys DeriveSessionKeys(ByteView secret, ByteView salt, std::string_view info);

// The key for a group's messages on one fabric, derived from the administrator's epoch key.
Result<Key> GroupOperationalKey(ByteView epochKey, uint64_t compressedFabric);
uint16_t GroupSessionID(const Key& operationalKey);

// The key that hides the counter and the nodes in messages sealed with `key`.
Key PrivacyKey(const Key& key);

struct Opened {
    message::Header Header;
    ProtocolHeader Protocol;
    Bytes Payload;
};

// Protects messages with one key. A session has one for each direction, a group one for each key.
// Only one thread at a time may use it.
class Cipher {
public:
    explicit Cipher(const Key& key);
    Cipher(Cipher&&) noexcept = default;
    Cipher& operator=(Cipher&&) noexcept = default;
    ~Cipher();

    // Gives the whole datagram. `source` is the sender's node, even if the header leaves it out; 0
    // before there is one.
    Result<Bytes> Seal(const Header& header, uint64_t source, const ProtocolHeader& protocol,
                       ByteView payload);

    // Fails with ErrAuthFailed if any octet has changed or `peer` isn't the sender.
    Result<Opened> Open(ByteView message, uint64_t peer);
    // The same for a group's message. Its header names the sender.
    Result<Opened> OpenGroup(ByteView message);

private:
    Result<Opened> open(ByteView message, std::optional<uint64_t> peer);
    Result<void> hide(Bytes& message) const;  // a second call shows them again

    crypto::CcmKey sealing;
    Key privacy;
};

}  // namespace tarnwel::message
