#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/context.h"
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

std::string SpacedHex(ByteView octets);                // "A0 00 10"
std::string ZonesText(const std::vector<int>& zones);  // "[1 2 3]"

// Carries commands to a controller: a Tunnel, or a test. For one thread at a time.
class Link {
public:
    virtual ~Link() = default;

    // Returns the reply. A command that fails may still have been carried out; see MayRepeat.
    virtual Result<Bytes> Sip(const Context& context, ByteView command) = 0;
    virtual std::string Address() const = 0;
    // Looks where the controller with this serial number, which no longer answers at its address,
    // is now.
    virtual void Relocate(const Context&, const std::string& /*serial*/) {}
};

// The commands of a controller, for calls under one context. It has no state and never retries.
// Minutes are from 1 to 255.
class Client {
public:
    // Both must outlive it.
    Client(Link& link, const Context& context) : link(link), context(context) {}

    Result<Info> ReadInfo() const;
    Result<Model> ReadModel() const;
    Result<std::string> ReadSerial() const;
    Result<std::vector<int>> ReadZones() const;
    Result<State> ReadState(const std::set<uint8_t>& supports) const;
    Result<int> ReadActiveZone() const;
    Result<int> ReadRainDelay() const;

    Result<void> RunZone(int zone, int minutes) const;                   // now
    Result<void> StackZone(int zone, int minutes) const;                 // after all other runs
    Result<void> Advance() const { return Command({sip::Advance, 0}); }  // to the next waiting run
    Result<void> Stop() const { return Command({sip::Stop}); }           // all zones

    Result<Bytes> Ask(const Bytes& command) const;     // returns the whole reply, checked
    Result<void> Command(const Bytes& command) const;  // expects the acknowledgement

private:
    Result<std::set<uint8_t>> readSupports() const;
    Result<int> readRemaining(int zone) const;

    Link& link;
    const Context& context;
};

}  // namespace tarnwel::rainbird
