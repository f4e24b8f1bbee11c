#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "platform/json/record.h"

// The user's home, as the companion app reports it.
namespace tarnwel::home {

inline constexpr size_t maxAccessories = 2000;
inline constexpr size_t maxControls = 100;  // per accessory
inline constexpr size_t maxIDSize = 64;

// The value of a control. At most one member is set; without any it is null.
struct Value {
    std::optional<bool> Bool;
    std::optional<double> Num;
    std::optional<std::string> Text;  // up to 256 octets

    bool IsNull() const { return !Bool && !Num && !Text; }
    std::optional<double> Number() const;  // a truth value counts as 1 or 0
    bool operator==(const Value&) const = default;
};

struct Control {
    std::string ID;
    std::string Kind;  // the app's name for it
    std::string Name;
    home::Value Value;
};

struct Accessory {
    std::string ID;
    std::string Name;
    std::string Room;  // the room's id
    std::optional<bool> Reachable;
    std::string Device;
    std::string Manufacturer;
    std::string Model;
    std::vector<Control> Controls;

    std::string Label() const { return Name.empty() ? "No name" : Name; }
    const Control* Find(std::string_view control) const;
    Control* Find(std::string_view control);
};

struct Room {
    std::string ID;
    std::string Name;
};

struct Snapshot {
    int64_t Version = 0;
    std::string Home;
    std::optional<WallTime> At;   // by the app's clock
    std::string TemperatureUnit;  // "C", "F" or ""
    std::vector<Room> Rooms;
    std::vector<Accessory> Accessories;
};

// A change at an accessory: a control's value, whether the accessory can be reached, or both.
struct Change {
    std::string Accessory;
    std::string Control;
    std::optional<home::Value> Value;
    std::optional<bool> Reachable;
    std::optional<WallTime> At;  // by the app's clock
};

struct Changes {
    int64_t Version = 0;
    std::vector<Change> List;
};

// Both check all limits. Their errors are for the app and its user.
Result<Snapshot> Decode(std::string_view text);
Result<Changes> DecodeChanges(std::string_view text);

}  // namespace tarnwel::home
