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

// What a section says of ICE and DTLS, or inherits from the lines before the first section.
struct Transport {
    std::string Fragment;
    std::string Password;
    std::vector<std::string> Fingerprints;  // "sha-256 0A:FF:…"
    std::string Setup;                      // "actpass", "active", "passive"
    std::vector<std::string> Candidates;    // "candidate:…"
    bool EndOfCandidates = false;
};

// A stream that the writer of a description sends.
struct Source {
    uint32_t SSRC = 0;
    std::string CNAME;
    std::string StreamID;
    std::string TrackID;
};

struct Section {
    std::string Kind;  // "audio", "video", "application"
    std::string Protocol;
    std::string Formats;  // of the "m=" line; written only when there are no codecs
    std::string Mid;
    bool Rejected = false;
    bool Sends = true;  // as its writer sees it
    bool Receives = true;
    std::vector<Codec> Codecs;                  // the preferred first
    std::map<std::string, uint8_t> Extensions;  // the ids of RTP header extensions, by URI
    std::map<uint32_t, uint32_t> Repairs;       // only read: whose packets an SSRC resends
    std::vector<Source> Sources;                // only written
    sdp::Transport Transport;
};

struct Description {
    uint64_t SessionID = 0;  // both only written
    uint64_t Version = 0;
    bool Lite = false;
    std::vector<std::string> Bundle;  // the mids that share the transport of the first
    std::vector<Section> Sections;
};

// Passes over lines that it doesn't know or can't read. No text in the result has a control
// character, so it can be written into an answer.
Result<Description> Parse(std::string_view text);
// RTCP always shares the port of RTP.
std::string Text(const Description& description);

}  // namespace tarnwel::sdp
