#include "platform/net/wake.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "platform/net/neighbors.h"
#include "platform/net/udp.h"

namespace tarnwel::net {
namespace {

constexpr uint16_t wakePort = 9;
constexpr int repeatsInMagicPacket = 16;
constexpr int wakePackets = 3;  // some may get lost

struct notation {
    char separator;
    size_t digits;  // in each group
};
constexpr notation notations[] = {{':', 2}, {'-', 2}, {'.', 4}};

}  // namespace

std::string TypedMAC(std::string_view text) {
    text = Trim(text);
    for (const auto& form : notations) {
        const auto groups = Split(text, form.separator);
        const bool areWhole = std::ranges::all_of(
            groups, [&](std::string_view group) { return group.size() == form.digits; });
        if (areWhole) return MAC(text);
    }
    return "";
}

Result<void> Broadcast(ByteView packet, const Endpoint& host) {
    std::vector targets{Address::FromOctets(Bytes(4, 0xff))};
    if (host.Host.Is4()) {
        auto octets = Copy(host.Host.Octets());
        octets.back() = 0xff;
        targets.push_back(Address::FromOctets(octets));
    }
    TRY(const auto socket, UdpSocket::Open({.Bind = {Address::Any4()}, .Broadcast = true}));
    Result<void> outcome = Error("not sent");
    for (const auto& target : targets) {
        const auto sent = socket->Send(packet, {target, host.Port});
        if (!outcome) outcome = sent;
    }
    return outcome;
}

Result<void> Wake(std::string_view mac, const Address& host) {
    auto digits = TypedMAC(mac);
    if (digits.empty()) return Error("bad MAC address " + Quote(mac));
    std::erase(digits, ':');
    const auto address = *ParseHex(digits);
    Bytes packet(address.size(), 0xff);
    for (int i = 0; i < repeatsInMagicPacket; i++) Append(packet, address);

    Result<void> outcome = Error("not sent");
    for (int i = 0; i < wakePackets; i++) {
        const auto sent = Broadcast(packet, {host, wakePort});
        if (!outcome) outcome = sent;
    }
    return outcome;
}

}  // namespace tarnwel::net
