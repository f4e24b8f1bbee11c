#include "internal/drivers/flo/info.h"

#include "base/text.h"
#include "platform/json/record.h"

namespace tarnwel::flo {
namespace {

constexpr double noReading = 212;  // °F, and anything above
constexpr double usualLowBattery = 20;

// Reads members by path ("valve.target"), and keeps the first failure.
class reader {
public:
    explicit reader(const json::Value& document) : document(document) {}

    template <class T>
    void operator()(std::string_view path, T& into) {
        const auto* value = &document;
        for (const auto name : Split(path, '.')) {
            if (!value->IsNull() && value->Is() != json::Kind::Object) return fail(path);
            value = &(*value)[name];
        }
        if (!json::Read(*value, into)) fail(path);
    }

    Result<void> Outcome;

private:
    void fail(std::string_view path) {
        if (Outcome) Outcome = Errorf("{} has the wrong type", path);
    }

    const json::Value& document;
};

}  // namespace

Kind KindFor(std::string_view deviceType) {
    if (deviceType.starts_with("flo_device")) return Kind::Shutoff;
    return deviceType == "puck_oem" ? Kind::Detector : Kind::Unknown;
}

std::string_view KindText(Kind kind) {
    if (kind == Kind::Shutoff) return "shutoff";
    return kind == Kind::Detector ? "detector" : "";
}

std::optional<double> Info::Celsius() const {
    if (!TempF || *TempF >= noReading) return std::nullopt;
    return (*TempF - 32) * 5 / 9;
}

std::optional<bool> Info::Alert() const {
    if (!CriticalCount) return std::nullopt;
    return *CriticalCount > 0;
}

bool Info::LowBattery() const {
    return BatteryLevel && *BatteryLevel < (BatteryOKMin > 0 ? BatteryOKMin : usualLowBattery);
}

Result<Info> ReadInfo(const json::Value& document) {
    Info info;
    reader read(document);
    read("id", info.ID);
    read("macAddress", info.MAC);
    read("nickname", info.Nickname);
    read("deviceType", info.DeviceType);
    read("deviceModel", info.DeviceModel);
    read("serialNumber", info.Serial);
    read("fwVersion", info.Firmware);
    read("isConnected", info.Connected);
    read("location.id", info.Location);
    read("valve.target", info.ValveTarget);
    read("valve.lastKnown", info.ValveLastKnown);
    read("telemetry.current.tempF", info.TempF);
    read("telemetry.current.humidity", info.Humidity);
    read("notifications.pending.criticalCount", info.CriticalCount);
    read("battery.level", info.BatteryLevel);
    read("hardwareThresholds.battery.okMin", info.BatteryOKMin);
    read("fwProperties.telemetry_water", info.Water);
    TRY(read.Outcome);
    return info;
}

}  // namespace tarnwel::flo
