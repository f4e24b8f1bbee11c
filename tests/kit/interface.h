#pragma once

#include <cstdint>
#include <string>

namespace tarnwel::kit {

// A network interface beside loopback, in the test program's own network: multicast of both
// families comes back on it. It has 10.7.0.1/24, fe80::7 and fd07::1/64.
class Interface {
public:
    explicit Interface(std::string name);
    ~Interface();
    Interface(const Interface&) = delete;
    Interface& operator=(const Interface&) = delete;

    // "addr add 10.7.0.2/24", "link set down": what ip(8) takes, with "dev NAME" put behind it.
    void Change(const std::string& command) const;

    const std::string Name;
    uint32_t Index;
};

}  // namespace tarnwel::kit
