/*
 * Opens sockets for the multicast DNS groups and runs an asker on them. The asker's constructor
 * opens up to two sockets for each family and then starts a thread for each socket. A query goes
 * out through all of them, and the threads put what they receive into one shared queue, from which
 * the owner takes it.
 */
#include "platform/mdns/group.h"

#include <utility>

#include "platform/mdns/message.h"
#include "platform/net/interfaces.h"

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
    // With port 0 the system picks a free port, so there is nothing to share.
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

asker::asker(const Context& context, const std::string& interface, size_t max)
    : answers(max), context(context) {
    const auto index = net::InterfaceIndex(interface);
    // An unknown name must stop here, because from now on index 0 stands for the system's default.
    if (index == 0 && !interface.empty()) return;
    for (const auto family : {Family::IPv6, Family::IPv4}) {
        if (index == 0 && family == Family::IPv6) continue;
        const auto add = [&](Result<std::unique_ptr<net::UdpSocket>> socket) {
            if (socket) sockets.push_back({*std::move(socket), groupOn(family, index)});
        };
        add(openFor(family, index, 0));
        add(joinedOn(family, index));  // fails if another program keeps the port for itself
    }
    for (const auto& one : sockets) {
        // The thread refers to the socket on the heap, not to its place in the vector.
        listeners.emplace_back("mdns", [this, &socket = *one.socket] { listen(socket); });
    }
}

// Members are destroyed after this body, `listeners` first. Closing the sockets before that ends
// the wait in Receive.
asker::~asker() {
    for (const auto& one : sockets) one.socket->Close();
}

void asker::ask(ByteView query) const {
    // A lost question is asked again soon.
    for (const auto& one : sockets) (void)one.socket->Send(query, one.group);
}

void asker::listen(net::UdpSocket& socket) {
    Bytes buffer(maxMessageSize);
    while (const auto datagram = socket.Receive(context, buffer)) {
        // The next datagram overwrites the buffer, so the queue gets a copy.
        answers.Offer(Copy(ByteView(buffer).first(datagram->Length)));
    }
}

}  // namespace tarnwel::mdns
