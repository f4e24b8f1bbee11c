#pragma once

#include <optional>
#include <vector>

#include "matter/mdns/message.h"

namespace tarnwel::mdns {

// What is known of where one service is.
struct resolved {
    Name Host;
    uint16_t Port = 0;
    std::vector<net::Address> Addrs;

    void Add(ByteView message, const Name& service);  // ignores what is no response
    // The address to try: a global IPv6 one, else IPv4, else a link-local one in this zone.
    std::optional<net::Endpoint> Best(uint32_t zone) const;
};

}  // namespace tarnwel::mdns
