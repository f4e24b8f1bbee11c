#pragma once

#include <string_view>

#include "matter/pase/reply.h"

// Inside this package only: failures of a handshake.

namespace tarnwel::sigma {

// The answer to a message that ends the handshake.
pase::Outcome failed(const Error& error);

// "sigma: session establishment failed: " and the reason.
Error notEstablished(std::string_view why);

// The error for a peer's report that came instead of the next message.
Error reported(ByteView payload);

}  // namespace tarnwel::sigma
