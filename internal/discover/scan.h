#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "internal/discover/hints.h"
#include "matter/mdns/browser.h"
#include "platform/net/neighbors.h"

namespace tarnwel::discover {

inline constexpr auto ListeningTime = std::chrono::seconds(6);

// What a device answered to an SSDP search: its headers of these names.
struct Answer {
    net::Address From;
    std::string Server;
    std::string ST;
    std::string USN;
};

// All that one scan has heard.
struct Scan {
    std::vector<mdns::Instance> MDNS;
    std::vector<Answer> SSDP;
    std::vector<net::Neighbor> Neighbors;
};

// Asks by multicast DNS and SSDP on the interface and listens for so long, or until the context
// ends. The neighbour table is read afterwards, when those who answered stand in it.
Result<Scan> Listen(const Context& context, const std::string& interface, Duration time,
                    const Hints& hints);

// The first usable answer of each sender, in the order in which they came.
Result<std::vector<Answer>> SSDP(const Context& context, const std::string& interface,
                                 Duration time);
// Nothing unless the datagram is a whole HTTP answer with status 200.
std::optional<Answer> ParseSSDP(std::string_view datagram, const net::Address& from);

}  // namespace tarnwel::discover
