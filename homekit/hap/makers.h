#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/accessory.h"

namespace tarnwel::hap {

// HomeKit's common characteristics, one row each, called like a function: `auto on = hap::On();`
// gives a new characteristic without an instance id.

inline constexpr Permissions ReadNotify = Read | Notify;
inline constexpr Permissions ReadWriteNotify = Read | Write | Notify;

// For what no row covers. Without an initial value reads give null.
CharacteristicPtr NewChar(std::string_view type, ValueFormat format, Permissions perms,
                          const Value& initial);
CharacteristicPtr TLV(std::string_view type, const Bytes& initial, Permissions perms);

struct NumberMaker {
    std::string_view Type;
    ValueFormat Format;
    Permissions Perms;
    double Initial = 0;
    std::string_view Unit = "";
    bool Bounded = false;  // whether Min and Max count
    double Min = 0;
    double Max = 0;
    double Step = 0;                             // 0 is none
    std::array<int8_t, 3> Valid = {-1, -1, -1};  // -1 is none

    CharacteristicPtr operator()() const;
};

struct TextMaker {
    std::string_view Type;
    Permissions Perms = Read;

    CharacteristicPtr operator()(const std::string& text) const;
};

struct TlvMaker {
    std::string_view Type;
    Permissions Perms;

    CharacteristicPtr operator()(const Bytes& initial = {}) const;
};

constexpr NumberMaker boolChar(std::string_view type, Permissions perms, bool initial = false) {
    return {type, ValueFormat::Bool, perms, initial ? 1.0 : 0.0};
}

constexpr NumberMaker enumChar(std::string_view type, double max, Permissions perms,
                               double initial = 0, std::array<int8_t, 3> valid = {-1, -1, -1}) {
    return {type, ValueFormat::Uint8, perms, initial, "", true, 0, max, 1, valid};
}

constexpr NumberMaker toggle(std::string_view type) {
    return enumChar(type, 1, ReadWriteNotify, 1);
}

constexpr NumberMaker onOff(std::string_view type) {
    return boolChar(type, ReadWriteNotify | TimedWrite, true);
}

constexpr NumberMaker percentChar(std::string_view type, Permissions perms) {
    return {type, ValueFormat::Float, perms, 0, "percentage", true, 0, 100, 1};
}

constexpr NumberMaker secondsChar(std::string_view type, Permissions perms) {
    return {type, ValueFormat::Uint32, perms, 0, "seconds", true, 0, 3600, 1};
}

inline constexpr NumberMaker On = boolChar("25", ReadWriteNotify);
inline constexpr NumberMaker MotionDetected = boolChar("22", ReadNotify);
inline constexpr NumberMaker StatusActive = boolChar("75", ReadNotify, true);
inline constexpr NumberMaker ManuallyDisabled = boolChar("227", ReadNotify);
inline constexpr NumberMaker Mute = boolChar("11A", ReadWriteNotify);
inline constexpr NumberMaker OutletInUse = boolChar("26", ReadNotify);
inline constexpr NumberMaker StreamingEnabled = onOff("8041");
inline constexpr NumberMaker OperatingModeIndicator = onOff("21D");
inline constexpr NumberMaker MotionEnabled = onOff("8087");

inline constexpr NumberMaker Active = enumChar("B0", 1, ReadWriteNotify, 0, {0, 1, -1});
inline constexpr NumberMaker InUse = enumChar("D2", 1, ReadNotify);
inline constexpr NumberMaker IsConfigured = enumChar("D6", 1, ReadWriteNotify, 1);
inline constexpr NumberMaker ProgramMode = enumChar("D1", 2, ReadNotify);
inline constexpr NumberMaker StatusFault = enumChar("77", 1, ReadNotify);
inline constexpr NumberMaker StatusLowBattery = enumChar("79", 1, ReadNotify);
inline constexpr NumberMaker ChargingState = enumChar("8F", 2, ReadNotify);
inline constexpr NumberMaker ContactState = enumChar("6A", 1, ReadNotify);
inline constexpr NumberMaker LeakDetected = enumChar("70", 1, ReadNotify);
inline constexpr NumberMaker OccupancyDetected = enumChar("71", 1, ReadNotify);
inline constexpr NumberMaker SmokeDetected = enumChar("76", 1, ReadNotify);
inline constexpr NumberMaker CODetected = enumChar("69", 1, ReadNotify);
inline constexpr NumberMaker LockCurrentState = enumChar("1D", 3, ReadNotify, 3);
inline constexpr NumberMaker LockTargetState = enumChar("1E", 1, ReadWriteNotify);
inline constexpr NumberMaker SecurityCurrentState = enumChar("66", 4, ReadNotify, 3);
inline constexpr NumberMaker SecurityTargetState = enumChar("67", 3, ReadWriteNotify, 3, {0, 1, 3});
inline constexpr NumberMaker CurrentHeatingCooling = enumChar("F", 2, ReadNotify);
inline constexpr NumberMaker CurrentHumidifierState = enumChar("B3", 3, ReadNotify);
inline constexpr NumberMaker ThirdPartyCameraActive = enumChar("21C", 1, ReadNotify, 1);
inline constexpr NumberMaker HomeKitCameraActive = toggle("21B");
inline constexpr NumberMaker EventSnapshotsActive = toggle("223");
inline constexpr NumberMaker PeriodicSnapshotsActive = toggle("225");
inline constexpr NumberMaker RecordingAudioActive =
    enumChar("226", 1, ReadWriteNotify | TimedWrite, 0);

inline constexpr NumberMaker CurrentHumidity = percentChar("10", ReadNotify);
inline constexpr NumberMaker HumidifierThreshold = percentChar("CA", ReadWriteNotify);
inline constexpr NumberMaker RotationSpeed = percentChar("29", ReadWriteNotify);
inline constexpr NumberMaker WaterLevel = percentChar("B5", ReadNotify);
inline constexpr NumberMaker SetDuration = secondsChar("D3", ReadWriteNotify);
inline constexpr NumberMaker RemainingDuration = secondsChar("D4", ReadNotify);

inline constexpr NumberMaker BatteryLevel = {
    "68", ValueFormat::Uint8, ReadNotify, 0, "percentage", true, 0, 100, 1};
inline constexpr NumberMaker Volume = {
    "119", ValueFormat::Uint8, ReadWriteNotify, 100, "percentage", true, 0, 100, 1};
inline constexpr NumberMaker Brightness = {
    "8", ValueFormat::Int, ReadWriteNotify, 100, "percentage", true, 0, 100, 1};
inline constexpr NumberMaker CurrentTemperature = {
    "11", ValueFormat::Float, ReadNotify, 0, "celsius", true, -270, 100, 0.1};
inline constexpr NumberMaker Hue = {
    "13", ValueFormat::Float, ReadWriteNotify, 0, "arcdegrees", true, 0, 360};
inline constexpr NumberMaker Saturation = {
    "2F", ValueFormat::Float, ReadWriteNotify, 0, "percentage", true, 0, 100, 1};
inline constexpr NumberMaker ActiveTransitionCount = {"24B", ValueFormat::Uint8, ReadNotify};
inline constexpr NumberMaker WebRTCActiveSessions = {
    "8057", ValueFormat::Uint8, ReadNotify, 0, "", true, 0, 255};

inline constexpr TextMaker Name{"23"};
inline constexpr TextMaker Version{"37"};
inline constexpr TextMaker ConfiguredName{"E3", ReadWriteNotify};

inline constexpr TlvMaker SupportedVideo{"114", Read};
inline constexpr TlvMaker SupportedAudio{"115", Read};
inline constexpr TlvMaker SupportedRTP{"116", Read};
inline constexpr TlvMaker SelectedStream{"117", Read | Write};
inline constexpr TlvMaker SetupEndpoints{"118", Read | Write};
inline constexpr TlvMaker StreamingStatus{"120", ReadNotify};
inline constexpr TlvMaker SupportedDataStream{"130", Read};
inline constexpr TlvMaker SetupDataStream{"131", Read | Write | WriteResponse};
inline constexpr TlvMaker TransitionControl{"143", Read | Write | WriteResponse};
inline constexpr TlvMaker SupportedTransitions{"144", Read};
inline constexpr TlvMaker SupportedRecording{"205", ReadNotify};
inline constexpr TlvMaker SupportedVideoRecording{"206", ReadNotify};
inline constexpr TlvMaker SupportedAudioRecording{"207", ReadNotify};
inline constexpr TlvMaker SelectedRecording{"209", ReadWriteNotify};
inline constexpr TlvMaker CapabilitiesConfig{"8011", Read};
inline constexpr TlvMaker CameraZones{"8022", Read | Write};
inline constexpr TlvMaker SupportedVideoTiers{"8043", ReadNotify};
inline constexpr TlvMaker SupportedAudioTiers{"8044", ReadNotify};
inline constexpr TlvMaker RTPStreamingControl{"8045", Read | Write | WriteResponse};
inline constexpr TlvMaker WebRTCSupportedVideo{"8059", ReadNotify};
inline constexpr TlvMaker WebRTCSupportedAudio{"805A", ReadNotify};
inline constexpr TlvMaker ContributingSensors{"8086", ReadNotify};

// Those that need to be told something.

CharacteristicPtr SwitchEvent();  // a button with single presses; it never has a value
CharacteristicPtr ServiceLabelIndex(int index);
CharacteristicPtr ValveType(int type);
CharacteristicPtr SensorUUID(const std::array<uint8_t, 16>& id);
CharacteristicPtr ColorTemperature(int min, int max);         // in mireds; 0 is 140 and 500
CharacteristicPtr TargetTemperature(double min, double max);  // in °C; 0 is 10 and 38
CharacteristicPtr TargetHeatingCooling(std::vector<int64_t> valid);
CharacteristicPtr TargetHumidifierState(std::vector<int64_t> valid);
CharacteristicPtr DisplayUnits(std::vector<int64_t> valid);
CharacteristicPtr WebRTCControl(std::string_view type);  // "8053", "8054", "8056", "8058", "805C"

struct Info {
    std::string Name;
    std::string Manufacturer;
    std::string Model;
    std::string Serial;
    std::string Firmware;
    std::function<void()> Identify = {};
};

// The accessory information service, which is each accessory's first.
ServicePtr NewInfo(const Info& info);
// The protocol information service; its instance ids are the caller's.
ServicePtr NewProtocolInfo();

}  // namespace tarnwel::hap
