#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/json/record.h"

// Describes the helper to the home app, so that the app can show accessories and settings of kinds
// that it doesn't know.
namespace tarnwel::helper {

struct ManifestBridge {
    std::string Type = "bridge";
    int Protocol = 2;  // the version of the manifest and of the settings' cluster
    std::string Version;
    std::vector<std::string> Notify;  // how alerts reach the household
    std::string TimeZone;
    std::string Page;
    std::string Host;
    std::vector<std::string> Addresses;
    int WebPort = 0;
    int Grow = 0;  // how many accessories the app may request at once
    std::string WebCert;
};

struct ManifestPart {
    std::string Role;
    int Offset = 0;              // from the accessory's first endpoint
    std::string Characteristic;  // "power", "button", "contact", "brightness", "temperature"
    std::string Active;          // the contact's state that means yes: "open" or "closed"
};

struct ManifestSetting {
    std::string Role;
    uint32_t Attribute = 0;
    std::string Type;  // "uint", "int", "string", "day", "token", "source", "sources"
    int64_t Min = 0;
    int64_t Max = 0;
    int64_t MaxBytes = 0;
    std::string Unit;
    int64_t Scale = 0;  // the divisor for the number
    bool ReadOnly = false;
    bool Manage = false;  // only for controllers that may manage the bridge
};

struct ManifestKind {
    std::string Type = "kind";
    std::string Kind;   // "timer"
    std::string Model;  // "Tarnwel Timer"
    std::string Label;  // "Timers"
    int Count = 0;
    int Max = 0;
    std::string Flag;  // "-timers"
    int Endpoint = 0;  // the first of accessory 1
    int Step = 0;      // from there to the first of accessory 2
    std::vector<ManifestPart> Parts;
    std::vector<ManifestSetting> Settings;
    int64_t HoldSeconds = 0;
};

void Describe(json::Fields& fields, ManifestBridge& bridge);
void Describe(json::Fields& fields, ManifestKind& kind);

}  // namespace tarnwel::helper
