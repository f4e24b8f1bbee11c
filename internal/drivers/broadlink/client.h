#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/context.h"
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

// Sends one datagram and returns the answer.
using Exchange = std::function<Result<Bytes>(const Context&, ByteView request)>;

// Exchanges datagrams with the blaster at this address. It waits 5 s and never sends twice: a
// blaster would repeat the code, and many codes toggle.
Exchange UDP(const std::string& ip);

// The key for handshakes and the initialisation vector of all packets, from the settings.
Result<Cipher> DefaultCipher();

Result<Identity> Hello(const Context& context, const Exchange& send);

struct Reading {
    double Celsius = 0;
    std::optional<double> Humidity;  // in percent; only of an RM4
};

// Commands for one blaster. It does the handshake when it has no session, and drops the session
// after a failure that may have ended it.
//
// For one thread at a time.
class Client {
public:
    Client(Exchange send, Cipher defaultCipher, uint16_t type, std::string mac);

    // Starts a new session and drops any old one. Fails when another blaster is at the address.
    Result<void> Auth(const Context& context);
    Result<void> SendCode(const Context& context, ByteView code);
    Result<Reading> Sensors(const Context& context);

    // Waits for a remote's button until the context ends, and returns its code.
    Result<Bytes> Learn(const Context& context, Duration pollInterval);

private:
    Result<Bytes> remote(const Context& context, Verb verb, ByteView data = {});
    Result<Bytes> roundTrip(const Context& context, Command command, ByteView payload);

    struct sessionKeys {
        uint32_t id;
        Cipher cipher;
    };

    const Exchange send;
    const Cipher defaultCipher;
    const uint16_t type;
    const std::string mac;

    std::optional<sessionKeys> session;
    uint16_t counter = 0;
};

}  // namespace tarnwel::broadlink
