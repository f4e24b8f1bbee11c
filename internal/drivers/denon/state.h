#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// What a receiver tells of itself, in status lines and in documents.
namespace tarnwel::denon {

inline constexpr int MaxVolume = 98;

// Of the main zone.
struct State {
    bool Power = false;
    std::string Input;  // the source's code: "SAT/CBL"
    int Volume = 0;     // the level in dB plus 80
    bool Mute = false;

    // Takes over a status line such as "MV505". False for one that tells none of the above.
    bool Apply(std::string_view line);
};

struct DeviceInfo {
    std::string Brand;
    std::string Model;
    std::string MAC;  // in the form of net::MAC; may be empty
};

Result<State> ParseStatus(std::string_view document);
Result<DeviceInfo> ParseDeviceInfo(std::string_view document);

}  // namespace tarnwel::denon
