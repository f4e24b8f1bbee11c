#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace tarnwel::driver {

// A device's address as a person typed it, in the form to save and dial: an IP address, or a host
// name that can't change a URL or a header. `whenEmpty` is the failure when nothing was typed.
Result<std::string> CheckHost(std::string_view typed, std::string_view whenEmpty);

bool IsIP(std::string_view text);  // of either family, without a zone

}  // namespace tarnwel::driver
