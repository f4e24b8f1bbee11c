#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/zone/zone.h"

// The datagrams of Broadlink's local protocol. Numbers are little-endian.
//
// A hello and its answer are plain text. All other packets have a header of 56 octets and a payload
// in AES-128-CBC, padded with zeros:
//
//     00 magic(8)   20 checksum   22 error   24 type   26 command   28 counter
//     2A hardware address, reversed(6)   30 session(4)   34 the payload's checksum   38 payload
namespace tarnwel::broadlink {

// A blaster's description of itself.
struct Identity {
    uint16_t Type = 0;
    std::string MAC;  // twelve lower-case digits
    std::string Name;
    bool Locked = false;  // its app has locked it against local control
};

Bytes HelloPacket(const zone::Civil& localTime, std::chrono::seconds utcOffset);
Result<Identity> ParseHello(ByteView answer);

struct Cipher {
    Bytes Key;
    Bytes IV;
};

enum class Command : uint16_t { Handshake = 0x65, Remote = 0x6a };

struct Header {
    uint16_t Type = 0;
    broadlink::Command Command{};
    uint16_t Counter = 0;
    std::string MAC;  // sent as zeros unless it has twelve digits
    uint32_t Session = 0;
};

// The error code of a refused command. Find it with As.
struct DeviceError : ErrorFields {
    explicit DeviceError(int16_t code) : Code(code) {}
    bool EndsSession() const;

    const int16_t Code;
};

Result<Bytes> Seal(const Header& header, ByteView payload, const Cipher& cipher);
// The payload of an answer, with its padding. Checks only the error field of the header.
Result<Bytes> Open(ByteView answer, const Cipher& cipher);

Bytes HandshakePayload();

// The payload of Command::Remote is a verb and its data. The RM4 family puts a length before them.
enum class Verb : uint32_t {
    ReadTemperature = 1,
    SendCode = 2,
    EnterLearning = 3,
    FetchCode = 4,
    ReadSensors = 0x24,
};

constexpr bool IsRM4(uint16_t type) { return type >= 0x5000; }

Bytes RemotePayload(uint16_t type, Verb verb, ByteView data);
Result<Bytes> RemoteData(uint16_t type, ByteView payload);

}  // namespace tarnwel::broadlink
