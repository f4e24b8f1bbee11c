#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

// The messages of Baichuan, the cameras' own protocol. Numbers are little-endian:
//
//      0        4         8        12   16       18      20       24
//     | magic  | command | length | id | status | class | offset | extension | payload |
//
// `length` counts both parts of the body, `offset` the first; 0 leaves the body in one part. The
// legacy classes have no offset, and a marker for the cipher instead of the status. The id's lowest
// octet is the channel.
//
// The camera answers the first request with the cipher that it chose. That counts after the login;
// until then both sides use the older one.
namespace tarnwel::reolink::protocol {

namespace command {
inline constexpr uint32_t Login = 1, Logout = 2, SetPort = 36, SetUser = 59, Version = 80;
inline constexpr uint32_t Network = 76;
inline constexpr uint32_t Abilities = 151, Support = 199, KeepAlive = 234, Battery = 253;
inline constexpr uint32_t StartLive = 3, StopLive = 4, Snapshot = 109, StreamChoices = 146;
inline constexpr uint32_t Steer = 18, Preset = 19, Presets = 190;
inline constexpr uint32_t StartAlarms = 31, Alarm = 33, GetWebhook = 806, SetWebhook = 807;
inline constexpr uint32_t GetEmail = 42, SetEmail = 43, TestEmail = 141;
inline constexpr uint32_t GetEmailTask = 217, SetEmailTask = 216;
inline constexpr uint32_t GetImage = 26, SetImage = 25;
inline constexpr uint32_t GetCompression = 56, SetCompression = 57;
inline constexpr uint32_t GetClock = 104, SetClock = 105;
inline constexpr uint32_t GetLights = 208, SetLights = 209;
inline constexpr uint32_t GetMotionSensor = 212, SetMotionSensor = 213;
inline constexpr uint32_t GetSiren = 232, SetSiren = 231;
inline constexpr uint32_t GetAudio = 264, SetAudio = 265;
inline constexpr uint32_t GetFloodlight = 289, SetFloodlight = 290;
inline constexpr uint32_t GetTracking = 299, SetTracking = 300;
}  // namespace command

namespace status {
inline constexpr uint16_t None = 0;
inline constexpr uint16_t Ok = 200;
inline constexpr uint16_t Complete = 201;  // the last of several replies
inline constexpr uint16_t Accepted = 300;
inline constexpr uint16_t Refused = 400;  // a busy camera also answers this
inline constexpr uint16_t Unauthorized = 401;
inline constexpr uint16_t Unsupported = 405;
inline constexpr uint16_t MailNotSent = 482;
}  // namespace status

enum class Channel : uint8_t { Video = 0, Host = 250, Alarms = 251 };

enum class Class : uint16_t {
    Legacy = 0x6514,
    LegacyReply = 0x6614,
    Modern = 0x6414,
    ModernReply = 0x0000,
};

enum class CipherKind : uint8_t { None, Xor, Aes };

// How the parts of a session's messages are enciphered, each separately.
struct Cipher {
    CipherKind Kind = CipherKind::Xor;  // the older one
    Bytes Key = {};                     // for AES; 16 octets

    Bytes Encipher(ByteView plain, uint8_t channel) const;
    Bytes Decipher(ByteView enciphered, uint8_t channel) const;
};

// A received message. Its views point into the octets that it was parsed from.
struct Message {
    uint32_t Command = 0;
    uint32_t ID = 0;
    protocol::Class Class = Class::Modern;
    uint16_t Status = 0;                  // 0 in the legacy classes
    CipherKind Chosen = CipherKind::Aes;  // in the answer to the first request
    ByteView Raw;                         // the body as received
    ByteView Payload;                     // the second part; empty if there is none
    std::string Deciphered;               // the first part; empty if it isn't XML under any cipher
    bool Sealed = false;                  // the first part was enciphered with the session's key

    // The first part, deciphered if possible.
    std::string_view Body() const {
        return Deciphered.empty() ? AsText(Raw.first(Raw.size() - Payload.size())) : Deciphered;
    }
    uint8_t Channel() const { return static_cast<uint8_t>(ID); }
};

inline constexpr size_t MaxBodySize = 1 << 20;

// Parses the first message of `octets` and returns its size, or 0 if it is incomplete.
Result<size_t> ParseMessage(ByteView octets, const Cipher& cipher, Message& into);

// Expects enciphered parts. Without an extension, the payload is the body's only part.
Bytes EncodeMessage(uint32_t command, uint32_t id, Class kind, ByteView extension,
                    ByteView payload);

// Extracts the data from a series of replies with video or a picture. Some cameras encipher none of
// it, some all, and some as many octets as each reply's extension says. To tell none from all, it
// tries both until one gives data that `looksPlain` accepts.
class binaryData {
public:
    // `session` must outlive it.
    binaryData(const Cipher& session, bool (*looksPlain)(ByteView))
        : session(session), looksPlain(looksPlain) {}

    // The result is valid as long as the message's views, but only until the next call.
    ByteView data(const Message& message);
    bool enciphered() const { return found == state::Enciphered; }

private:
    enum class state : uint8_t { Undecided, Plain, Enciphered };

    const Cipher& session;
    bool (*const looksPlain)(ByteView);
    state found = state::Undecided;
    Bytes deciphered;
};

// The older cipher. Applying it twice restores the text.
Bytes Xor(ByteView octets, uint8_t channel);
// AES, with a key of 16 octets.
Bytes Encrypt(ByteView key, ByteView plain);
Bytes Decrypt(ByteView key, ByteView encrypted);

// The first 31 digits of a text's MD5 sum, in capitals.
std::string Md5Modern(std::string_view text);

}  // namespace tarnwel::reolink::protocol
