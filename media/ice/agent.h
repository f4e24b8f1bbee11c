#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/ice/paths.h"

// Interactive Connectivity Establishment (RFC 8445) with trickled candidates (RFC 8838), for one
// component over UDP. agent.cc explains how it works.
namespace tarnwel::ice {

struct Credentials {
    std::string Fragment;  // part of the user name
    std::string Password;

    bool operator==(const Credentials&) const = default;
};

enum class State : uint8_t {
    New,       // the peer's credentials are not known yet
    Checking,  // for 30 s at most
    Connected,
    Disconnected,  // after 5 s of silence; any message ends it
    Failed,        // after 25 s more; final
};

// Finds a route to the peer, and checks that it stays open.
//
// It has no socket and no timer: pass it what arrives, and call Tick when that is Due. Not
// thread-safe.
class Agent {
public:
    // From now on only the agent uses the paths; others may still add servers and read candidates.
    Agent(const Clock& clock, crypto::Random& random, Paths& paths);

    const Credentials& Local() const { return local; }
    const std::optional<Credentials>& Remote() const { return remote; }
    State Status() const { return state; }
    const std::optional<Route>& Selected() const { return selected; }

    // The side that makes the offer controls, and so does a side with a lite peer. If both claim
    // the same role, they settle it between them.
    void SetControlling(bool controls) { controlling = controls; }
    void Start(const Credentials& peer);
    void AddCandidate(const Candidate& candidate);  // also before Start
    // Makes new credentials, forgets the peer's and its candidates, and waits for Start. Data uses
    // the old route until there is a new one.
    void Restart();

    // Returns the peer's data for the layers above, as a part of `octets`; else nothing.
    ByteView Receive(Link link, const net::Endpoint& from, ByteView octets);
    void Send(ByteView octets);  // lost while there is no route
    void Tick();
    MonoTime Due() const;

private:
    enum class progress : uint8_t { waiting, checking, valid, failed };

    struct pair {
        Route route;
        uint32_t remotePriority = 0;
        bool relayed = false;  // on either side
        progress stage = progress::waiting;
        bool authentic = false;  // a signed message arrived on this route
        bool nominated = false;  // controlling: we have asked for it; controlled: the peer has
        std::optional<stun::Transaction> check;
        bool checkedAsControlling = false;
    };

    pair* find(const Route& route);
    pair* add(const Route& route, uint32_t remotePriority, bool remoteIsRelayed);
    void formPairs();
    uint64_t priority(const pair& one) const;
    pair* best(progress stage);

    void startCheck(pair& one, Duration timeout);
    void runChecks(MonoTime now);
    void takeRequest(const Route& route, const stun::Message& request);
    bool insistsOnRole(const stun::Message& request);
    void switchRole();
    void takeResponse(const Route& route, const stun::Message& response);
    void select(const pair& one);
    void nominate(MonoTime now);
    void watch(MonoTime now);
    MonoTime failsAt() const;
    void plan();

    const Clock& clock;
    crypto::Random& random;
    Paths& paths;
    const uint64_t tieBreaker;

    Credentials local;
    std::optional<Credentials> previous;  // ours before a restart
    std::optional<Credentials> remote;
    bool controlling = false;
    State state = State::New;

    std::vector<Candidate> candidates;  // the peer's
    std::vector<pair> pairs;
    std::optional<Route> selected;
    bool concluded = false;  // the selected pair is the nominated one

    MonoTime nextCheck;
    MonoTime nominateBy = MonoTime::max();
    MonoTime nextConsent;
    MonoTime heard;      // the last message of any kind on the selected route
    MonoTime consented;  // the last answer to a check
    MonoTime due = MonoTime::max();
};

}  // namespace tarnwel::ice
