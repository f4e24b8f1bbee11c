#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "matter/mdns/service.h"

namespace tarnwel::mdns {

// A service that somebody on the network advertises. What was not learned, or has expired, is
// empty.
struct Instance {
    mdns::Name Name;
    mdns::Name Type;
    mdns::Name Host;
    uint16_t Port = 0;
    std::vector<std::string> TXT;
    std::vector<net::Address> Addrs;

    std::string Label() const;  // its own, without the type
    // The value of "key=value", whatever the case of the key; none when it has no such entry.
    std::optional<std::string> Get(std::string_view key) const;
};

// Looks for all services of some types.
struct Browser {
    std::string Interface;  // empty: where IPv4 multicast goes by itself

    // Listens for so long, or until the context ends; then gives what it found, by name.
    Result<std::vector<Instance>> Browse(const Context& context, Duration limit,
                                         const std::vector<Name>& types) const;
};

// Finds the address of a Matter node.
struct Resolver {
    std::string Interface;
    Duration Interval = std::chrono::seconds(1);  // between questions

    // Asks until there is an answer or the context ends.
    Result<net::Endpoint> Resolve(const Context& context, const Operational& node) const;
};

}  // namespace tarnwel::mdns
