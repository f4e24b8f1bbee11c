#pragma once

#include <optional>
#include <vector>

#include "matter/mdns/message.h"

namespace tarnwel::mdns {

// The known location of one service.
struct resolved {
    Name Host;
    uint16_t Port = 0;
    std::vector<net::Address> Addrs;

    void Add(ByteView message, const Name& service);  // ignores anything but responses
    // The address to try first: a global IPv6 one, then IPv4, then a link-local one in this zone.
    std::optional<net::Endpoint> Best(uint32_t zone) const;
};

}  // namespace tarnwel::mdns
