#pragma once

#include "matter/server/conversation.h"
#include "matter/server/request.h"

// One function for each kind of request. They are called on the transport's delivery thread and
// wait for no peer there. `timed` ones come from handleTimed's thread, with the conversation kept.
namespace tarnwel::server {

void handleRead(frame& around, conversation on, ByteView payload);
void handleWrite(frame& around, conversation on, ByteView payload, bool timed);
void handleInvoke(const frame& around, const conversation& on, ByteView payload, bool timed);
void handleTimed(frame& around, conversation on, ByteView payload);
void handleGroup(const frame& around, const transport::Message& message);

// One item of a request, checked and carried out.
im::StatusIB writeOne(const frame& around, request& by, const im::AttributeData& wanted);
im::InvokeResponse invokeOne(const frame& around, request& by, const im::CommandData& wanted);

}  // namespace tarnwel::server
