#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/context.h"
#include "base/result.h"

// The three SmartGlass datagrams that need no session. Numbers are big-endian. A text is its length
// in 16 bits, its octets, and a zero that the length doesn't include.
namespace tarnwel::xbox {

inline constexpr ErrorKind ErrNoAnswer{"xbox: no answer"};

// The description that a running console sends.
struct Discovery {
    std::string Name;
    std::string UUID;
    uint32_t Flags = 0;
    uint32_t LastError = 0;
};

Result<Discovery> ParseDiscovery(ByteView datagram);

// These use a socket of their own. An address is "host:port".

// Waits until the context ends. If that is a timeout, it fails with ErrNoAnswer.
Result<Discovery> Discover(const Context& context, std::string_view address);

// Success means only that the packet was sent.
Result<void> PowerOn(const Context& context, std::string_view address, std::string_view liveID);

}  // namespace tarnwel::xbox
