#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/ice/paths.h"

// Interactive Connectivity Establishment (RFC 8445) with trickled candidates (RFC 8838), for one
// component over UDP. agent.cc tells how it works.
namespace tarnwel::ice {

struct Credentials {
    std::string Fragment;  // of the user name
    std::string Password;

    bool operator==(const Credentials&) const = default;
};

enum class State : uint8_t {
    New,       // the peer's credentials are not known yet
    Checking,  // for 30 s at most
    Connected,
    Disconnected,  // after 5 s of silence; a sign of life undoes it
    Failed,        // after 25 s more; for good
};

// Finds a route to the peer, and watches that it stays open.
//
// It has no socket and no timer: hand it what arrives, and call Tick when that is Due. For one
// thread at a time.
class Agent {
public:
    // It uses the paths alone from now on, but for adding servers and reading candidates.
    Agent(const Clock& clock, crypto::Random& random, Paths& paths);

    const Credentials& Local() const { return local; }
    const std::optional<Credentials>& Remote() const { return remote; }
    State Status() const { return state; }
    const std::optional<Route>& Selected() const { return selected; }

    // Whoever offers controls, and so does whoever faces a lite peer. When both claim the same role
    // they settle it between them.
    void SetControlling(bool controls) { controlling = controls; }
    void Start(const Credentials& peer);
    void AddCandidate(const Candidate& candidate);  // also before Start
    // Draws new credentials, forgets the peer's and its candidates, and awaits Start. Data keeps to
    // the old route until there is a new one.
    void Restart();

    // Gives what the peer sent for the layers above, as a part of `octets`; else nothing.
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
        bool authentic = false;  // a signed message came this way
        bool nominated = false;  // controlling: it is asked for; controlled: the peer has asked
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
    MonoTime heard;      // anything, on the selected route
    MonoTime consented;  // an answer to a check
    MonoTime due = MonoTime::max();
};

}  // namespace tarnwel::ice
