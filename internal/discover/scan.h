#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "internal/discover/entry.h"
#include "internal/discover/hints.h"
#include "internal/discover/ours.h"
#include "platform/mdns/browser.h"
#include "platform/net/neighbors.h"

namespace tarnwel::discover {

inline constexpr auto ListeningTime = std::chrono::seconds(6);

// A device's answer to an SSDP search: the headers of these names.
struct Answer {
    net::Address From;
    std::string Server;
    std::string ST;
    std::string USN;
};

// Everything that one scan has heard.
struct Scan {
    std::vector<mdns::Instance> MDNS;
    std::vector<Answer> SSDP;
    std::vector<net::Neighbor> Neighbors;
};

// Searches by multicast DNS and SSDP on the interface for this long, or until the context ends.
// Then it reads the neighbour table, which by now lists the devices that answered.
Result<Scan> Listen(const Context& context, const std::string& interface, Duration time,
                    const Hints& hints);

// The first usable answer of each sender, in order of arrival.
Result<std::vector<Answer>> SSDP(const Context& context, const std::string& interface,
                                 Duration time);
// Nothing unless the datagram is a whole HTTP answer with status 200.
std::optional<Answer> ParseSSDP(std::string_view datagram, const net::Address& from);

// One entry for each device that the scan has heard of, by status and then by name.
std::vector<Entry> Classify(const Scan& scan, const Ours& ours, const Hints& hints);

}  // namespace tarnwel::discover
