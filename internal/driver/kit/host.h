#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace tarnwel::driver {

// Checks a device's address that a person typed, and returns it in the form to save and dial: an IP
// address, or a host name that can't change a URL or a header. An empty text fails with
// `whenEmpty`.
Result<std::string> CheckHost(std::string_view typed, std::string_view whenEmpty);

// A checked host in the form for a URL: "fe80::1%eth0" becomes "[fe80::1%25eth0]".
std::string URLHost(std::string_view host);

// The host's hardware address from the kernel's neighbour table, or "".
std::string NeighborMAC(std::string_view host);

bool IsIP(std::string_view text);  // of either family, without a zone

}  // namespace tarnwel::driver
