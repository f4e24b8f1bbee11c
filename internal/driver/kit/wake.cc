#include "internal/driver/kit/wake.h"

#include <algorithm>

#include "base/text.h"
#include "platform/net/neighbors.h"
#include "platform/net/udp.h"

namespace tarnwel::driver {
namespace {

constexpr int repeatsInMagicPacket = 16;

struct notation {
    char separator;
    size_t digits;  // in each group
};
constexpr notation notations[] = {{':', 2}, {'-', 2}, {'.', 4}};

}  // namespace

std::optional<HardwareAddress> HardwareAddress::Parse(std::string_view text) {
    for (const auto& form : notations) {
        std::string digits;
        const auto groups = Split(text, form.separator);
        for (const auto group : groups) digits += group;
        const auto whole = [&](std::string_view group) { return group.size() == form.digits; };

        HardwareAddress address;
        const auto octets = ParseHex(digits);
        if (std::ranges::all_of(groups, whole) && octets &&
            octets->size() == address.Octets.size()) {
            std::ranges::copy(*octets, address.Octets.begin());
            return address;
        }
    }
    return std::nullopt;
}

std::string HardwareAddress::Text() const { return net::MAC(Hex(Octets)); }

Bytes MagicPacket(const HardwareAddress& address) {
    Bytes packet(address.Octets.size(), 0xff);
    for (int i = 0; i < repeatsInMagicPacket; i++) Append(packet, address.Octets);
    return packet;
}

net::Address LimitedBroadcast() { return net::Address::FromOctets(Bytes(4, 0xff)); }

std::vector<net::Address> BroadcastsFor(const net::Address& host) {
    std::vector targets{LimitedBroadcast()};
    if (host.Is4()) {
        auto octets = Copy(host.Octets());
        octets.back() = 0xff;  // assumes a /24 network
        targets.push_back(net::Address::FromOctets(octets));
    }
    return targets;
}

Result<void> Broadcast(ByteView packet, const net::Endpoint& to) {
    TRY(const auto socket,
        net::UdpSocket::Open({.Bind = {net::Address::Any4()}, .Broadcast = true}));
    return socket->Send(packet, to);
}

}  // namespace tarnwel::driver
