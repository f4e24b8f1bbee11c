#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/net/address.h"

// Wake-on-LAN turns on devices that answer nothing while they are off.
namespace tarnwel::driver {

struct HardwareAddress {
    std::array<uint8_t, 6> Octets{};

    // Accepts "a8:23:fe:01:02:03", "A8-23-FE-01-02-03" and "a823.fe01.0203". Stricter than
    // net::MAC, since a typing mistake would show only as a device that never wakes.
    static std::optional<HardwareAddress> Parse(std::string_view text);
    std::string Text() const;  // in the first of these forms
};

inline constexpr uint16_t WakePort = 9;

Bytes MagicPacket(const HardwareAddress& address);
net::Address LimitedBroadcast();  // 255.255.255.255
// The broadcast addresses that reach a host: the limited broadcast uses one network interface only,
// which may not be the host's, so the host's network follows, as if it were a /24.
std::vector<net::Address> BroadcastsFor(const net::Address& host);

// Sends one datagram to an IPv4 broadcast address.
Result<void> Broadcast(ByteView packet, const net::Endpoint& to);
using Broadcaster = std::function<Result<void>(ByteView packet, const net::Endpoint& to)>;

}  // namespace tarnwel::driver
