#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/json/record.h"
#include "platform/push/keys.h"

// Ring's records of an account's devices and locations.
namespace tarnwel::ring {

// A camera's report on itself. Missing values are empty.
struct Health {
    std::optional<bool> Connected;
    std::optional<int> RSSI;  // dBm
    std::string RSSICategory;
    std::string PacketLoss;
    std::string Network;
    bool OnMains = false;
    std::optional<int> Battery;  // percent
    std::string BatteryCategory;
    std::string RunMode;

    std::string Summary() const;  // "wifi -62 dBm (good), on mains"
    std::string Key() const;      // changes with a category, not with every dBm and percent
};

// What is wrong with a device.
struct AlertList {
    std::string Connection;
    std::string Battery;  // "low"

    bool Offline() const { return Connection == "offline"; }
};

// A camera, doorbell or intercom.
struct Camera {
    struct SettingList {
        bool LiveViewDisabled = false;
        std::optional<bool> MotionDetection;
        std::string PowerMode;
    };

    int64_t ID = 0;
    std::string Description;  // its name
    std::string Kind;         // its model
    std::string LocationID;
    AlertList Alerts;
    bool Subscribed = false;  // rings are pushed
    bool SubscribedMotions = false;
    SettingList Settings;
    bool Doorbell = false;  // set by Devices::Cameras

    // These differ in type from model to model, so they are kept as they came.
    std::optional<json::Value> LEDStatus;
    json::Value Siren;
    json::Value Battery;
    json::Value Battery2;
    json::Value HealthReport;

    Health HealthOf() const;
    std::optional<int> BatteryLevel() const;  // the lower one, 0 to 100; none without battery
    bool OnBattery() const;
    bool HasLight() const { return LEDStatus.has_value(); }
    bool LightOn() const { return LEDStatus && LEDStatus->Text() == "on"; }
    bool HasSiren() const { return !Siren.IsNull(); }
    bool SirenOn() const { return Siren["seconds_remaining"].Whole() > 0; }
    bool Offline() const { return Alerts.Offline(); }
    bool SnapshotsBlocked() const { return !Settings.MotionDetection.value_or(true); }
};

struct Chime {
    struct Snooze {
        double SecondsLeft = 0;
    };

    int64_t ID = 0;
    std::string Description;
    std::string LocationID;
    AlertList Alerts;
    Snooze DoNotDisturb;

    bool Offline() const { return Alerts.Offline(); }
    bool Snoozed() const { return DoNotDisturb.SecondsLeft > 0; }
};

// The device listing.
struct Devices {
    struct Hub {
        std::string LocationID;
    };

    std::vector<Camera> Doorbots;
    std::vector<Camera> AuthorizedDoorbots;  // shared with the account
    std::vector<Camera> StickupCams;
    std::vector<Hub> BaseStations;  // of the alarm
    std::vector<Hub> BeamsBridges;  // of the lights
    std::vector<Chime> Chimes;
    std::vector<Camera> Other;

    std::set<std::string> Missing;  // names of lists that the answer doesn't have

    std::vector<Camera> Cameras() const;  // own doorbells, cameras, shared doorbells
    std::vector<Camera> Intercoms() const;
};

// A location: one home of the account.
struct Place {
    std::string ID;
    std::string Name;
};

// The mode of a location without an alarm, as a replacement for arming.
struct LocationMode {
    std::string Mode;  // "home", "away", "disarmed"
    bool ReadOnly = false;

    bool Switchable() const;
};

// A ticket for the socket of a location's hubs.
struct Ticket {
    struct Asset {
        std::string UUID;
        std::string Kind;
    };

    std::vector<Asset> Assets;
    std::string Host;
    std::string Secret;

    std::vector<std::string> Hubs() const;  // their ids
    std::string SocketURL() const;
};

void Describe(json::Fields& fields, Camera& camera);
void Describe(json::Fields& fields, Devices& devices);
void Describe(json::Fields& fields, Place& place);
void Describe(json::Fields& fields, LocationMode& mode);
void Describe(json::Fields& fields, Ticket& ticket);

// A sign-in made by another program.
struct ExportedToken {
    std::string Refresh;
    std::string HardwareID;                 // may be empty
    std::optional<push::Credentials> Push;  // only when they are complete
};

// Takes a bare refresh token, or base64 of {"rt": token, "hid": hardware id, "pnc": credentials}.
ExportedToken ParseRefreshToken(std::string_view text);

}  // namespace tarnwel::ring
