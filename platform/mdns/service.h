#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/mdns/message.h"
#include "platform/net/interfaces.h"

namespace tarnwel::mdns {

// A service that a host offers, as DNS-SD describes it.
struct Service {
    std::string Instance;
    Name Type;  // "_hap", "_tcp", "local"
    uint16_t Port = 0;
    std::vector<std::string> TXT;
    std::vector<std::string> Subtypes;  // labels, such as "_L3840"

    Name InstanceName() const;
    std::vector<Name> SubtypeNames() const;
    Result<void> validate() const;  // whether it can be advertised
};

bool fits(const Name& name);  // into a message

// Names and addresses of this host.

std::string HostFromMAC(ByteView hardwareAddress);  // "0242AC110002"

// The addresses at which others can reach it: no loopback, multicast or unspecified ones, no zones.
std::vector<net::Address> InterfaceAddrs(const net::Interface& interface);

}  // namespace tarnwel::mdns
