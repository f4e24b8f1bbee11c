#pragma once

#include "matter/im/message.h"
#include "matter/transport/exchange.h"

namespace tarnwel::server {

inline constexpr uint16_t interactionModel = 1;  // the protocol's number

// Messages of the interaction model on an exchange that is kept open.
Result<void> sendOn(transport::Exchange& on, im::Opcode opcode, const Bytes& payload);
Result<void> sendStatus(transport::Exchange& on, im::Status status);
bool isOpcode(const transport::Message& message, im::Opcode opcode);

}  // namespace tarnwel::server
