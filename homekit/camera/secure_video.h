#pragma once

#include <optional>
#include <string>
#include <vector>

#include "homekit/camera/values.h"
#include "platform/crypto/random.h"

// The secure-video camera, which offers fixed tiers in place of a choice of sizes and profiles.
// These values are not publicly documented, and the meaning of some numbers is unknown.
namespace tarnwel::camera {

struct VideoTier {
    uint32_t ID = 0;
    uint8_t Quality = 0;
    uint32_t Kbps = 0;
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint8_t FPS = 0;
};

// The names after ID are guesses from the only values in use: 24000, 1, 2, 20 and 1.
struct AudioTier {
    uint32_t ID = 0;
    uint32_t Bitrate = 0;
    uint8_t Rate = 0;
    uint8_t Depth = 0;
    uint8_t PacketTime = 0;
    uint8_t Channels = 0;
};

Bytes SupportedVideoTiers(VideoCodec codec, uint8_t payloadType,
                          const std::vector<VideoTier>& tiers);
Bytes SupportedAudioTiers(AudioCodec codec, uint8_t payloadType,
                          const std::vector<AudioTier>& tiers);

struct SensorStream {
    crypto::Uuid ID{};
    uint8_t Quality = 0;
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint8_t FPS = 0;
    uint32_t Kbps = 0;
    uint32_t PeakKbps = 0;
};

// An image sensor.
struct Sensor {
    uint32_t Width = 0;
    uint32_t Height = 0;
    crypto::Uuid UUID{};
    uint8_t Type = 0;
    uint8_t Intent = 0;
    std::vector<SensorStream> Streams;
};

Bytes Capabilities(const std::vector<Sensor>& sensors);
// The sensors that detect motion.
Bytes ContributingSensors(const std::vector<crypto::Uuid>& sensors);

enum class StreamingCommand : uint8_t { End = 1, Start = 2 };

// A number that is missing, or not of 1, 2, 4 or 8 octets, is 0.
struct StreamingControl {
    SessionID Session{};
    StreamingCommand Command{};
    uint32_t Video = 0;  // a tier's ID
    uint32_t VideoSSRC = 0;
    uint32_t Audio = 0;  // a tier's ID
    uint32_t AudioSSRC = 0;
    bool HasAudio = false;  // `Audio` was given
};

Result<StreamingControl> ParseStreamingControl(ByteView value);

// The result of a request about a session, of this kind and of a remote view.
enum class SessionResult : uint8_t {
    Success = 0,
    UnknownSession = 1,
    UnknownTier = 2,
    Failed = 3,   // for a request of the remote view
    Refused = 4,  // for a streaming control
};

Bytes SessionStatus(const SessionID& session, SessionResult status);

// The signalling of a remote view over WebRTC. A controller asks for an offer and writes its
// answer. Later it may send another offer, change keys or end the session. SessionStatus
// acknowledges answers, updates and controls.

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
