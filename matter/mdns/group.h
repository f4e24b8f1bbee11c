#pragma once

#include <memory>

#include "platform/net/udp.h"

// The groups of multicast DNS, one in each family.

namespace tarnwel::mdns {

enum class Family { IPv4, IPv6 };

// Where everybody on the interface hears it.
net::Endpoint groupOn(Family family, uint32_t interfaceIndex);

// A socket that sends to the group through this interface, from `port`, and receives what is sent
// to it alone.
Result<std::unique_ptr<net::UdpSocket>> openFor(Family family, uint32_t interfaceIndex,
                                                uint16_t port);

// A socket that receives what is sent to everybody on the interface, and nothing else: so it takes
// no message from others with the same port.
Result<std::unique_ptr<net::UdpSocket>> joinedOn(Family family, uint32_t interfaceIndex);

}  // namespace tarnwel::mdns
