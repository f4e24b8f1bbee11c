#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Session descriptions (RFC 8866), as far as WebRTC's offers and answers need them (RFC 8829).
namespace tarnwel::sdp {

inline constexpr ErrorKind ErrMalformed{"sdp: malformed description"};

struct Codec {
    uint8_t PayloadType = 0;
    std::string Name;  // "H264", "opus", "rtx"; of any case
    uint32_t ClockRate = 0;
    uint8_t Channels = 0;               // 0: not given
    std::string Parameters;             // "minptime=10;useinbandfec=1"
    std::vector<std::string> Feedback;  // "nack", "nack pli"

    std::string_view Parameter(std::string_view name, std::string_view otherwise = "") const;
    bool HasFeedback(std::string_view kind) const;
};

// A section's lines about ICE and DTLS. A section inherits them from the lines before the first
// one.
struct Transport {
    std::string Fragment;
    std::string Password;
    std::vector<std::string> Fingerprints;  // "sha-256 0A:FF:…"
    std::string Setup;                      // "actpass", "active", "passive"
    std::vector<std::string> Candidates;    // "candidate:…"
    bool EndOfCandidates = false;
};

// A stream that the description's writer sends.
struct Source {
    uint32_t SSRC = 0;
    std::string CNAME;
    std::string StreamID;
    std::string TrackID;
};

struct Section {
    std::string Kind;  // "audio", "video", "application"
    std::string Protocol;
    std::string Formats;  // from the "m=" line; written only when there are no codecs
    std::string Mid;
    bool Rejected = false;
    bool Sends = true;  // from the writer's view
    bool Receives = true;
    std::vector<Codec> Codecs;                  // the preferred first
    std::map<std::string, uint8_t> Extensions;  // the ids of RTP header extensions, by URI
    // Only read: from an SSRC to the one whose packets it resends.
    std::map<uint32_t, uint32_t> Repairs;
    std::vector<Source> Sources;  // only written
    sdp::Transport Transport;
};

struct Description {
    uint64_t SessionID = 0;  // both only written
    uint64_t Version = 0;
    bool Lite = false;
    std::vector<std::string> Bundle;  // the mids that share the first one's transport
    std::vector<Section> Sections;
};

// Ignores lines that it doesn't know or can't read. No text in the result has a control character,
// so it can be written into an answer.
Result<Description> Parse(std::string_view text);
// RTCP always shares the port of RTP.
std::string Text(const Description& description);

}  // namespace tarnwel::sdp
