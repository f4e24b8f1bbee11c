#pragma once

#include <string>
#include <vector>

#include "base/result.h"
#include "internal/matterbridge/source.h"

// What the mirror showed last: "matter-shown.json". A controller forgets a device that is missing,
// with its room and its rules, so a start without the HomeKit side shows the same ones again.
namespace tarnwel::matterbridge {

// One mirrored service, and what Matter is told of it.
struct shownService {
    const Source& source;
    const hap::Service& service;
    std::string name;
    std::string model;
};

Result<void> saveShown(const std::string& folder, const std::vector<shownService>& shown);

// They are unreachable, and have neither values nor a driver. system::ErrNotFound if it wasn't
// noted, as by earlier versions.
Result<std::vector<Source>> LastShown(const std::string& folder);

bool HasMirrored(const std::string& folder);  // ever, so that homes may know bridged devices

}  // namespace tarnwel::matterbridge
