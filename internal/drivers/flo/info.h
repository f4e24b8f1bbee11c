#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/json/value.h"

namespace tarnwel::flo {

enum class Kind : uint8_t { Unknown, Shutoff, Detector };

Kind KindFor(std::string_view deviceType);
std::string_view KindText(Kind kind);  // "shutoff", "detector", or nothing

// The cloud's data on one device.
struct Info {
    std::string ID;
    std::string MAC;
    std::string Nickname;
    std::string DeviceType;
    std::string DeviceModel;
    std::string Serial;
    std::string Firmware;
    bool Connected = false;
    std::string Location;

    std::string ValveTarget;
    std::string ValveLastKnown;
    std::optional<double> TempF;
    std::optional<double> Humidity;
    std::optional<int64_t> CriticalCount;  // pending notifications
    std::optional<double> BatteryLevel;
    double BatteryOKMin = 0;
    std::optional<bool> Water;

    std::optional<double> Celsius() const;
    bool Open() const { return ValveLastKnown == "open"; }
    bool TargetOpen() const { return ValveTarget.empty() ? Open() : ValveTarget == "open"; }
    std::optional<bool> Alert() const;
    bool LowBattery() const;
};

// Fails if a member has the wrong type: read as false, it could silence an alarm.
Result<Info> ReadInfo(const json::Value& document);

}  // namespace tarnwel::flo
