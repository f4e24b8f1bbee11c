#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "platform/mdns/service.h"

namespace tarnwel::mdns {

// An advertised service on the network. Unknown or expired fields are empty.
struct Instance {
    mdns::Name Name;
    mdns::Name Type;
    mdns::Name Host;
    uint16_t Port = 0;
    std::vector<std::string> TXT;
    std::vector<net::Address> Addrs;

    std::string Label() const;  // the first label, without the type
    // The value of "key=value", ignoring the key's case; none when there is no such entry.
    std::optional<std::string> Get(std::string_view key) const;
};

// Looks for all services of some types.
struct Browser {
    std::string Interface;  // empty: the system's default for IPv4 multicast

    // Listens for `limit`, or until the context ends. Gives what it found, sorted by name.
    Result<std::vector<Instance>> Browse(const Context& context, Duration limit,
                                         const std::vector<Name>& types) const;
};

// Finds the addresses of a service.
struct Resolver {
    std::string Interface;
    Duration Interval = std::chrono::seconds(1);  // between questions

    // Repeats the question until it is answered or the context ends. The best address comes first.
    Result<std::vector<net::Endpoint>> Resolve(const Context& context, const Name& instance) const;
};

}  // namespace tarnwel::mdns
