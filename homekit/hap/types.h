/*
 * Gives names to the type codes by which HomeKit tells services and characteristics apart, so that
 * other code needn't spell out hex digits. A code is text, not a number: two codes are equal only
 * if they have the same characters, which is why all are written in capitals and without leading
 * zeros. The views point to string literals, so they can be copied and kept for as long as the
 * program runs. The services and the characteristics have a namespace each, and no code here
 * occurs in both.
 */
#pragma once

#include <string_view>

namespace tarnwel::hap {

// The type of a service or characteristic, in HomeKit's short form: the first digits of its UUID.
using TypeCode = std::string_view;

namespace service {

// Short for the UUID that starts with 0000003E. Written as "3e" or "003E" it would be another text
// and match nothing that is compared with this constant.
inline constexpr TypeCode AccessoryInformation = "3E";
inline constexpr TypeCode ProtocolInformation = "A2";
inline constexpr TypeCode Battery = "96";

// The digits are hexadecimal: "43" is 67. Code that needs the number must parse it with base 16.
inline constexpr TypeCode Lightbulb = "43";
inline constexpr TypeCode Outlet = "47";
inline constexpr TypeCode Switch = "49";
inline constexpr TypeCode Doorbell = "121";

inline constexpr TypeCode GarageDoorOpener = "41";
inline constexpr TypeCode LockMechanism = "45";
inline constexpr TypeCode SecuritySystem = "7E";

// Neighbours in a group needn't have neighbouring codes, here 4A, CF and D0, so don't derive a
// code from the one above it.
inline constexpr TypeCode Thermostat = "4A";
inline constexpr TypeCode IrrigationSystem = "CF";
inline constexpr TypeCode Valve = "D0";

// Codes can't be tested as a range, although these look like one: 81 is absent between 80 and 82,
// and 88 and 89 before 8A.
inline constexpr TypeCode CarbonMonoxideSensor = "7F";
inline constexpr TypeCode ContactSensor = "80";
inline constexpr TypeCode HumiditySensor = "82";
inline constexpr TypeCode LeakSensor = "83";
inline constexpr TypeCode LightSensor = "84";
inline constexpr TypeCode MotionSensor = "85";
inline constexpr TypeCode OccupancySensor = "86";
inline constexpr TypeCode SmokeSensor = "87";
inline constexpr TypeCode TemperatureSensor = "8A";

inline constexpr TypeCode Television = "D8";
inline constexpr TypeCode InputSource = "D9";
// The same code as Speaker below. The two names compare equal, so code that looks only at the type
// can't tell them apart, and a table keyed by type has one entry for both.
inline constexpr TypeCode TelevisionSpeaker = "113";

// Sorted as text, "110" comes before "43". An ordered container of codes therefore doesn't follow
// their numeric order.
inline constexpr TypeCode CameraRTPStreamManagement = "110";
inline constexpr TypeCode Microphone = "112";
// Equal to TelevisionSpeaker, so a chain of comparisons that tests both names never gets to the
// second one.
inline constexpr TypeCode Speaker = "113";
inline constexpr TypeCode DataStreamTransportManagement = "129";
inline constexpr TypeCode CameraRecordingManagement = "204";
inline constexpr TypeCode CameraOperatingMode = "21A";
// From here on the codes have four digits. Code that stores or prints a code must not assume two
// or three.
inline constexpr TypeCode CameraCapabilities = "8010";
inline constexpr TypeCode CameraMotionZones = "8021";
inline constexpr TypeCode CameraMultiTierStreamManagement = "8031";
inline constexpr TypeCode CameraGlobalOperatingMode = "8032";
inline constexpr TypeCode CameraWebRTCStreamManagement = "8033";

}  // namespace service

namespace characteristic {

// Names and health
inline constexpr TypeCode Identify = "14";
// Characteristics start again at low numbers. Their codes are still distinct from the service
// codes above, so a bare code from this file belongs to just one of the two lists.
inline constexpr TypeCode Manufacturer = "20";
inline constexpr TypeCode Model = "21";
inline constexpr TypeCode Name = "23";
inline constexpr TypeCode SerialNumber = "30";
inline constexpr TypeCode Version = "37";
inline constexpr TypeCode FirmwareRevision = "52";
inline constexpr TypeCode ConfiguredName = "E3";
// Groups here follow the use, not the number: CB stands between E3 and 75. Search for the digits
// before adding a code, as it may be in another group.
inline constexpr TypeCode ServiceLabelIndex = "CB";
inline constexpr TypeCode StatusActive = "75";
inline constexpr TypeCode StatusFault = "77";
inline constexpr TypeCode BatteryLevel = "68";
inline constexpr TypeCode StatusLowBattery = "79";
inline constexpr TypeCode ChargingState = "8F";

// Switches and lights
inline constexpr TypeCode On = "25";
inline constexpr TypeCode OutletInUse = "26";
inline constexpr TypeCode SwitchEvent = "73";
// A single digit is a complete code. Padding it to "08" would make a different text.
inline constexpr TypeCode Brightness = "8";
inline constexpr TypeCode Hue = "13";
inline constexpr TypeCode Saturation = "2F";
inline constexpr TypeCode ColorTemperature = "CE";
inline constexpr TypeCode TransitionControl = "143";
inline constexpr TypeCode SupportedTransitions = "144";
inline constexpr TypeCode ActiveTransitionCount = "24B";

// Sensors
inline constexpr TypeCode CurrentHumidity = "10";
// Hexadecimal too, so this is 17 and not eleven.
inline constexpr TypeCode CurrentTemperature = "11";
inline constexpr TypeCode MotionDetected = "22";
inline constexpr TypeCode CODetected = "69";
inline constexpr TypeCode ContactState = "6A";
inline constexpr TypeCode AmbientLightLevel = "6B";
inline constexpr TypeCode LeakDetected = "70";
inline constexpr TypeCode OccupancyDetected = "71";
inline constexpr TypeCode SmokeDetected = "76";

// Doors, locks and alarms
inline constexpr TypeCode CurrentDoorState = "E";
// The current and the target state are separate characteristics with unrelated codes, E and 32. A
// change to one constant says nothing about the other.
inline constexpr TypeCode TargetDoorState = "32";
inline constexpr TypeCode ObstructionDetected = "24";
inline constexpr TypeCode LockCurrentState = "1D";
inline constexpr TypeCode LockTargetState = "1E";
inline constexpr TypeCode SecurityCurrentState = "66";
inline constexpr TypeCode SecurityTargetState = "67";

// Climate
inline constexpr TypeCode CurrentHeatingCooling = "F";
// As with the doors, the target is a characteristic of its own: F is the current mode and 33 the
// wanted one.
inline constexpr TypeCode TargetHeatingCooling = "33";
inline constexpr TypeCode TargetTemperature = "35";
inline constexpr TypeCode DisplayUnits = "36";
inline constexpr TypeCode RotationSpeed = "29";
inline constexpr TypeCode CurrentHumidifierState = "B3";
inline constexpr TypeCode TargetHumidifierState = "B4";
inline constexpr TypeCode WaterLevel = "B5";
inline constexpr TypeCode HumidifierThreshold = "CA";

// Valves
inline constexpr TypeCode Active = "B0";
// D1 to D6 follow directly on the code of the Valve service, D0, which is in the other namespace.
inline constexpr TypeCode ProgramMode = "D1";
inline constexpr TypeCode InUse = "D2";
inline constexpr TypeCode SetDuration = "D3";
inline constexpr TypeCode RemainingDuration = "D4";
inline constexpr TypeCode ValveType = "D5";
inline constexpr TypeCode IsConfigured = "D6";

// Televisions and speakers
inline constexpr TypeCode InputSourceType = "DB";
inline constexpr TypeCode PowerModeSelection = "DF";
inline constexpr TypeCode RemoteKey = "E1";
inline constexpr TypeCode Identifier = "E6";
// One digit away from Identifier, E6, and easily confused with it: this one names the chosen
// input, the other belongs to each input.
inline constexpr TypeCode ActiveIdentifier = "E7";
inline constexpr TypeCode SleepDiscoveryMode = "E8";
inline constexpr TypeCode VolumeControlType = "E9";
inline constexpr TypeCode VolumeSelector = "EA";
inline constexpr TypeCode CurrentVisibilityState = "135";
// Not in numeric order with its neighbours: 119 and 11A come after 135.
inline constexpr TypeCode Volume = "119";
inline constexpr TypeCode Mute = "11A";

// Cameras
inline constexpr TypeCode SupportedVideo = "114";
// 114 to 118 follow on the speaker's service code, 113, but are characteristics.
inline constexpr TypeCode SupportedAudio = "115";
inline constexpr TypeCode SupportedRTP = "116";
inline constexpr TypeCode SelectedStream = "117";
inline constexpr TypeCode SetupEndpoints = "118";
inline constexpr TypeCode StreamingStatus = "120";
inline constexpr TypeCode SupportedDataStream = "130";
inline constexpr TypeCode SetupDataStream = "131";
inline constexpr TypeCode SupportedRecording = "205";
inline constexpr TypeCode SupportedVideoRecording = "206";
inline constexpr TypeCode SupportedAudioRecording = "207";
inline constexpr TypeCode SelectedRecording = "209";
// 21B to 21D continue from the service CameraOperatingMode, 21A.
inline constexpr TypeCode HomeKitCameraActive = "21B";
inline constexpr TypeCode ThirdPartyCameraActive = "21C";
inline constexpr TypeCode OperatingModeIndicator = "21D";
inline constexpr TypeCode EventSnapshotsActive = "223";
inline constexpr TypeCode PeriodicSnapshotsActive = "225";
inline constexpr TypeCode RecordingAudioActive = "226";
inline constexpr TypeCode ManuallyDisabled = "227";
// One above the service CameraCapabilities, 8010. CameraZones, 8022, is likewise one above
// CameraMotionZones, 8021.
inline constexpr TypeCode CapabilitiesConfig = "8011";
inline constexpr TypeCode CameraZones = "8022";
inline constexpr TypeCode StreamingEnabled = "8041";
inline constexpr TypeCode SupportedVideoTiers = "8043";
inline constexpr TypeCode SupportedAudioTiers = "8044";
inline constexpr TypeCode RTPStreamingControl = "8045";
inline constexpr TypeCode WebRTCActiveSessions = "8057";
inline constexpr TypeCode WebRTCSupportedVideo = "8059";
// Hex counting goes on after 8059 with 805A, not 8060.
inline constexpr TypeCode WebRTCSupportedAudio = "805A";
inline constexpr TypeCode SensorUUID = "805B";
inline constexpr TypeCode ContributingSensors = "8086";
inline constexpr TypeCode MotionEnabled = "8087";

}  // namespace characteristic

}  // namespace tarnwel::hap
