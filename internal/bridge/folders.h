#pragma once

#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::bridge {

// A name for a folder: letters, digits and "-" stay, every other character becomes "-".
std::string plainName(std::string_view name);

// Removes all pairings of the bridges and cameras in this folder and below it. None may be open.
Result<void> ForgetHomes(const std::string& folder, Clock& clock);

}  // namespace tarnwel::bridge
