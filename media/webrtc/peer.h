#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "media/webrtc/config.h"

namespace tarnwel::webrtc {

// One WebRTC connection: RTP packets to and from a peer, encrypted, through whatever routers are in
// between. The caller carries descriptions and candidates there and back.
//
//     TRY(const auto peer, Peer::Open(clock, config));
//     TRY(const auto offer, peer->Offer());       or:  TRY(const auto answer, peer->Answer(offer));
//     TRY(peer->Accept(answer));
//
// Any thread may call it, handlers included. Nothing but AwaitCandidates waits for the network, and
// Send for a moment, when the system has no room for the rest of a large frame.
// It has one UDP socket and one thread, and a second thread for servers that have names or are
// reached over TCP. The destructor closes it; that one must not run within a handler.
class Peer {
public:
    // Begins to gather candidates. `clock` must outlive the peer.
    static Result<std::unique_ptr<Peer>> Open(Clock& clock, Config config);
    virtual ~Peer() = default;

    virtual uint32_t SSRC(Kind kind) const = 0;  // of what it sends; never changes

    // Descriptions hold the candidates that are known so far. One that is refused changes nothing.
    virtual Result<std::string> Offer() = 0;
    virtual Result<void> Accept(std::string_view answer) = 0;
    // Also for later offers, whose new sections join the running connection.
    virtual Result<std::string> Answer(std::string_view offer) = 0;
    // An offer to look for a route anew. Media keeps to the old one meanwhile.
    virtual Result<std::string> OfferRestart() = 0;

    // For those who don't trickle, after Offer or Answer: waits until every server has answered or
    // been given up, or the context ends, and gives what was found until then.
    virtual std::vector<Candidate> AwaitCandidates(const Context& context) = 0;
    virtual std::string LocalDescription() = 0;  // the last one, with the candidates found since

    // One of the peer's, at any time. Those that are of no use here (".local") are passed over.
    virtual Result<void> AddCandidate(std::string_view text) = 0;

    // Sets the payload type and the SSRC, drops extensions, and leaves the rest as it is.
    // ErrNotConnected while there is no connection, or the peer doesn't take this kind.
    virtual Result<void> Send(Kind kind, const rtp::Packet& packet) = 0;
    virtual void RequestKeyFrame() = 0;  // of every video track that has arrived

    virtual std::optional<Error> Failure() = 0;  // why the state is Failed

    // Tells the peer. No handler is called once it has returned, so it waits for one that is
    // running on another thread: hold no lock that handlers take. Can be called again.
    virtual void Close() = 0;
};

}  // namespace tarnwel::webrtc
