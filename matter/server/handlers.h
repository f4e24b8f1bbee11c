#pragma once

#include <memory>
#include <optional>

#include "matter/server/conversation.h"
#include "matter/server/request.h"

// One function for each kind of request. They are called on the transport's delivery thread and
// wait for no peer and no disk there. `timed` ones come from handleTimed's thread, with the
// conversation kept.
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
// Sends the answer to writes or commands, if there is one, and ends the request: now, or when the
// disk has what they changed.
void endRequest(frame& around, conversation on, const std::shared_ptr<request>& by,
                std::optional<response> answer);

// One item of a request, checked and carried out.
im::StatusIB writeOne(const frame& around, request& by, const im::AttributeData& wanted);
im::InvokeResponse invokeOne(const frame& around, request& by, const im::CommandData& wanted);

}  // namespace tarnwel::server
