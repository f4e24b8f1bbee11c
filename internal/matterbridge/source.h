#pragma once

#include <string>

#include "homekit/hap/accessory.h"

namespace tarnwel::matterbridge {

// One accessory that a HomeKit bridge carries.
struct Source {
    std::string Driver;  // the word of the driver that made it
    std::string Bridge;  // the name of the main bridge or of a child bridge
    hap::AccessoryPtr Acc;
    std::string Vendor;       // what Matter is told; may be empty
    bool SharesName = false;  // that bridge is a child bridge with the main one's name
};

}  // namespace tarnwel::matterbridge
