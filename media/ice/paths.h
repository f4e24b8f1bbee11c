#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "media/turn/allocation.h"
#include "platform/net/address.h"

namespace tarnwel::ice {

inline constexpr ErrorKind ErrCandidate{"ice: malformed candidate"};

enum class CandidateType : uint8_t { Host, PeerReflexive, ServerReflexive, Relayed };

// An address at which one side may be reached over UDP.
struct Candidate {
    CandidateType Type = CandidateType::Host;
    net::Endpoint Address;
    uint32_t Priority = 0;

    // "candidate:1 1 udp 2130706431 10.0.0.7 40000 typ host" (RFC 8839, section 5.1).
    std::string Text() const;
};

// Returns nothing for a valid candidate that we can't use: over TCP, for RTCP only, or with a name
// (".local") in place of an address.
Result<std::optional<Candidate>> ParseCandidate(std::string_view text);

// RFC 8445, section 5.1.2. `rank` orders candidates of one type; 0 is the best.
uint32_t PriorityOf(CandidateType type, size_t rank);

// How octets are sent and received: over the one UDP socket, which serves all interfaces, or over a
// connection to a relay.
enum class Link : uint8_t { Socket, Stream };

using SendFunction = std::function<void(Link link, const net::Endpoint& to, ByteView octets)>;

// A way to one address of the peer.
struct Route {
    size_t Path = 0;  // 0 is directly from the socket; 1 and above are the relays
    net::Endpoint Remote;

    bool operator==(const Route&) const = default;
};

struct Arrival {
    ice::Route Route;
    ByteView Octets;
};

// This side's paths, and the candidates that they give (RFC 8445, section 5.1.1). Servers may be
// added at any time. Each is asked at once, and none waits for another.
class Paths {
public:
    // `hosts` is the socket's port at each interface's address.
    Paths(const Clock& clock, crypto::Random& random, const std::vector<net::Endpoint>& hosts,
          SendFunction send);
    Paths(const Paths&) = delete;
    Paths& operator=(const Paths&) = delete;

    void AddStunServer(const net::Endpoint& server);
    // One socket can serve several relays, at different addresses. A stream serves only its own.
    void AddRelay(Link link, const net::Endpoint& server, const turn::Credentials& credentials);

    const std::vector<Candidate>& Candidates() const { return candidates; }  // it only grows
    bool Gathering() const;  // some server has neither answered nor timed out

    size_t Count() const { return 1 + relays.size(); }
    bool Reaches(const Route& route) const;
    static uint32_t Priority(size_t path);

    // Handles messages from servers, and returns messages from peers.
    std::optional<Arrival> Receive(Link link, const net::Endpoint& from, ByteView octets);
    void Send(const Route& route, ByteView octets);
    void Tick();
    MonoTime Due() const;
    void Release();

private:
    struct query {
        net::Endpoint server;
        stun::Transaction request;
    };
    struct relay {
        Link link;
        net::Endpoint server;
        turn::Allocation allocation;
    };

    void found(CandidateType type, const net::Endpoint& address);
    bool takeMapping(const net::Endpoint& from, ByteView octets);
    std::optional<Arrival> receiveRelayed(size_t path, ByteView octets);

    const Clock& clock;
    crypto::Random& random;
    const SendFunction send;
    std::vector<Candidate> candidates;
    std::vector<query> queries;
    std::deque<relay> relays;
};

}  // namespace tarnwel::ice
