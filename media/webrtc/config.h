#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "media/rtp/packet.h"
#include "media/sdp/description.h"
#include "platform/net/address.h"

namespace tarnwel::webrtc {

inline constexpr ErrorKind ErrNegotiation{"webrtc: negotiation failed"};
inline constexpr ErrorKind ErrNotConnected{"webrtc: not connected"};

enum class Kind : uint8_t { Audio, Video };
std::string_view Text(Kind kind);  // "audio", "video"

enum class State : uint8_t {
    New,
    Connecting,
    Connected,
    Disconnected,  // 5 s of silence; it may come back
    Failed,        // final
    Closed,        // by either side
};
std::string_view Text(State state);  // "new", "connecting", …

// How this side uses one kind of media. It sends at most one stream, and receives all that arrive.
struct Media {
    webrtc::Kind Kind = Kind::Audio;
    bool Sends = false;
    bool Receives = false;
    // The preferred codec first; it is the one for sending. Lost packets are repaired if the
    // codec's feedback has "nack". An answer uses the offered codecs with these names, under the
    // offer's payload types.
    std::vector<sdp::Codec> Codecs;
};

struct Server {
    // "stun:host:3478", "turn:host", "turn:host?transport=tcp", "turns:host:443" (RFC 7064, 7065).
    std::vector<std::string> URLs;
    std::string Username;
    std::string Password;
};

// One of our candidates, with the fields that signalling protocols need.
struct Candidate {
    std::string Text;  // "candidate:…"
    std::string Mid;
    int SectionIndex = 0;
    std::string UsernameFragment;
};

// A stream that the peer sends.
struct Track {
    webrtc::Kind Kind = Kind::Audio;
    uint32_t SSRC = 0;
    std::string Codec;  // as the peer spells it: "opus", "PCMU", "H264"
};

// All handlers are optional. They are called one at a time, on the peer's thread, with no lock
// held. While one runs, nothing is received.
struct Handlers {
    std::function<void(State)> OnState;
    std::function<void(const Candidate&)> OnCandidate;  // from the first offer or answer on
    std::function<void(const Track&)> OnTrack;          // before the track's first packet
    // Packets come in the order of their arrival, and none comes twice. Resent packets come late,
    // with their original numbers.
    std::function<void(const Track&, const rtp::Packet&)> OnPacket;
    std::function<void()> OnKeyFrameRequest;
};

struct Config {
    std::vector<webrtc::Media> Media;  // one for each kind at most, in the order of an offer
    // For the streams that we send; a track has the name of its kind.
    std::string StreamID = "tarnwel";
    std::vector<Server> Servers;
    bool OnlyIPv4 = false;
    // The addresses to announce. Empty: those of the interfaces, except loopback and link-local
    // ones.
    std::vector<net::Address> Addresses;
    webrtc::Handlers Handlers;
};

}  // namespace tarnwel::webrtc
