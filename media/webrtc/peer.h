#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "media/webrtc/config.h"

namespace tarnwel::webrtc {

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
