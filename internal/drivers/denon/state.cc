/*
 * Turns what a receiver says into State and DeviceInfo, without any I/O or stored state. A line
 * from the control port sets one field and leaves the others empty, while a status document sets
 * all four through stateOf. StatusQuestions and ParseAnswers belong together: answers are matched
 * to questions by position alone. A line that means nothing here gives no state; a document that
 * can't be used gives an error.
 */
#include "internal/drivers/denon/state.h"

#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/net/neighbors.h"
#include "platform/xml/xml.h"

namespace tarnwel::denon {
namespace {

// ParseAnswers reads the answers by index as power, source, volume and mute, so a new order here
// needs the same one there.
constexpr std::string_view questions[] = {"GetAllZonePowerStatus", "GetAllZoneSource",
                                          "GetAllZoneVolume", "GetAllZoneMuteStatus"};

constexpr double volumeAtZeroDecibels = 80;
constexpr std::string_view marantzCode = "1";

// A receiver with the volume at its minimum reports "--".
int volumeOf(std::string_view decibels) {
    if (decibels.starts_with('+')) decibels.remove_prefix(1);
    const auto level = ParseReal(decibels);
    if (!level) return 0;
    // For example, -31 becomes step 49. The cast drops half steps: -30.5 gives 49.5 and then 49,
    // just as ParseLine reads "MV495".
    return static_cast<int>(std::clamp<double>(*level + volumeAtZeroDecibels, 0, MaxVolume));
}

// Documents may name the network input after what it plays.
std::string inputOf(std::string_view source) {
    return source == "Internet Radio" ? "NET" : std::string(source);
}

// Whatever isn't "on" is false, so a document without mute reads as not muted, and one without a
// source gives an empty input.
State stateOf(std::string_view power, std::string_view source, std::string_view decibels,
              std::string_view mute) {
    return {
        .Power = SameIgnoringCase(power, "on"),
        .Input = inputOf(Trim(source)),
        .Volume = volumeOf(Trim(decibels)),
        .Mute = SameIgnoringCase(mute, "on"),
    };
}

// Receivers separate the digits with colons, dashes, blanks or nothing; never with dots.
std::string macOf(std::string text) {
    // "00 05 cd 12 34 56" becomes "0005cd123456" first. A text with a dot gives an empty MAC,
    // which means unknown.
    std::erase(text, ' ');
    return text.find('.') == std::string::npos ? net::MAC(text) : "";
}

// Some receivers put an asterisk before the name.
std::string modelOf(std::string_view told) {
    // OneLine comes first, so that in " *SR7" the asterisk is the first character.
    const auto name = OneLine(told);
    return name.substr(name.starts_with('*') ? 1 : 0);
}

}  // namespace

std::optional<State> ParseLine(std::string_view line) {
    // substr throws if it starts past the end, so a line shorter than two characters gets an empty
    // rest.
    const auto rest = line.substr(std::min<size_t>(line.size(), 2));
    // "PWON" only says that some zone is on.
    if (line == "ZMON" || line == "ZMOFF" || line == "PWSTANDBY") {
        return State{.Power = rest == "ON"};
    }
    if (line == "MUON" || line == "MUOFF") return State{.Mute = rest == "ON"};
    if (line.starts_with("SI") && !rest.empty()) return State{.Input = std::string(rest)};
    // The length keeps out "MVMAX 98", whose rest has six characters.
    if (line.starts_with("MV") && (rest.size() == 2 || rest.size() == 3)) {
        const auto step = ParseNumber<uint8_t>(rest.substr(0, 2));  // a third digit is half a step
        if (step) return State{.Volume = *step};
    }
    return std::nullopt;
}

std::string StatusQuestions() {
    std::string list;
    for (const auto question : questions) list += Format(R"(<cmd id="1">{}</cmd>)", question);
    return Format(R"(<?xml version="1.0" encoding="utf-8"?><tx>{}</tx>)", list);
}

Result<State> ParseAnswers(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());
    const auto mainZone = root->All("cmd/zone1");  // one of each answer, in the questions' order
    // An empty answer still counts. A missing one would shift those after it, so the whole status
    // is refused.
    if (mainZone.size() != std::size(questions)) return Error("denon: status is incomplete");
    return stateOf(mainZone[0]->Text, mainZone[1]->TextOf("source"), mainZone[2]->TextOf("volume"),
                   mainZone[3]->Text);
}

Result<State> ParseStatus(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());

    // The zone's own power goes first, and Power is used only if it is missing. With neither, an
    // error keeps the receiver from being shown as off.
    auto power = root->TextOf("ZonePower/value");
    if (power.empty()) power = root->TextOf("Power/value");
    if (power.empty()) return Error("denon: status has no power");
    return stateOf(power, root->TextOf("InputFuncSelect/value"), root->TextOf("MasterVolume/value"),
                   root->TextOf("Mute/value"));
}

// Missing elements are no error. They leave the model and MAC empty and the brand "Denon", so
// callers can't tell that brand from an unknown one.
Result<DeviceInfo> ParseDeviceInfo(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: device info", root.error());
    return DeviceInfo{
        .Brand = Trim(root->TextOf("BrandCode")) == marantzCode ? "Marantz" : "Denon",
        .Model = modelOf(root->TextOf("ModelName")),
        .MAC = macOf(root->TextOf("MacAddress")),
    };
}

}  // namespace tarnwel::denon
