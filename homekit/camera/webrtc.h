#pragma once

#include <optional>
#include <string>
#include <vector>

#include "homekit/camera/secure_video.h"

// The signalling of a remote view over WebRTC. A controller asks for an offer and writes its
// answer. Later it may send another offer, change keys or end the session. SessionStatus
// acknowledges answers, updates and controls.
namespace tarnwel::camera {

// An ICE candidate.
struct Candidate {
    std::string Candidate;  // the attribute's text
    std::string Mid;        // empty for none
    int64_t MLine = -1;     // the index of its m-line; -1 for none
};

struct SFrameKey {
    Bytes Key;
    uint64_t KID = 0;
};

// Whether the controller asks for SFrame.
Result<bool> ParseSolicitOffer(ByteView value);

enum class OfferStatus : uint8_t { Success = 0, CameraOff = 1, Unavailable = 2 };

// A refusal contains only its status.
struct Offer {
    SessionID Session{};
    std::string SDP;
    std::vector<Candidate> Candidates;
    OfferStatus Status{};
    std::optional<SFrameKey> SFrame;

    Bytes Encode() const;
};

struct Answer {
    SessionID Session{};
    std::string SDP;
    std::vector<Candidate> Candidates;
};

Result<Answer> ParseAnswer(ByteView value);

struct Reoffer {
    SessionID Session{};
    std::string SDP;
    bool WantsSFrame = false;
};

Result<Reoffer> ParseReoffer(ByteView value);
Bytes ReofferAnswer(const SessionID& session, std::string_view sdp, SessionResult status,
                    const std::optional<SFrameKey>& key = {});

// Changes the keys for the media that the controller sends.
struct SessionUpdate {
    SessionID Session{};
    std::vector<SFrameKey> Add;
    std::vector<uint64_t> Remove;  // key IDs
};

Result<SessionUpdate> ParseSessionUpdate(ByteView value);

enum class WebRTCCommand : uint8_t { End = 1 };

struct WebRTCControl {
    SessionID Session{};
    WebRTCCommand Command{};
};

Result<WebRTCControl> ParseWebRTCControl(ByteView value);

}  // namespace tarnwel::camera
