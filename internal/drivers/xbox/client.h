#pragma once

#include <string_view>

#include "base/context.h"
#include "internal/drivers/xbox/packet.h"

// Each call uses its own socket. An address is "host:port".
namespace tarnwel::xbox {

inline constexpr ErrorKind ErrNoAnswer{"xbox: no answer"};

// Waits until the context ends. If that is a timeout, it fails with ErrNoAnswer.
Result<Discovery> Discover(const Context& context, std::string_view address);

// Success means only that the packets were sent.
Result<void> PowerOn(const Context& context, std::string_view address, std::string_view liveID);

}  // namespace tarnwel::xbox
