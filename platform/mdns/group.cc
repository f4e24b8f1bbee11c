#include "platform/mdns/group.h"

#include <utility>

#include "platform/mdns/message.h"

namespace tarnwel::mdns {

net::Endpoint groupOn(Family family, uint32_t interfaceIndex) {
    const bool is4 = family == Family::IPv4;
    const auto group = net::Address::Parse(is4 ? "224.0.0.251" : "ff02::fb");
    return {group->WithZone(interfaceIndex), Port};
}

namespace {

constexpr int hops = 255;  // proves to others that it comes from this network

}  // namespace

Result<std::unique_ptr<net::UdpSocket>> openFor(Family family, uint32_t interfaceIndex,
                                                uint16_t port) {
    net::UdpOptions options;
    options.Bind = {family == Family::IPv4 ? net::Address::Any4() : net::Address::Any6(), port};
    options.Share = port != 0;
    options.Hops = hops;
    TRY(auto socket, net::UdpSocket::Open(options));
    TRY(socket->SetMulticast(interfaceIndex, hops));
    return socket;
}

Result<std::unique_ptr<net::UdpSocket>> joinedOn(Family family, uint32_t interfaceIndex) {
    const auto group = groupOn(family, interfaceIndex);
    TRY(auto socket, net::UdpSocket::Open({.Bind = group, .Share = true}));
    TRY(socket->Join(group.Host, interfaceIndex));
    TRY(socket->SetMulticast(interfaceIndex, hops));
    return socket;
}

}  // namespace tarnwel::mdns
