#include "tests/kit/interface.h"

#include <linux/if_addr.h>
#include <net/if.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <set>
#include <utility>

#include "tests/kit/eventually.h"

namespace tarnwel::kit {

namespace {

void run(const std::string& command) {
    if (std::system(command.c_str()) == 0) return;
    std::fprintf(stderr, "kit: failed: %s\n", command.c_str());
    std::abort();
}

// The other end of an interface's cable. Names have 15 characters at most.
std::string farEnd(const std::string& name) {
    return "far" + std::to_string(std::hash<std::string>()(name) % 1'000'000'000);
}

// Linux adds the local route to a new IPv6 address a moment after the address. Until then, it sends
// what is for that address to the network.
bool hasItsRoutes(const std::string& name) {
    std::string address, index, length, scope, flags, on;
    std::set<std::string> missing;
    for (std::ifstream all("/proc/net/if_inet6");
         all >> address >> index >> length >> scope >> flags >> on;) {
        const bool isTentative = (std::stoi(flags, nullptr, 16) & IFA_F_TENTATIVE) != 0;
        if (on == name && !isTentative) missing.insert(address + " 80 ");
    }
    std::string route;
    for (std::ifstream all("/proc/net/ipv6_route"); std::getline(all, route);) {
        if (route.ends_with(" " + name)) missing.erase(route.substr(0, 36));
    }
    return missing.empty();
}

}  // namespace

Interface::Interface(std::string name) : Name(std::move(name)) {
    const std::string far = farEnd(Name);
    run("ip link add " + Name + " type veth peer name " + far);
    Change("link set addrgenmode none");
    run("ip link set " + far + " up");
    Change("link set up");
    Change("addr add 10.7.0.1/24");
    Change("addr add fe80::7/64 nodad");
    Change("addr add fd07::1/64 nodad");
    Index = if_nametoindex(Name.c_str());
}

Interface::~Interface() { Change("link delete"); }

void Interface::PlugCable(bool in) const {
    run("ip link set " + farEnd(Name) + (in ? " up" : " down"));
}

void Interface::Change(const std::string& command) const {
    run("ip " + command + " dev " + Name);
    if (Eventually([&] { return hasItsRoutes(Name); })) return;
    std::fprintf(stderr, "kit: %s has no route to its own address\n", Name.c_str());
    std::abort();
}

}  // namespace tarnwel::kit
