#pragma once

#include <string>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::bridge {

// Removes all pairings of the bridges and cameras in this folder and below it. None may be open.
Result<void> ForgetHomes(const std::string& folder, Clock& clock);

}  // namespace tarnwel::bridge
