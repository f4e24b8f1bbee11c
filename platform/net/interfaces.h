#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "platform/net/address.h"

namespace tarnwel::net {

struct Interface {
    std::string Name;
    uint32_t Index = 0;
    bool Up = false;
    bool Linked = false;  // it is up, and its cable or radio link works
    bool Loopback = false;
    bool PointToPoint = false;
    bool Multicast = false;
    bool Tunnel = false;        // TUN or TAP: a program, such as a VPN, is at the other end
    bool DefaultRoute = false;  // what isn't in this machine's networks is sent through it
    Bytes HardwareAddress;      // empty when it has none
    // Only addresses that can be used already, in the system's order. Base is the address itself.
    std::vector<Prefix> Addresses;

    bool operator==(const Interface&) const = default;
};

// In the system's order.
Result<std::vector<Interface>> Interfaces();

uint32_t InterfaceIndex(const std::string& name);  // 0 when there is none

// Calls a function whenever the result of Interfaces has changed. It doesn't poll: a thread of its
// own waits for the kernel's messages.
class InterfaceWatch {
public:
    static Result<std::unique_ptr<InterfaceWatch>> Start(const Context& context,
                                                         std::function<void()> changed);
    virtual ~InterfaceWatch() = default;
};

std::string HostName();

}  // namespace tarnwel::net
