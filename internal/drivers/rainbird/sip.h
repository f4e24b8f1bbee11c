#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

// The controller's own commands ("SIP"): a code and a few octets. A reply is one of
//
//     code + 0x80, data…       what was asked for
//     01, code                 a change is acknowledged
//     00, code, reason         a refusal
//
// Numbers are big-endian, but masks of zones are little-endian, with zone 1 in the lowest bit.
namespace tarnwel::rainbird {

namespace sip {
enum Code : uint8_t {
    Model = 0x02,
    Zones = 0x03,
    Supports = 0x04,
    Serial = 0x05,
    Firmware = 0x0B,
    Time = 0x10,
    SetTime = 0x11,
    Date = 0x12,
    SetDate = 0x13,
    Page = 0x20,
    SetPage = 0x21,
    RainDelay = 0x36,
    SetRainDelay = 0x37,
    RunZone = 0x39,
    Queue = 0x3B,
    RainSensor = 0x3E,
    ActiveZones = 0x3F,
    Stop = 0x40,
    Advance = 0x42,
    Switch = 0x48,
    StackZone = 0x4B,
    CombinedState = 0x4C,
};
}  // namespace sip

// Commands that only some controllers support, in the order in which we ask for them.
inline constexpr uint8_t OptionalCommands[] = {sip::StackZone, sip::Advance, sip::CombinedState,
                                               sip::Queue, sip::Firmware};

// The controller answered, but refused the command.
inline constexpr ErrorKind ErrNak{"rainbird: command refused"};

struct Model {
    uint16_t ID = 0;
    uint8_t Major = 0;  // of the protocol
    uint8_t Minor = 0;

    std::string Name() const;
};

struct Info {
    rainbird::Model Model;
    std::string Serial;
    std::string Firmware;  // empty when it isn't known
    std::vector<int> Zones;
    std::set<uint8_t> Supports;  // those of OptionalCommands
};

struct State {
    int DelayDays = 0;
    bool RainSensor = false;
    bool IrrigationOn = false;  // the switch at the controller
    int Remaining = 0;          // seconds of the active zone; 0 when unknown
    int ActiveZone = 0;         // 0 is none
};

struct Queued {
    int Zone = 0;  // 0 is none
    int Seconds = 0;
};

// Fails unless the reply answers the command `code` and has its minimum length.
Result<void> CheckReply(ByteView reply, uint8_t code);
Result<void> CheckAck(ByteView reply, uint8_t code);

// These check the reply first.
Result<Model> DecodeModel(ByteView reply);
Result<std::string> DecodeSerial(ByteView reply);
Result<std::string> DecodeFirmware(ByteView reply);
Result<std::vector<int>> DecodeZones(ByteView reply);
Result<int> DecodeActive(ByteView reply);  // the lowest, or 0
Result<bool> DecodeSupport(ByteView reply, uint8_t asked);
Result<State> DecodeState(ByteView reply);
Result<Queued> DecodeQueue(ByteView reply);  // only the ESP-TM2's format

std::string SpacedHex(ByteView octets);                // "A0 00 10"
std::string ZonesText(const std::vector<int>& zones);  // "[1 2 3]"

}  // namespace tarnwel::rainbird
