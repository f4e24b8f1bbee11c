#pragma once

#include <string_view>

#include "base/context.h"
#include "internal/drivers/xbox/packet.h"

// Each call has a socket of its own. An address is "host:port".
namespace tarnwel::xbox {

inline constexpr ErrorKind ErrNoAnswer{"xbox: no answer"};

// Waits until the context ends; if that is by a time limit, the failure is ErrNoAnswer.
Result<Discovery> Discover(const Context& context, std::string_view address);

// Success says only that the packets have left.
Result<void> PowerOn(const Context& context, std::string_view address, std::string_view liveID);

}  // namespace tarnwel::xbox
