#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "media/webrtc/peer.h"

// The part of LiveKit's signalling that is needed to watch a room. Each message is a protocol
// buffer in a binary WebSocket message:
//
//     server:  join   offer   trickle…            (trickles may precede the offer)   leave
//     we:                     answer   trickle…   ping…                              leave
namespace tarnwel::simplisafe::livekit {

// The address of the room's signalling socket. It contains the token.
Result<std::string> JoinURL(std::string_view room, const std::string& token);

struct Join {
    std::vector<webrtc::Server> Servers;
    Duration PingInterval{};  // 0: no pings
};

// One message from the server.
struct Response {
    std::optional<livekit::Join> Join;
    std::string Offer;
    std::string Candidate;  // JSON of a browser's RTCIceCandidateInit
    bool Leave = false;
};

Result<Response> ParseResponse(ByteView message);

Bytes AnswerRequest(std::string_view sdp);
Bytes TrickleRequest(const webrtc::Candidate& candidate);
Bytes PingRequest(WallTime now);
Bytes LeaveRequest();

}  // namespace tarnwel::simplisafe::livekit
