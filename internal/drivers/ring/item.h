#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/json/record.h"

namespace tarnwel::ring {

// The kinds of items that use the cloud's API. All others are devices of a hub; see KindOf.
namespace kind {
inline constexpr const char* Camera = "camera";  // or doorbell
inline constexpr const char* Light = "light";    // of a camera
inline constexpr const char* Siren = "siren";    // the same
inline constexpr const char* Chime = "chime";
inline constexpr const char* Intercom = "intercom";
inline constexpr const char* Mode = "mode";  // of a location
}  // namespace kind

// One saved device: one accessory in Home.
struct Item {
    std::string Kind;
    std::string ID;  // Ring's: a decimal number, a hub device's "zid", or a location's id
    std::string Name;
    std::string Location;
    bool Doorbell = false;        // of a camera
    std::string Type;             // of a hub's device: "sensor.flood-freeze"
    bool Motion = false;          // of a hub's light: it has a motion sensor
    bool SaveBattery = false;     // of a camera: fewer pictures
    std::optional<bool> Battery;  // of a camera; none if unknown
    bool ShowsBattery = false;    // a wired camera that Home first saw with a battery service
    bool Hidden = false;

    std::string Key() const;
    std::optional<int64_t> Number() const;  // the ID, if it is one
    bool IsCamera() const { return Kind == kind::Camera; }
    std::string Model() const;  // "Ring Doorbell", "Ring Camera", or the kind
    std::string Label() const;  // its name on one line, or its kind's
    // True for a device of a base station or a lighting bridge.
    bool IsOfHub() const;
};

void Describe(json::Fields& fields, Item& item);

}  // namespace tarnwel::ring
