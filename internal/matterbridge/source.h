#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/accessory.h"

// What the mirror shows.
namespace tarnwel::matterbridge {

inline constexpr std::string_view ConfigFile = "matter.json";  // in the bridge folder

// The drivers whose accessories are shown in Matter too.
struct Config {
    std::vector<std::string> Drivers;
};

// Refuses keys other than "drivers", names that are not `known`, and repeated names.
Result<Config> Parse(std::string_view text, const std::vector<std::string>& known);
// Nothing if the folder has no such file.
Result<std::optional<Config>> Load(const std::string& folder,
                                   const std::vector<std::string>& known);

// An accessory on a HomeKit bridge.
struct Source {
    std::string Driver;  // the name of its driver
    std::string Bridge;  // the name of the main bridge or of a child bridge
    hap::AccessoryPtr Acc;
    std::string Vendor;       // for Matter; may be empty
    bool SharesName = false;  // its bridge is a child bridge with the main bridge's name
    std::string Folder = {};  // of its bridge; its last values are found by it
};

// The devices that the mirror showed last. A controller forgets a missing device with its room and
// rules, so a start without the HomeKit side shows them again. The accessories are unreachable and
// have no driver; bridgerun::LastShown gives them values. Fails with system::ErrNotFound if nothing
// was saved, such as by earlier versions.
Result<std::vector<Source>> LastShown(const std::string& folder);

// Whether homes may know bridged devices: a file that can't be read may name some.
bool HasMirrored(const std::string& folder);

// For this package only.

// One mirrored service, and the names that Matter gets for it.
struct shownService {
    const Source* source;
    const hap::Service* service;
    std::string name;
    std::string model;
};

Result<void> saveShown(const std::string& folder, const std::vector<shownService>& shown);

}  // namespace tarnwel::matterbridge
