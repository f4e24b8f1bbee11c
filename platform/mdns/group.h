#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/thread.h"
#include "base/wait.h"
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

// Sends questions to everybody on a network, and collects the answers.
//
// It asks twice: from the port of multicast DNS, where an answer can have several messages, and
// from a port of its own, where a single one comes directly, even if the network loses multicast.
class asker {
public:
    // An empty `interface` means IPv4 only, where the system sends multicast by default. It keeps
    // at most `max` answers that nobody has taken yet.
    asker(const Context& context, const std::string& interface, size_t max);
    ~asker();

    bool isDeaf() const { return sockets.empty(); }  // no socket could be opened
    void ask(ByteView query) const;

    Queue<Bytes> answers;

private:
    void listen(net::UdpSocket& socket);

    struct asking {
        std::unique_ptr<net::UdpSocket> socket;
        net::Endpoint group;
    };

    const Context context;
    std::vector<asking> sockets;
    std::vector<Thread> listeners;
};

}  // namespace tarnwel::mdns
