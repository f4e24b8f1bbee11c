#pragma once

#include "media/ice/agent.h"
#include "media/sctp/association.h"
#include "media/webrtc/streams.h"

namespace tarnwel::webrtc {

// All of a Peer except its sockets and threads: ICE finds the route, DTLS makes the keys over it,
// and then the streams run. Pass it what arrives, and call Tick when that is Due. Not thread-safe.
class session {
public:
    // `config` must outlive it. The session doesn't call its handlers.
    session(const Clock& clock, crypto::Random& random, const Config& config,
            const std::vector<net::Endpoint>& hosts, ice::SendFunction send);

    const identity& Identity() const { return own; }
    ice::Paths& Paths() { return paths; }
    State Status() const;
    bool Ended() const { return end.has_value(); }
    const std::optional<Error>& Failure() const { return failure; }

    Result<void> Offer(bool restart);
    Result<void> Accept(std::string_view answer);
    Result<void> Answer(std::string_view offer);
    std::string LocalDescription(bool allCandidates) const;
    // 0 until there is a description that they belong to.
    size_t CandidateCount() const { return sections.empty() ? 0 : paths.Candidates().size(); }
    Candidate CandidateAt(size_t index) const;
    Result<void> AddCandidate(std::string_view text);

    std::optional<delivery> Receive(ice::Link link, const net::Endpoint& from,
                                    std::span<uint8_t> datagram);
    streams* Streams() { return media && !end ? &*media : nullptr; }

    void Tick();
    MonoTime Due() const;
    void Close();
    void Fail(Error why);

private:
    size_t leadingSection() const;
    Result<sdp::Transport> check(const std::vector<sdp::Section>& ours,
                                 const sdp::Description& theirs) const;
    void takeRole(bool controls);
    void apply(const sdp::Description& theirs, const sdp::Transport& transport);
    void advance();
    void afterHandshakeStep(const Result<void>& outcome);
    void acceptDataChannels();

    const Clock& clock;
    crypto::Random& random;
    const Config& config;
    const identity own;
    const uint64_t id;

    uint64_t version = 0;
    std::vector<sdp::Section> sections;  // of our last description
    bool bundled = true;
    bool awaitingAnswer = false;
    std::string setup;
    terms agreed;

    ice::Paths paths;
    ice::Agent agent;

    dtls::Connection handshake;
    std::optional<dtls::Role> role;
    std::vector<std::string> fingerprints;  // the peer's
    bool handshakeBegun = false;
    std::vector<Bytes> early;  // the peer's records from before the handshake
    MonoTime resendAt = MonoTime::max();
    MonoTime handshakeDeadline = MonoTime::max();

    std::optional<streams> media;
    std::optional<sctp::Association> channels;  // if the peer may open some
    std::optional<State> end;
    std::optional<Error> failure;
};

}  // namespace tarnwel::webrtc
