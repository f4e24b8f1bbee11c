#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/thread.h"
#include "base/wait.h"
#include "platform/mdns/group.h"

namespace tarnwel::mdns {

// Sends questions to everybody on a network, and collects the answers.
//
// It asks twice: from the port of multicast DNS, where an answer can have several messages, and from
// a port of its own, where a single one comes directly, even if the network loses multicast.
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
