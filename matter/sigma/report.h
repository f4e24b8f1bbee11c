#pragma once

#include <string_view>

#include "matter/pase/reply.h"

// Inside this package only: how a handshake fails.

namespace tarnwel::sigma {

// What is answered to a message with which the handshake ends.
pase::Outcome failed(const Error& error);

// "sigma: session establishment failed: " and why.
Error notEstablished(std::string_view why);

// For a peer's report that came in place of the next message.
Error reported(ByteView payload);

}  // namespace tarnwel::sigma
