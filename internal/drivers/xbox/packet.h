#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

// The three SmartGlass datagrams that need no session. Numbers are big-endian; a text is its length
// in 16 bits, its octets, and a zero that is not counted.
namespace tarnwel::xbox {

// What a console that is on says of itself.
struct Discovery {
    std::string Name;
    std::string UUID;
    uint32_t Flags = 0;
    uint32_t LastError = 0;
};

Bytes DiscoveryRequest();
Result<Discovery> ParseDiscovery(ByteView datagram);
Bytes PowerOnPacket(std::string_view liveID);

}  // namespace tarnwel::xbox
