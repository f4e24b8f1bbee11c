#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "internal/matterbridge/source.h"

// The devices that the mirror showed last: "matter-shown.json". A controller forgets a missing
// device with its room and rules, so a start without the HomeKit side shows the same devices again.
namespace tarnwel::matterbridge {

// One mirrored service, and the names that Matter gets for it.
struct shownService {
    const Source& source;
    const hap::Service& service;
    std::string name;
    std::string model;
};

Result<void> saveShown(const std::string& folder, const std::vector<shownService>& shown);

// The accessories are unreachable and have no driver; bridgerun::LastShown gives them values. Fails
// with system::ErrNotFound if nothing was saved, such as by earlier versions.
Result<std::vector<Source>> LastShown(const std::string& folder);

// Whether homes may know bridged devices: a file that can't be read may name some.
bool HasMirrored(const std::string& folder);

}  // namespace tarnwel::matterbridge
