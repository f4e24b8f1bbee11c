#pragma once

#include "matter/pase/pase.h"

// Inside this package only: steps that are the same on both sides of the handshake.

namespace tarnwel::pase {

// The hash of both sides' first messages, exactly as they were sent.
crypto::Sha256Sum contextOf(ByteView request, ByteView response);

// The exchange must be confirmed.
Result<message::SessionKeys> sessionKeys(const spake2p::Session& exchange);

// The answer to a step that failed.
Outcome failed(const Error& error);

// "pase: session establishment failed: " and the reason.
Error notEstablished(const Error& why);
Error notEstablished(const StatusReport& report);

Error wrongOpcode(uint8_t opcode);

}  // namespace tarnwel::pase
