#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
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
    std::vector<Server> Servers;
    bool OnlyIPv4 = false;
    // The addresses to announce. Empty: those of the interfaces, except loopback and link-local
    // ones.
    std::vector<net::Address> Addresses;
    webrtc::Handlers Handlers;
};

// One WebRTC connection: encrypted RTP packets to and from a peer, through any routers in between.
// The caller exchanges the descriptions and candidates.
//
//     TRY(const auto peer, Peer::Open(clock, config));
//     TRY(const auto offer, peer->Offer());       or:  TRY(const auto answer, peer->Answer(offer));
//     TRY(peer->Accept(answer));
//
// Any thread may call it, even a handler. Only AwaitCandidates waits for the network. Send may wait
// for a moment, when the system has no room for the rest of a large frame. It has one UDP socket
// and one thread, and a second thread for servers that have names or are reached over TCP. The
// destructor closes it, and must not run inside a handler.
class Peer {
public:
    // Begins to gather candidates. `clock` must outlive the peer.
    static Result<std::unique_ptr<Peer>> Open(Clock& clock, Config config);
    virtual ~Peer() = default;

    virtual uint32_t SSRC(Kind kind) const = 0;  // of the stream that it sends; never changes

    // Descriptions contain the candidates that are known so far. A refused description changes
    // nothing.
    virtual Result<std::string> Offer() = 0;
    virtual Result<void> Accept(std::string_view answer) = 0;
    // Also takes later offers. Their new sections join the running connection.
    virtual Result<std::string> Answer(std::string_view offer) = 0;
    // An offer to search for a new route. Meanwhile media uses the old one.
    virtual Result<std::string> OfferRestart() = 0;

    // For callers that don't trickle candidates. Call it after Offer or Answer: it waits until
    // every server has answered or timed out, or the context ends, and returns the candidates found
    // so far.
    virtual std::vector<Candidate> AwaitCandidates(const Context& context) = 0;
    virtual std::string LocalDescription() = 0;  // the latest one, with the candidates found since

    // Adds a candidate of the peer, at any time. Ignores candidates that we can't use (".local").
    virtual Result<void> AddCandidate(std::string_view text) = 0;

    // Sets the payload type and the SSRC, drops extensions, and leaves the rest as it is.
    // ErrNotConnected while there is no connection, or the peer doesn't take this kind.
    virtual Result<void> Send(Kind kind, const rtp::Packet& packet) = 0;
    virtual void RequestKeyFrame() = 0;  // asks for one on every video track that has arrived

    virtual std::optional<Error> Failure() = 0;  // why the state is Failed

    // Tells the peer. After it returns, no handler is called. So it waits for a handler that runs
    // on another thread: hold no lock that handlers take. Can be called again.
    virtual void Close() = 0;
};

}  // namespace tarnwel::webrtc
