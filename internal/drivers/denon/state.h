#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// A receiver's reports, in status lines and in documents.
namespace tarnwel::denon {

inline constexpr int MaxVolume = 98;

// The main zone's state, as far as it was reported.
struct State {
    std::optional<bool> Power;
    std::optional<std::string> Input;  // the source's code: "SAT/CBL"
    std::optional<int> Volume;         // the level in dB plus 80
    std::optional<bool> Mute;
};

// Parses a status line such as "MV505". Nothing if it reports none of the above.
std::optional<State> ParseLine(std::string_view line);

struct DeviceInfo {
    std::string Brand;
    std::string Model;
    std::string MAC;  // in the form of net::MAC; may be empty
};

// Receivers since 2016 answer a list of questions; older ones serve a status document.
std::string StatusQuestions();
Result<State> ParseAnswers(std::string_view document);
Result<State> ParseStatus(std::string_view document);
Result<DeviceInfo> ParseDeviceInfo(std::string_view document);

}  // namespace tarnwel::denon
