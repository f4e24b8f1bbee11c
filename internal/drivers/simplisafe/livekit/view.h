#pragma once

#include <memory>
#include <vector>

#include "internal/hapcam/source.h"
#include "platform/net/address.h"
#include "platform/websocket/conn.h"

namespace tarnwel::simplisafe::livekit {

// Joins the room behind `socket` and returns when the first video packet arrives. The sink gets
// H.264 and Opus as the camera sent them; nothing is sent back. The cause of the stream's Done says
// why it ended. `addresses` are our own, as in webrtc::Config.
Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context,
                                              std::unique_ptr<ws::Conn> socket, hapcam::Sink sink,
                                              std::vector<net::Address> addresses = {});

}  // namespace tarnwel::simplisafe::livekit
