#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "homekit/hap/makers.h"
#include "internal/driver/kit/hold.h"

// Parts for the services of a television, its speaker and its inputs. Each driver chooses among
// them and has its own order, which decides the ids that a home remembers.
namespace tarnwel::driver::tv {

// The keys of the Home app's remote.
enum class Key : uint8_t {
    Rewind,
    FastForward,
    NextTrack,
    PreviousTrack,
    Up,
    Down,
    Left,
    Right,
    Select,
    Back,
    Exit,
    PlayPause,
    Information = 15,
};

// A row of a driver's table of keys.
struct KeyCode {
    tv::Key Key;
    std::string_view Code;  // the device's code for the key
};

// Values of the characteristics named in the comments.
inline constexpr int AlwaysDiscoverable = 1;  // SleepDiscoveryMode
inline constexpr int RelativeVolume = 1;      // VolumeControlType
inline constexpr int AbsoluteVolume = 3;
inline constexpr int VolumeUp = 0;  // VolumeSelector
inline constexpr int VolumeDown = 1;
inline constexpr int TunerInput = 2;  // InputSourceType
inline constexpr int HdmiInput = 3;
inline constexpr int ApplicationInput = 10;
inline constexpr int Shown = 0;  // CurrentVisibilityState

// Unlike hap::Active it lists no valid values.
inline constexpr hap::EnumMaker Active{.Type = hap::characteristic::Active,
                                       .Perms = hap::ReadWriteNotify};
inline constexpr hap::EnumMaker SleepDiscoveryMode{.Type = hap::characteristic::SleepDiscoveryMode,
                                                   .Initial = AlwaysDiscoverable};
hap::CharacteristicPtr VolumeControlType(int kind);
hap::CharacteristicPtr InputSourceType(int kind);
hap::CharacteristicPtr Identifier(size_t number);  // of an input, from 1
hap::CharacteristicPtr ActiveIdentifier(size_t number);
// A uint8 without limits.
hap::CharacteristicPtr Unbounded(hap::TypeCode type, hap::Permissions perms, int initial = 0);

// These two return the characteristic, so that they can stand in a service's list. `action` gets a
// whole number; a truth value comes as 0 or 1.
hap::CharacteristicPtr OnWrite(hap::CharacteristicPtr characteristic,
                               std::function<Result<void>(int64_t)> action);
// The same for a value that the device reports too. The written value stands until the device
// reports it, or the action fails.
hap::CharacteristicPtr OnWrite(Hold& held, std::function<Result<void>(int64_t)> action);
// Ignores keys that are not in the table. The table must outlive the characteristic.
hap::CharacteristicPtr OnKey(hap::CharacteristicPtr remoteKey, std::span<const KeyCode> table,
                             std::function<Result<void>(std::string_view code)> press);

}  // namespace tarnwel::driver::tv
