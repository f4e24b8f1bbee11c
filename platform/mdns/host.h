#pragma once

#include <string>
#include <vector>

#include "base/bytes.h"
#include "platform/net/interfaces.h"

// Names and addresses of this host.

namespace tarnwel::mdns {

std::string HostFromMAC(ByteView hardwareAddress);  // "0242AC110002"

// The addresses at which others can reach it: no loopback, multicast or unspecified ones, no zones.
std::vector<net::Address> InterfaceAddrs(const net::Interface& interface);

}  // namespace tarnwel::mdns
