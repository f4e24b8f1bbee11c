#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace tarnwel::driver {

// A device's address as a person typed it, in the form to save and dial: an IP address, or a host
// name that can't change a URL or a header. `whenEmpty` is the failure when nothing was typed.
Result<std::string> CheckHost(std::string_view typed, std::string_view whenEmpty);

// A checked host as it stands in a URL: "fe80::1%eth0" becomes "[fe80::1%25eth0]".
std::string URLHost(std::string_view host);

// The hardware address under which the kernel knows the host at this IP address; else "".
std::string NeighborMAC(std::string_view host);

bool IsIP(std::string_view text);  // of either family, without a zone

}  // namespace tarnwel::driver
