#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

// The three SmartGlass datagrams that need no session. Numbers are big-endian. A text is its length
// in 16 bits, its octets, and a zero that the length doesn't include.
namespace tarnwel::xbox {

// The description that a running console sends.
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
