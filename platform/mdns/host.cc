/*
 * Makes a host name from a hardware address, and picks the addresses of an interface that others
 * can use.
 */
#include "platform/mdns/host.h"

#include "base/text.h"

namespace tarnwel::mdns {

std::string HostFromMAC(ByteView hardwareAddress) { return HexUpper(hardwareAddress); }

std::vector<net::Address> InterfaceAddrs(const net::Interface& interface) {
    std::vector<net::Address> addresses;
    for (const auto& prefix : interface.Addresses) {
        const auto& address = prefix.Base;
        if (address.IsLoopback() || address.IsMulticast() || address.IsUnspecified()) continue;
        // A zone means something only on this host.
        addresses.push_back(address.WithZone(0));
    }
    return addresses;
}

}  // namespace tarnwel::mdns
