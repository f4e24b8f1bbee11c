#pragma once

#include <memory>

#include "platform/net/udp.h"

// The groups of multicast DNS, one in each family.

namespace tarnwel::mdns {

enum class Family { IPv4, IPv6 };

// The address that reaches everybody on the interface.
net::Endpoint groupOn(Family family, uint32_t interfaceIndex);

// A socket that sends to the group through this interface, from `port`. It receives only what is
// sent to it directly.
Result<std::unique_ptr<net::UdpSocket>> openFor(Family family, uint32_t interfaceIndex,
                                                uint16_t port);

// A socket that sends from the group's port, and receives only what is sent to everybody on the
// interface. So it takes no messages from other sockets on the same port.
Result<std::unique_ptr<net::UdpSocket>> joinedOn(Family family, uint32_t interfaceIndex);

}  // namespace tarnwel::mdns
