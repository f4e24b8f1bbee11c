#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/net/address.h"

namespace tarnwel::net {

struct Interface {
    std::string Name;
    uint32_t Index = 0;
    bool Up = false;
    bool Loopback = false;
    bool PointToPoint = false;
    bool Multicast = false;
    Bytes HardwareAddress;          // empty when it has none
    std::vector<Prefix> Addresses;  // Base is the address itself; in the system's order
};

// In the system's order.
Result<std::vector<Interface>> Interfaces();

// Calls a function after an address or an interface came, went or changed, until it is destroyed.
// No polling: it waits for the kernel's word, on a thread of its own.
class InterfaceWatch {
public:
    static Result<std::unique_ptr<InterfaceWatch>> Start(std::function<void()> changed);
    virtual ~InterfaceWatch() = default;
};

std::string HostName();

}  // namespace tarnwel::net
