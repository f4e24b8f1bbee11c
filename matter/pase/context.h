#pragma once

#include "matter/pase/pase.h"

// Inside this package only: what both sides of the handshake do alike.

namespace tarnwel::pase {

// What both sides have said before the passcode comes in, octet for octet as it travelled.
crypto::Sha256Sum contextOf(ByteView request, ByteView response);

// Of a confirmed exchange.
Result<message::SessionKeys> sessionKeys(const spake2p::Session& exchange);

// The answer to a step that failed.
Outcome failed(const Error& error);

// "pase: session establishment failed: " and why.
Error notEstablished(const Error& why);
Error notEstablished(const StatusReport& report);

Error wrongOpcode(uint8_t opcode);

}  // namespace tarnwel::pase
