/*
 * Checks and decodes the controller's binary replies and turns refusals into errors of kind
 * ErrNak. The decoders call CheckReply before they read at fixed offsets, which count from the
 * reply's code at 0. Nothing is kept between calls.
 */
#include "internal/drivers/rainbird/sip.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::rainbird {
namespace {

constexpr uint8_t nakMark = 0x00;
constexpr uint8_t ackMark = 0x01;
constexpr uint8_t dataMark = 0x80;

// Lengths include the code and reach the last octet that a decoder reads: CombinedState needs 16
// because DecodeState reads reply[15]. A decoder that reads further needs a larger number here.
// Queue falls under the default, so DecodeQueue checks its own length.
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
    // Reasons can combine: 5 gives "not supported, incompatible data". With no known bit set, the
    // number itself is shown, as in "code 16".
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
    // A refusal is looked for first, so that it is reported with its reasons and not as an
    // unexpected reply.
    if (reply.size() >= 3 && reply[0] == nakMark) return refusal(reply[1], reply[2]);
    // Longer replies pass; only the minimum counts.
    if (reply.size() >= minSize && reply[0] == first) return {};
    constexpr size_t maxShown = 64;
    return Error("rainbird: unexpected reply " +
                 SpacedHex(reply.first(std::min(reply.size(), maxShown))));
}

// The caller must have checked that two octets are there.
uint16_t wordAt(ByteView reply, size_t offset) { return ReadBig<uint16_t>(reply.subspan(offset)); }

// The mask follows the code and one more octet. 83 00 FF 0F 00 00 gives 0x0FFF, zones 1 to 12.
// They come out in ascending order, which DecodeActive relies on.
std::vector<int> zonesOf(ByteView reply) {
    const auto mask = ReadLittle<uint32_t>(reply.subspan(2));
    std::vector<int> zones;
    for (int bit = 0; bit < 32; bit++) {
        if ((mask >> bit & 1) != 0) zones.push_back(bit + 1);
    }
    return zones;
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

Result<void> CheckReply(ByteView reply, uint8_t code) {
    return check(reply, code | dataMark, minReplySize(code));
}

// The code must match too, so an acknowledgement of another command doesn't count for this one.
Result<void> CheckAck(ByteView reply, uint8_t code) {
    TRY(check(reply, ackMark, 2));
    if (reply[1] == code) return {};
    return Errorf("rainbird: acknowledged {:02X}, sent {:02X}", reply[1], code);
}

Result<Model> DecodeModel(ByteView reply) {
    TRY(CheckReply(reply, sip::Model));
    // 82 00 0A 02 09 is model 000A with protocol 2.9.
    return Model{.ID = wordAt(reply, 1), .Major = reply[3], .Minor = reply[4]};
}

Result<std::string> DecodeSerial(ByteView reply) {
    TRY(CheckReply(reply, sip::Serial));
    return HexUpper(reply.subspan(1, 8));
}

Result<std::string> DecodeFirmware(ByteView reply) {
    TRY(CheckReply(reply, sip::Firmware));
    // The last part has two octets: 8B 01 02 00 03 is "1.2.3".
    return Format("{}.{}.{}", reply[1], reply[2], wordAt(reply, 3));
}

Result<std::vector<int>> DecodeZones(ByteView reply) {
    TRY(CheckReply(reply, sip::Zones));
    return zonesOf(reply);
}

Result<int> DecodeActive(ByteView reply) {
    TRY(CheckReply(reply, sip::ActiveZones));
    const auto zones = zonesOf(reply);
    return zones.empty() ? 0 : zones.front();
}

Result<bool> DecodeSupport(ByteView reply, uint8_t asked) {
    TRY(CheckReply(reply, sip::Supports));
    // The reply repeats the code that was asked about; an answer about another one is an error,
    // not a "no".
    if (reply[1] == asked) return reply[2] != 0;
    return Errorf("rainbird: support reply for {:02X}, asked {:02X}", reply[1], asked);
}

// CC, time (3), date (3), rain delay (2), sensor, switch, seasonal adjustment (2), seconds (2),
// zone
Result<State> DecodeState(ByteView reply) {
    TRY(CheckReply(reply, sip::CombinedState));
    // The time starts at offset 1, the date at 4 and the delay at 7. The seasonal adjustment at 11
    // and 12 is skipped.
    return State{.DelayDays = wordAt(reply, 7),
                 .RainSensor = reply[9] != 0,
                 .IrrigationOn = reply[10] != 0,
                 .Remaining = wordAt(reply, 13),
                 .ActiveZone = reply[15]};
}

Result<Queued> DecodeQueue(ByteView reply) {
    TRY(CheckReply(reply, sip::Queue));
    // The length must be exactly 12, which also covers the reads up to reply[8] below.
    if (reply[1] != 0 || reply.size() != 12) {
        return Errorf("rainbird: queue page {} of {} bytes isn't an ESP-TM2's page 0", reply[1],
                      reply.size());
    }
    const int seconds = wordAt(reply, 4);
    // With no seconds left the zone octet is ignored, so Zone and Seconds are 0 together.
    return Queued{.Zone = seconds == 0 ? 0 : reply[8], .Seconds = seconds};
}

std::string SpacedHex(ByteView octets) {
    return JoinTexts(octets, " ", [](uint8_t octet) { return Format("{:02X}", octet); });
}

std::string ZonesText(const std::vector<int>& zones) {
    return Format("[{}]", JoinTexts(zones, " ", [](int zone) { return std::to_string(zone); }));
}

}  // namespace tarnwel::rainbird
