#pragma once

#include <functional>
#include <string>
#include <vector>

#include "internal/helper/where.h"
#include "platform/net/interfaces.h"

namespace tarnwel {

// Tells where the web page that listens at this address is, afresh with each call.
std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin);

// The IPv4 addresses under which others in the network find this machine.
std::vector<std::string> networkAddresses(const std::vector<net::Interface>& interfaces);

}  // namespace tarnwel
