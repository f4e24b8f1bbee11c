#pragma once

#include <memory>
#include <vector>

#include "internal/hapcam/source.h"
#include "platform/net/address.h"
#include "platform/websocket/conn.h"

namespace tarnwel::simplisafe::livekit {

// Joins the room that `socket` leads to, and returns with its first packet of video. The sink gets
// H.264 and Opus as the camera sent them; nothing is sent back. The cause of the stream's Done says
// why it is over. `addresses` are ours, as in webrtc::Config.
Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context,
                                              std::unique_ptr<ws::Conn> socket, hapcam::Sink sink,
                                              std::vector<net::Address> addresses = {});

}  // namespace tarnwel::simplisafe::livekit
