#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/thread.h"
#include "base/wait.h"
#include "matter/mdns/group.h"

namespace tarnwel::mdns {

// Asks everybody on a network, and gathers what is answered. From a port of its own, so that
// responders answer it alone; those that answer everybody all the same are heard too.
class asker {
public:
    // Without a name: IPv4 alone, where the system sends multicast by itself. Of the answers that
    // nobody took yet it keeps `max`.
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
    std::vector<std::unique_ptr<net::UdpSocket>> hearing;  // what is said to everybody
    std::vector<Thread> listeners;
};

}  // namespace tarnwel::mdns
