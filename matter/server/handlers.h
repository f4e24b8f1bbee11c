#pragma once

#include <memory>
#include <optional>

#include "matter/server/conversation.h"
#include "matter/server/request.h"

// One function for each kind of request. They are called on the transport's delivery thread, where
// they must not wait for a peer or the disk. With `timed` they run on handleTimed's thread, and the
// conversation is kept.
namespace tarnwel::server {

void handleRead(frame& around, conversation on, ByteView payload);
void handleWrite(frame& around, conversation on, ByteView payload, bool timed);
void handleInvoke(frame& around, conversation on, ByteView payload, bool timed);
void handleTimed(frame& around, conversation on, ByteView payload);
void handleGroup(frame& around, const transport::Message& message);

struct response {
    im::Opcode Opcode;
    Result<Bytes> Payload;
};
// Sends the answer to writes or commands, if there is one, and ends the request. It waits until
// their changes are on the disk, if need be.
void endRequest(frame& around, conversation on, const std::shared_ptr<request>& by,
                std::optional<response> answer);

// Check and carry out one item of a request.
im::StatusIB writeOne(const frame& around, request& by, const im::AttributeData& wanted);
im::InvokeResponse invokeOne(const frame& around, request& by, const im::CommandData& wanted);

}  // namespace tarnwel::server
