#include "internal/drivers/denon/state.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/net/neighbors.h"
#include "platform/xml/xml.h"

namespace tarnwel::denon {
namespace {

constexpr double volumeAtZeroDecibels = 80;
constexpr std::string_view marantzCode = "1";

// A receiver with the volume at its minimum reports "--".
int volumeOf(std::string_view decibels) {
    if (decibels.starts_with('+')) decibels.remove_prefix(1);
    const auto level = ParseReal(decibels);
    if (!level) return 0;
    return static_cast<int>(std::clamp<double>(*level + volumeAtZeroDecibels, 0, MaxVolume));
}

// Receivers separate the digits with colons, dashes, blanks or nothing; never with dots.
std::string macOf(std::string text) {
    std::erase(text, ' ');
    return text.find('.') == std::string::npos ? net::MAC(text) : "";
}

}  // namespace

std::optional<State> ParseLine(std::string_view line) {
    const auto rest = line.substr(std::min<size_t>(line.size(), 2));
    if (line == "PWON" || line == "PWSTANDBY") return State{.Power = rest == "ON"};
    if (line == "MUON" || line == "MUOFF") return State{.Mute = rest == "ON"};
    if (line.starts_with("SI") && !rest.empty()) return State{.Input = std::string(rest)};
    if (line.starts_with("MV") && (rest.size() == 2 || rest.size() == 3)) {
        const auto step = ParseNumber<uint8_t>(rest.substr(0, 2));  // a third digit is half a step
        if (step) return State{.Volume = *step};
    }
    return std::nullopt;
}

Result<State> ParseStatus(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());

    auto power = root->TextOf("ZonePower/value");
    if (power.empty()) power = root->TextOf("Power/value");
    if (power.empty()) return Error("denon: status has no power");
    return State{
        .Power = SameIgnoringCase(power, "on"),
        .Input = std::string(Trim(root->TextOf("InputFuncSelect/value"))),
        .Volume = volumeOf(Trim(root->TextOf("MasterVolume/value"))),
        .Mute = SameIgnoringCase(root->TextOf("Mute/value"), "on"),
    };
}

Result<DeviceInfo> ParseDeviceInfo(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: device info", root.error());
    return DeviceInfo{
        .Brand = Trim(root->TextOf("BrandCode")) == marantzCode ? "Marantz" : "Denon",
        .Model = OneLine(root->TextOf("ModelName")),
        .MAC = macOf(root->TextOf("MacAddress")),
    };
}

}  // namespace tarnwel::denon
