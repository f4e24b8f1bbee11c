#pragma once

#include "matter/server/frame.h"

// One function for each kind of request. They are called on the transport's delivery thread, where
// they must not wait for a peer or the disk. With `timed` they run on handleTimed's thread, and the
// conversation is kept.
namespace tarnwel::server {

void handleRead(frame& around, conversation on, ByteView payload);
void handleWrite(frame& around, conversation on, ByteView payload, bool timed);
void handleInvoke(frame& around, conversation on, ByteView payload, bool timed);
void handleTimed(frame& around, conversation on, ByteView payload);
void handleGroup(frame& around, const transport::Message& message);

}  // namespace tarnwel::server
