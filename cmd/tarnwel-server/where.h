#pragma once

#include <functional>
#include <string>
#include <vector>

#include "internal/helper/where.h"
#include "platform/net/interfaces.h"

namespace tarnwel {

// Gives a function that tells the current address of the web page that listens here.
std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin);

// The IPv4 addresses at which others on the network reach this machine.
std::vector<std::string> networkAddresses(const std::vector<net::Interface>& interfaces);

}  // namespace tarnwel
