#include "tests/kit/interface.h"

#include <net/if.h>

#include <cstdio>
#include <cstdlib>
#include <utility>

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

void Interface::Change(const std::string& command) const { run("ip " + command + " dev " + Name); }

}  // namespace tarnwel::kit
