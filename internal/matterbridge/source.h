#pragma once

#include <string>

#include "homekit/hap/accessory.h"

namespace tarnwel::matterbridge {

// An accessory on a HomeKit bridge.
struct Source {
    std::string Driver;  // the name of its driver
    std::string Bridge;  // the name of the main bridge or of a child bridge
    hap::AccessoryPtr Acc;
    std::string Vendor;       // for Matter; may be empty
    bool SharesName = false;  // its bridge is a child bridge with the main bridge's name
    std::string Folder = {};  // of its bridge; its last values are found by it

    bool operator==(const Source&) const = default;
};

}  // namespace tarnwel::matterbridge
