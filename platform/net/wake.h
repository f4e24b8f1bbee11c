#pragma once

#include <string>
#include <string_view>

#include "platform/net/address.h"

// Wake-on-LAN turns on devices that answer nothing while they are off.
namespace tarnwel::net {

// A hardware address that a person typed, in the form of MAC. Accepts "a8:23:fe:01:02:03",
// "A8-23-FE-01-02-03" and "a823.fe01.0203", and returns "" for all else. Stricter than MAC, since a
// typing mistake would show only as a device that never wakes.
std::string TypedMAC(std::string_view text);

// Sends the packet to the IPv4 broadcast addresses that reach a host: the limited broadcast uses
// one network interface only, which may not be the host's, so the host's network follows, as if it
// were a /24. Success means only that one datagram was sent.
Result<void> Broadcast(ByteView packet, const Endpoint& host);

// Broadcasts the packet that turns on the device with this address. `host` may be none.
Result<void> Wake(std::string_view mac, const Address& host = {});

}  // namespace tarnwel::net
