#include "internal/drivers/rainbird/client.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::rainbird {
namespace {

constexpr uint8_t nakMark = 0x00;
constexpr uint8_t ackMark = 0x01;
constexpr uint8_t dataMark = 0x80;

size_t minReplySize(uint8_t code) {
    switch (code) {
        case sip::CombinedState: return 16;
        case sip::Serial: return 9;
        case sip::Zones:
        case sip::ActiveZones: return 6;
        case sip::Model:
        case sip::Firmware: return 5;
        case sip::Time:
        case sip::Date:
        case sip::Page: return 4;
        case sip::Supports:
        case sip::RainDelay: return 3;
        default: return 2;
    }
}

// `why` has a bit for each reason.
Error refusal(uint8_t code, uint8_t why) {
    constexpr std::pair<uint8_t, const char*> known[] = {
        {1, "not supported"}, {2, "bad length"}, {4, "incompatible data"}, {8, "checksum error"}};
    std::vector<std::string> reasons;
    for (const auto& [bit, text] : known) {
        if ((why & bit) != 0) reasons.emplace_back(text);
    }
    const auto text = reasons.empty() ? Format("code {}", why) : JoinTexts(reasons, ", ");
    return {Format("rainbird: command {:02X} refused: {}", code, text), ErrNak};
}

Result<void> check(ByteView reply, uint8_t first, size_t minSize) {
    if (reply.size() >= 3 && reply[0] == nakMark) return refusal(reply[1], reply[2]);
    if (reply.size() >= minSize && reply[0] == first) return {};
    constexpr size_t maxShown = 64;
    return Error("rainbird: unexpected reply " +
                 SpacedHex(reply.first(std::min(reply.size(), maxShown))));
}

uint16_t wordAt(ByteView reply, size_t offset) { return ReadBig<uint16_t>(reply.subspan(offset)); }

std::vector<int> zonesOf(ByteView reply) {
    const auto mask = ReadLittle<uint32_t>(reply.subspan(2));
    std::vector<int> zones;
    for (int bit = 0; bit < 32; bit++) {
        if ((mask >> bit & 1) != 0) zones.push_back(bit + 1);
    }
    return zones;
}

Result<void> checkReply(ByteView reply, uint8_t code) {
    return check(reply, code | dataMark, minReplySize(code));
}

}  // namespace

std::string Model::Name() const {
    switch (ID) {
        case 0x0003: return "ESP-RZXe";
        case 0x0005:
        case 0x000A: return "ESP-TM2";
        case 0x0006: return "ST8x-WiFi";
        case 0x0007: return "ESP-Me";
        case 0x0008: return "ST8x-WiFi2";
        case 0x0009: return "ESP-ME3";
        default: return Format("Rain Bird {:04X}", ID);
    }
}

Result<Bytes> Client::Ask(const Bytes& command) const {
    TRY(auto reply, link.Sip(context, command));
    TRY(checkReply(reply, command[0]));
    return reply;
}

Result<void> Client::Command(const Bytes& command) const {
    TRY(const auto reply, link.Sip(context, command));
    TRY(check(reply, ackMark, 2));
    if (reply[1] == command[0]) return {};
    return Errorf("rainbird: acknowledged {:02X}, sent {:02X}", reply[1], command[0]);
}

Result<Model> Client::ReadModel() const {
    TRY(const auto reply, Ask({sip::Model}));
    return Model{.ID = wordAt(reply, 1), .Major = reply[3], .Minor = reply[4]};
}

Result<std::string> Client::ReadSerial() const {
    TRY(const auto reply, Ask({sip::Serial}));
    return HexUpper(ByteView(reply).subspan(1, 8));
}

Result<std::vector<int>> Client::ReadZones() const {
    TRY(const auto reply, Ask({sip::Zones, 0}));
    return zonesOf(reply);
}

Result<int> Client::ReadActiveZone() const {
    TRY(const auto reply, Ask({sip::ActiveZones, 0}));
    const auto zones = zonesOf(reply);
    return zones.empty() ? 0 : zones.front();
}

Result<int> Client::ReadRainDelay() const {
    TRY(const auto reply, Ask({sip::RainDelay}));
    return wordAt(reply, 1);
}

Result<Info> Client::ReadInfo() const {
    Info info;
    TRY(info.Model, ReadModel());
    TRY(info.Serial, ReadSerial());
    TRY(info.Zones, ReadZones());
    TRY(info.Supports, readSupports());
    if (!info.Supports.contains(sip::Firmware)) return info;
    if (const auto reply = Ask({sip::Firmware})) {
        const auto& version = *reply;
        info.Firmware = Format("{}.{}.{}", version[1], version[2], wordAt(version, 3));
    }
    return info;
}

// Older controllers refuse the question itself. That means "not supported".
Result<std::set<uint8_t>> Client::readSupports() const {
    std::set<uint8_t> supports;
    for (const uint8_t code : OptionalCommands) {
        TRY(const auto reply, link.Sip(context, Bytes{sip::Supports, code}));
        const bool isAnswered = checkReply(reply, sip::Supports) && reply[1] == code;
        if (isAnswered && reply[2] != 0) supports.insert(code);
    }
    return supports;
}

Result<State> Client::ReadState(const std::set<uint8_t>& supports) const {
    if (supports.contains(sip::CombinedState)) {
        // CC, time (3), date (3), rain delay (2), sensor, switch, seasonal adjustment (2),
        // seconds (2), zone
        TRY(const auto reply, Ask({sip::CombinedState}));
        return State{.DelayDays = wordAt(reply, 7),
                     .RainSensor = reply[9] != 0,
                     .IrrigationOn = reply[10] != 0,
                     .Remaining = wordAt(reply, 13),
                     .ActiveZone = reply[15]};
    }
    State state;
    TRY(state.ActiveZone, ReadActiveZone());
    TRY(const auto sensor, Ask({sip::RainSensor}));
    state.RainSensor = sensor[1] != 0;
    TRY(const auto mainSwitch, Ask({sip::Switch}));
    state.IrrigationOn = mainSwitch[1] != 0;
    if (state.ActiveZone != 0 && supports.contains(sip::Queue)) {
        TRY(state.Remaining, readRemaining(state.ActiveZone));
    }
    return state;
}

// Only the ESP-TM2's format is known: one page of 12 octets.
Result<int> Client::readRemaining(int zone) const {
    TRY(const auto reply, link.Sip(context, Bytes{sip::Queue, 0}));
    const bool isKnown = checkReply(reply, sip::Queue) && reply[1] == 0 && reply.size() == 12;
    return isKnown && reply[8] == zone ? wordAt(reply, 4) : 0;
}

Result<void> Client::RunZone(int zone, int minutes) const {
    Bytes command{sip::RunZone};
    AppendBig(command, static_cast<uint16_t>(zone));
    command.push_back(static_cast<uint8_t>(minutes));
    return Command(command);
}

Result<void> Client::StackZone(int zone, int minutes) const {
    return Command({sip::StackZone, 0, static_cast<uint8_t>(zone), static_cast<uint8_t>(minutes)});
}

std::string SpacedHex(ByteView octets) {
    return JoinTexts(octets, " ", [](uint8_t octet) { return Format("{:02X}", octet); });
}

std::string ZonesText(const std::vector<int>& zones) {
    return Format("[{}]", JoinTexts(zones, " ", [](int zone) { return std::to_string(zone); }));
}

}  // namespace tarnwel::rainbird
