#pragma once

#include <cstdint>
#include <string>

namespace tarnwel::kit {

// A second network interface, besides loopback, in the test program's own network. Multicast of
// both families is received on it too. It has 10.7.0.1/24, fe80::7 and fd07::1/64.
class Interface {
public:
    explicit Interface(std::string name);
    ~Interface();
    Interface(const Interface&) = delete;
    Interface& operator=(const Interface&) = delete;

    // Runs an ip(8) command on it, such as "addr add 10.7.0.2/24" or "link set down".
    void Change(const std::string& command) const;

    void PlugCable(bool in) const;

    const std::string Name;
    uint32_t Index;
};

}  // namespace tarnwel::kit
