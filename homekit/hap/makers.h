/*
 * Describes characteristics as small constexpr rows and makes fresh objects from them on demand. A
 * call leaves its row as it is and returns a separate characteristic, which NewService can then
 * collect with others into a service. Where a valid-value list or an argument is needed, a
 * function further down takes the place of a row. What a row leaves out comes from its kind's
 * defaults, so changing a default changes those rows too. C++ wants designated fields in the order
 * of their declaration, so moving a field within a struct can break the rows that set it.
 */
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/accessory.h"
#include "homekit/hap/types.h"

// HomeKit's common characteristics, one row each. Call a row like a function: `auto on =
// hap::On();` gives a new characteristic without an instance id. A driver defines its own rows for
// others:
//
//     constexpr hap::EnumMaker sleepMode{
//         .Type = hap::characteristic::SleepDiscoveryMode, .Max = 1, .Initial = 1};
namespace tarnwel::hap {

// The default of the flag, enum, percent and number kinds: controllers can read and subscribe, but
// a row has to ask for Write itself.
inline constexpr Permissions ReadNotify = Read | Notify;
inline constexpr Permissions ReadWriteNotify = Read | Write | Notify;

namespace unit {
// These are the unit names that HomeKit uses in a characteristic's metadata, so their spelling is
// part of the protocol.
inline constexpr std::string_view Percentage = "percentage";
inline constexpr std::string_view Celsius = "celsius";
inline constexpr std::string_view ArcDegrees = "arcdegrees";
inline constexpr std::string_view Seconds = "seconds";
inline constexpr std::string_view Lux = "lux";
}  // namespace unit

// For characteristics that no kind of row covers. Without an initial value reads give null.
CharacteristicPtr NewChar(TypeCode type, ValueFormat format, Permissions perms,
                          const Value& initial);

// A Bool, which has no range or unit. Its fields go straight to NewChar.
struct FlagMaker {
    TypeCode Type;
    Permissions Perms = ReadNotify;
    bool Initial = false;

    CharacteristicPtr operator()() const;
};

// A uint8 from 0 to Max in steps of 1.
struct EnumMaker {
    TypeCode Type;
    Permissions Perms = ReadNotify;
    // The highest value, not the number of values: a characteristic with the states 0, 1 and 2 has
    // a Max of 2.
    int Max = 1;
    // Isn't checked against Max or the valid values, so a row has to choose one that fits both.
    int Initial = 0;

    // The valid values are an argument and not a field, since a constexpr row can't hold a filled
    // vector. Without them each step from 0 to Max is open.
    CharacteristicPtr operator()(std::vector<int64_t> validValues = {}) const;
};

// From 0 to 100 in steps of 1.
struct PercentMaker {
    TypeCode Type;
    // Float even though the step is 1. Rows that need a whole-number format say so, as
    // BatteryLevel and Brightness do.
    ValueFormat Format = ValueFormat::Float;
    Permissions Perms = ReadNotify;
    int Initial = 0;

    CharacteristicPtr operator()() const;
};

// Each limit can be absent by itself. An absent one is handed on as absent and doesn't turn into
// 0.
struct Bounds {
    std::optional<double> Min = {};
    std::optional<double> Max = {};
    std::optional<double> Step = {};
};

// The general kind: EnumMaker and PercentMaker are shortcuts that end in a call of this one, so a
// change to its call reaches their rows too.
struct NumberMaker {
    TypeCode Type;
    ValueFormat Format = ValueFormat::Uint8;
    Permissions Perms = ReadNotify;
    // Only points to its text, which must outlive the row. The constants in unit and string
    // literals do.
    std::string_view Unit = {};
    Bounds Range = {};
    // The default is the value 0, not the absence of one. A row that should start without a value
    // has to say std::nullopt, as SwitchEvent() does.
    std::optional<double> Initial = 0;  // without one reads give null

    CharacteristicPtr operator()(std::vector<int64_t> validValues = {}) const;
};

// The call cuts its text to maxTextCharacters, so callers can pass a name of any length.
struct TextMaker {
    TypeCode Type;
    // Read alone, unlike the numeric kinds: a text that can change needs Notify from its row, as
    // in ConfiguredName.
    Permissions Perms = Read;

    CharacteristicPtr operator()(const std::string& text) const;
};

// The value is a block of bytes in HomeKit's TLV8 encoding. The call takes it as given and doesn't
// check that it parses.
struct TlvMaker {
    TypeCode Type;
    Permissions Perms = Read;
    // Copied onto the characteristic by the call. It is independent of WriteResponse:
    // SetupEndpoints has this one alone, and SetupDataStream has both.
    bool AnswersEachWriter = false;

    CharacteristicPtr operator()(const Bytes& initial = {}) const;
};

inline constexpr FlagMaker On{.Type = characteristic::On, .Perms = ReadWriteNotify};
inline constexpr FlagMaker MotionDetected{.Type = characteristic::MotionDetected};
// Starts as true, so a device that never reports otherwise counts as active.
inline constexpr FlagMaker StatusActive{.Type = characteristic::StatusActive, .Initial = true};
inline constexpr FlagMaker ManuallyDisabled{.Type = characteristic::ManuallyDisabled};
inline constexpr FlagMaker Mute{.Type = characteristic::Mute, .Perms = ReadWriteNotify};
inline constexpr FlagMaker OutletInUse{.Type = characteristic::OutletInUse};
// TimedWrite is added to the usual three permissions here, and likewise in the two rows below.
inline constexpr FlagMaker StreamingEnabled{.Type = characteristic::StreamingEnabled,
                                            .Perms = ReadWriteNotify | TimedWrite,
                                            .Initial = true};
inline constexpr FlagMaker OperatingModeIndicator{.Type = characteristic::OperatingModeIndicator,
                                                  .Perms = ReadWriteNotify | TimedWrite,
                                                  .Initial = true};
inline constexpr FlagMaker MotionEnabled{
    .Type = characteristic::MotionEnabled, .Perms = ReadWriteNotify | TimedWrite, .Initial = true};

// A uint8 of 0 or 1, where OutletInUse is a Bool. The two aren't interchangeable, since their
// values have different formats.
inline constexpr EnumMaker InUse{.Type = characteristic::InUse};
// Writable and starts at 1, so an accessory shows as configured from the beginning.
inline constexpr EnumMaker IsConfigured{
    .Type = characteristic::IsConfigured, .Perms = ReadWriteNotify, .Initial = 1};
inline constexpr EnumMaker ProgramMode{.Type = characteristic::ProgramMode, .Max = 2};
// The device's own word that it is tampered with, worn out or switched off. The accessory's
// presence shows here by itself.
inline constexpr EnumMaker StatusFault{.Type = characteristic::StatusFault};
inline constexpr EnumMaker StatusLowBattery{.Type = characteristic::StatusLowBattery};
inline constexpr EnumMaker ChargingState{.Type = characteristic::ChargingState, .Max = 2};
inline constexpr EnumMaker ContactState{.Type = characteristic::ContactState};
inline constexpr EnumMaker LeakDetected{.Type = characteristic::LeakDetected};
inline constexpr EnumMaker OccupancyDetected{.Type = characteristic::OccupancyDetected};
inline constexpr EnumMaker SmokeDetected{.Type = characteristic::SmokeDetected};
inline constexpr EnumMaker CODetected{.Type = characteristic::CODetected};
// Starts at 3 while LockTargetState starts at 0, so the two differ until a driver sets them.
inline constexpr EnumMaker LockCurrentState{
    .Type = characteristic::LockCurrentState, .Max = 3, .Initial = 3};
// Max stays at 1, so a controller can ask for two states, although LockCurrentState can report
// four, 0 to 3.
inline constexpr EnumMaker LockTargetState{.Type = characteristic::LockTargetState,
                                           .Perms = ReadWriteNotify};
// Starts at 3, the same number with which SecurityTargetState() starts, so a new accessory's two
// states agree. Its Max is one above the target's, which leaves a state that can be reported but
// not asked for.
inline constexpr EnumMaker SecurityCurrentState{
    .Type = characteristic::SecurityCurrentState, .Max = 4, .Initial = 3};
inline constexpr EnumMaker CurrentHeatingCooling{.Type = characteristic::CurrentHeatingCooling,
                                                 .Max = 2};
inline constexpr EnumMaker CurrentHumidifierState{.Type = characteristic::CurrentHumidifierState,
                                                  .Max = 3};
// Controllers can't write this one, unlike HomeKitCameraActive, which has the same range and
// start.
inline constexpr EnumMaker ThirdPartyCameraActive{.Type = characteristic::ThirdPartyCameraActive,
                                                  .Initial = 1};
// Takes EnumMaker's start of 0, so recorded audio is off until a controller turns it on. The
// camera switches below start at 1.
inline constexpr EnumMaker RecordingAudioActive{.Type = characteristic::RecordingAudioActive,
                                                .Perms = ReadWriteNotify | TimedWrite};
inline constexpr EnumMaker HomeKitCameraActive{
    .Type = characteristic::HomeKitCameraActive, .Perms = ReadWriteNotify, .Initial = 1};
inline constexpr EnumMaker EventSnapshotsActive{
    .Type = characteristic::EventSnapshotsActive, .Perms = ReadWriteNotify, .Initial = 1};
inline constexpr EnumMaker PeriodicSnapshotsActive{
    .Type = characteristic::PeriodicSnapshotsActive, .Perms = ReadWriteNotify, .Initial = 1};

inline constexpr PercentMaker CurrentHumidity{.Type = characteristic::CurrentHumidity};
// The writable counterpart of CurrentHumidity. Both are Float from 0 to 100, so a threshold and a
// measurement compare directly.
inline constexpr PercentMaker HumidifierThreshold{.Type = characteristic::HumidifierThreshold,
                                                  .Perms = ReadWriteNotify};
inline constexpr PercentMaker RotationSpeed{.Type = characteristic::RotationSpeed,
                                            .Perms = ReadWriteNotify};
inline constexpr PercentMaker WaterLevel{.Type = characteristic::WaterLevel};
inline constexpr PercentMaker Saturation{.Type = characteristic::Saturation,
                                         .Perms = ReadWriteNotify};
// Starts full, so a battery device doesn't look empty before its first report.
inline constexpr PercentMaker BatteryLevel{
    .Type = characteristic::BatteryLevel, .Format = ValueFormat::Uint8, .Initial = 100};
inline constexpr PercentMaker Volume{.Type = characteristic::Volume,
                                     .Format = ValueFormat::Uint8,
                                     .Perms = ReadWriteNotify,
                                     .Initial = 100};
// Int, where Volume has Uint8: rows with the same range can still differ in format.
inline constexpr PercentMaker Brightness{.Type = characteristic::Brightness,
                                         .Format = ValueFormat::Int,
                                         .Perms = ReadWriteNotify,
                                         .Initial = 100};

// Up to 3600 seconds, which is one hour. RemainingDuration has the same range, so the time left of
// the longest run still fits there; change both together.
inline constexpr NumberMaker SetDuration{.Type = characteristic::SetDuration,
                                         .Format = ValueFormat::Uint32,
                                         .Perms = ReadWriteNotify,
                                         .Unit = unit::Seconds,
                                         .Range = {.Min = 0, .Max = 3600, .Step = 1}};
// Keeps ReadNotify: controllers follow the countdown but can't set it.
inline constexpr NumberMaker RemainingDuration{.Type = characteristic::RemainingDuration,
                                               .Format = ValueFormat::Uint32,
                                               .Unit = unit::Seconds,
                                               .Range = {.Min = 0, .Max = 3600, .Step = 1}};
// The negative Min lets readings below freezing, such as -12.5, fall within the range.
inline constexpr NumberMaker CurrentTemperature{.Type = characteristic::CurrentTemperature,
                                                .Format = ValueFormat::Float,
                                                .Unit = unit::Celsius,
                                                .Range = {.Min = -270, .Max = 100, .Step = 0.1}};
// Gives no Step, so that one stays unset on the characteristic, while Min and Max are passed on.
inline constexpr NumberMaker Hue{.Type = characteristic::Hue,
                                 .Format = ValueFormat::Float,
                                 .Perms = ReadWriteNotify,
                                 .Unit = unit::ArcDegrees,
                                 .Range = {.Min = 0, .Max = 360}};
// Has no Range at all, so Min, Max and Step stay unset and only the format limits the count.
inline constexpr NumberMaker ActiveTransitionCount{.Type = characteristic::ActiveTransitionCount,
                                                   .Format = ValueFormat::Uint8};
// The bounds 0 and 255 are those of a uint8. Step stays unset, as in Hue.
inline constexpr NumberMaker WebRTCActiveSessions{.Type = characteristic::WebRTCActiveSessions,
                                                  .Format = ValueFormat::Uint8,
                                                  .Range = {.Min = 0, .Max = 255}};

inline constexpr TextMaker Name{.Type = characteristic::Name};
inline constexpr TextMaker Version{.Type = characteristic::Version};
// The one text row that controllers can write. The cut to maxTextCharacters covers the starting
// text; a later write doesn't pass through this row.
inline constexpr TextMaker ConfiguredName{.Type = characteristic::ConfiguredName,
                                          .Perms = ReadWriteNotify};

inline constexpr TlvMaker SupportedVideo{.Type = characteristic::SupportedVideo};
inline constexpr TlvMaker SupportedAudio{.Type = characteristic::SupportedAudio};
inline constexpr TlvMaker SupportedRTP{.Type = characteristic::SupportedRTP};
inline constexpr TlvMaker SelectedStream{.Type = characteristic::SelectedStream,
                                         .Perms = Read | Write};
// Without WriteResponse the answer doesn't come back with the write, so a controller writes its
// request and then reads the answer.
inline constexpr TlvMaker SetupEndpoints{
    .Type = characteristic::SetupEndpoints, .Perms = Read | Write, .AnswersEachWriter = true};
// Adds Notify to TlvMaker's Read, so that subscribers can learn of a change without asking again.
inline constexpr TlvMaker StreamingStatus{.Type = characteristic::StreamingStatus,
                                          .Perms = ReadNotify};
inline constexpr TlvMaker SupportedDataStream{.Type = characteristic::SupportedDataStream};
// WriteResponse lets the answer travel in the reply to the write itself, in contrast to
// SetupEndpoints.
inline constexpr TlvMaker SetupDataStream{.Type = characteristic::SetupDataStream,
                                          .Perms = Read | Write | WriteResponse,
                                          .AnswersEachWriter = true};
inline constexpr TlvMaker TransitionControl{.Type = characteristic::TransitionControl,
                                            .Perms = Read | Write | WriteResponse};
inline constexpr TlvMaker SupportedTransitions{.Type = characteristic::SupportedTransitions};
inline constexpr TlvMaker SupportedRecording{.Type = characteristic::SupportedRecording,
                                             .Perms = ReadNotify};
inline constexpr TlvMaker SupportedVideoRecording{.Type = characteristic::SupportedVideoRecording,
                                                  .Perms = ReadNotify};
inline constexpr TlvMaker SupportedAudioRecording{.Type = characteristic::SupportedAudioRecording,
                                                  .Perms = ReadNotify};
inline constexpr TlvMaker SelectedRecording{.Type = characteristic::SelectedRecording,
                                            .Perms = ReadWriteNotify};
inline constexpr TlvMaker CapabilitiesConfig{.Type = characteristic::CapabilitiesConfig};
inline constexpr TlvMaker CameraZones{.Type = characteristic::CameraZones, .Perms = Read | Write};
inline constexpr TlvMaker SupportedVideoTiers{.Type = characteristic::SupportedVideoTiers,
                                              .Perms = ReadNotify};
inline constexpr TlvMaker SupportedAudioTiers{.Type = characteristic::SupportedAudioTiers,
                                              .Perms = ReadNotify};
// Has the same permissions as the characteristics from WebRTCControl(): each write can be answered
// in its own reply.
inline constexpr TlvMaker RTPStreamingControl{.Type = characteristic::RTPStreamingControl,
                                              .Perms = Read | Write | WriteResponse};
inline constexpr TlvMaker WebRTCSupportedVideo{.Type = characteristic::WebRTCSupportedVideo,
                                               .Perms = ReadNotify};
inline constexpr TlvMaker WebRTCSupportedAudio{.Type = characteristic::WebRTCSupportedAudio,
                                               .Perms = ReadNotify};
inline constexpr TlvMaker ContributingSensors{.Type = characteristic::ContributingSensors,
                                              .Perms = ReadNotify};

// Characteristics with a list of valid values, or with parameters.

CharacteristicPtr Active();
CharacteristicPtr SecurityTargetState();  // at home, away or disarmed; no night mode
CharacteristicPtr SwitchEvent();          // a button with single presses; it never has a value
// The index has to be within 1 to 255; it becomes the value, and controllers can only read it.
CharacteristicPtr ServiceLabelIndex(int index);
// The type has to be within 0 to 3, and becomes the starting value unchecked.
CharacteristicPtr ValveType(int type);
// The 16 bytes become the value in the order given. It is read-only and has the Data format, for
// which there is no kind of row.
CharacteristicPtr SensorUUID(const std::array<uint8_t, 16>& id);
CharacteristicPtr ColorTemperature(int min, int max);         // in mireds; 0 is 140 and 500
CharacteristicPtr TargetTemperature(double min, double max);  // in °C; 0 is 10 and 38
// The list limits what is valid but doesn't set the start, which is 0.
CharacteristicPtr TargetHeatingCooling(std::vector<int64_t> valid);
// The order of the list matters here and in DisplayUnits: its first entry is the starting value,
// so {1, 2} starts at 1.
CharacteristicPtr TargetHumidifierState(std::vector<int64_t> valid);
CharacteristicPtr DisplayUnits(std::vector<int64_t> valid);
CharacteristicPtr WebRTCControl(TypeCode type);  // one of the control points of a WebRTC session

// Each field may be left out. NewInfo puts default texts in place of an empty manufacturer, model,
// serial or firmware. Name comes first, so NewInfo({"Lamp"}) is enough for a simple accessory.
struct Info {
    std::string Name = {};
    std::string Manufacturer = {};
    std::string Model = {};
    std::string Serial = {};
    std::string Firmware = {};
    // Runs on a write to the Identify characteristic, whatever value is written. NewInfo copies
    // it, so whatever it refers to has to live as long as the service.
    std::function<void()> Identify = {};
};

// A service without instance ids. Null characteristics are left out: the device doesn't have them.
ServicePtr NewService(TypeCode type, std::vector<CharacteristicPtr> characteristics);
// The accessory information service, which is the first one of every accessory.
ServicePtr NewInfo(const Info& info);
// The protocol information service; the caller sets its instance ids.
ServicePtr NewProtocolInfo();

}  // namespace tarnwel::hap
