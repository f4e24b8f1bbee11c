#pragma once

#include <vector>

#include "platform/mdns/message.h"

namespace tarnwel::mdns {

// The known location of one service.
struct resolved {
    Name Host;
    uint16_t Port = 0;
    std::vector<net::Address> Addrs;

    void Add(ByteView message, const Name& service);  // ignores anything but responses
    // In the order in which to try them: global IPv6 addresses, then IPv4, then link-local ones in
    // this zone.
    std::vector<net::Endpoint> Endpoints(uint32_t zone) const;
};

}  // namespace tarnwel::mdns
