#include "media/ice/agent.h"

#include <algorithm>

#include "base/text.h"

// Each side tells the other its candidates and a password. A pair is one of our paths with one
// address of the peer. Both sides send signed STUN requests over their pairs, the best first
// (section 6.1.4). These checks also open the holes in the routers on the way. When a check is
// answered, its pair is valid. We answer each check that arrives, and at once send one back
// (7.3.1.4), even to an address that nobody announced: such a peer-reflexive pair is the only way
// to a browser that hides its addresses.
//
// Data uses the best valid pair from the start (12.1). The controlling side then nominates one: it
// checks the pair again with USE-CANDIDATE (8.1.1), and the other checks stop. A relayed pair waits
// a moment for a direct one. From then on the same check asks for the peer's consent (RFC 7675).
//
// Two things are simpler than in the RFC. One socket serves all interfaces, and the system chooses
// the source address. So all host and reflexive candidates are a single path. And with one
// component no pair is ever frozen.

namespace tarnwel::ice {
namespace {

using namespace std::chrono_literals;
using stun::Attribute;

constexpr Duration pace = 10ms;  // between the first checks of two pairs
constexpr Duration resendInterval = 100ms;
constexpr Duration nominationTimeout = 3s;
constexpr Duration relayDelay = 500ms;
constexpr Duration consentInterval = 2s;
constexpr Duration disconnectedAfter = 5s;
constexpr Duration failedAfter = 30s;
constexpr size_t maxCandidates = 64;
constexpr size_t maxPairs = 100;
constexpr size_t maxLearnedPairs = 28;  // a limit, so that they can't crowd out announced pairs

Credentials newCredentials(crypto::Random& random) {
    return {Hex(random.Octets(4)), Hex(random.Octets(16))};
}

bool isFor(const stun::Message& request, const Credentials& ours) {
    return request.Text(Attribute::Username).starts_with(ours.Fragment + ":") &&
           request.SignedWith(AsBytes(ours.Password));
}

}  // namespace

Agent::Agent(const Clock& clock, crypto::Random& random, Paths& paths)
    : clock(clock),
      random(random),
      paths(paths),
      tieBreaker(random.Number()),
      local(newCredentials(random)) {}

void Agent::Start(const Credentials& peer) {
    remote = peer;
    consented = clock.Now().Mono;
    if (state == State::New) {
        state = State::Checking;
        heard = consented;
    }
    Tick();
}

void Agent::AddCandidate(const Candidate& candidate) {
    if (candidates.size() == maxCandidates ||
        std::ranges::count(candidates, candidate.Address, &Candidate::Address) > 0) {
        return;
    }
    candidates.push_back(candidate);
    Tick();
}

void Agent::Restart() {
    auto old = std::exchange(local, newCredentials(random));
    if (remote) previous = std::move(old);
    remote.reset();
    candidates.clear();
    // A controlling peer may have changed to any route that it has checked.
    std::erase_if(pairs, [&](const pair& one) {
        return one.route != selected &&
               (controlling || !one.authentic || one.stage == progress::failed);
    });
    for (auto& one : pairs) {
        one = {one.route, one.remotePriority, one.relayed, progress::waiting, true};
    }
    concluded = false;
    nominateBy = MonoTime::max();
    plan();
}

Agent::pair* Agent::find(const Route& route) {
    const auto found = std::ranges::find(pairs, route, &pair::route);
    return found == pairs.end() ? nullptr : &*found;
}

Agent::pair* Agent::add(const Route& route, uint32_t remotePriority, bool remoteIsRelayed) {
    if (pairs.size() == maxPairs + maxLearnedPairs) return nullptr;
    return &pairs.emplace_back(pair{route, remotePriority, remoteIsRelayed || route.Path != 0});
}

void Agent::formPairs() {
    for (size_t path = 0; path < paths.Count(); path++) {
        for (const auto& candidate : candidates) {
            const Route route{path, candidate.Address};
            if (pairs.size() < maxPairs && find(route) == nullptr && paths.Reaches(route)) {
                add(route, candidate.Priority, candidate.Type == CandidateType::Relayed);
            }
        }
    }
}

// Section 6.1.2.3: both sides compute the same order.
uint64_t Agent::priority(const pair& one) const {
    const uint64_t ours = Paths::Priority(one.route.Path);
    const uint64_t theirs = one.remotePriority;
    return (std::min(ours, theirs) << 32) + 2 * std::max(ours, theirs) +
           ((controlling ? ours > theirs : theirs > ours) ? 1 : 0);
}

Agent::pair* Agent::best(progress stage) {
    pair* found = nullptr;
    for (auto& one : pairs) {
        if (one.stage == stage && (found == nullptr || priority(one) > priority(*found))) {
            found = &one;
        }
    }
    return found;
}

void Agent::startCheck(pair& one, Duration timeout) {
    if (!remote) return;
    const auto id = stun::NewTransactionID(random);
    stun::Writer request(stun::Method::Binding, stun::Class::Request, id);
    request.Add(Attribute::Username, AsBytes(remote->Fragment + ":" + local.Fragment))
        .AddNumber(Attribute::Priority, PriorityOf(CandidateType::PeerReflexive, one.route.Path))
        .AddNumber(controlling ? Attribute::Controlling : Attribute::Controlled, tieBreaker);
    if (controlling && one.nominated) request.Add(Attribute::UseCandidate);
    one.check.emplace(id, request.Finish(AsBytes(remote->Password)), clock.Now().Mono,
                      concluded ? timeout / 4 : resendInterval, timeout);
    one.checkedAsControlling = controlling;
    if (one.stage != progress::valid) one.stage = progress::checking;
}

void Agent::runChecks(MonoTime now) {
    if (!concluded) formPairs();
    if (auto* next = best(progress::waiting); next != nullptr && !concluded && now >= nextCheck) {
        startCheck(*next, failedAfter);
        nextCheck = now + pace;
    }
    for (auto& one : pairs) {
        if (!one.check || !one.check->TimedOut(now)) continue;
        one.check.reset();
        if (concluded && one.route == selected) continue;  // silence decides about this pair
        one.stage = progress::failed;
        one.nominated = false;
    }
    if (controlling && !concluded) nominate(now);
    if (selected && now >= nextConsent) {
        nextConsent = now + consentInterval;
        if (auto* one = find(*selected); !one->check) startCheck(*one, consentInterval);
    }
    for (auto& one : pairs) {
        const auto octets = one.check ? one.check->TakeDue(now) : ByteView();
        if (!octets.empty()) paths.Send(one.route, octets);
    }
}

void Agent::nominate(MonoTime now) {
    auto* one = best(progress::valid);
    if (one == nullptr || std::ranges::any_of(pairs, &pair::nominated)) {
        nominateBy = MonoTime::max();
        return;
    }
    nominateBy = std::min(nominateBy, now + relayDelay);
    if (one->relayed && now < nominateBy) return;
    nominateBy = MonoTime::max();
    one->nominated = true;
    startCheck(*one, nominationTimeout);
}

ByteView Agent::Receive(Link link, const net::Endpoint& from, ByteView octets) {
    if (state == State::Failed) return {};
    const auto arrival = paths.Receive(link, from, octets);
    if (!arrival) {
        Tick();  // a relay may be ready now
        return {};
    }
    if (stun::IsMessage(arrival->Octets)) {
        const auto message = stun::Message::Parse(arrival->Octets);
        if (!message || message->Method != stun::Method::Binding) return {};
        if (message->Class == stun::Class::Request) takeRequest(arrival->Route, *message);
        if (message->IsResponse()) takeResponse(arrival->Route, *message);
        Tick();
        return {};
    }
    if (arrival->Route == selected) {
        heard = clock.Now().Mono;
        if (state == State::Disconnected) Tick();
        return arrival->Octets;
    }
    const auto* one = find(arrival->Route);
    return one != nullptr && one->authentic ? arrival->Octets : ByteView();
}

// Strangers get no answer.
void Agent::takeRequest(const Route& route, const stun::Message& request) {
    const bool current = isFor(request, local);
    if (!current && !(previous && isFor(request, *previous))) return;
    const auto key = AsBytes(current ? local.Password : previous->Password);
    if (current && insistsOnRole(request)) {
        paths.Send(route, stun::Writer(stun::Method::Binding, stun::Class::Failure, request.ID)
                              .AddError(stun::CodeRoleConflict, "Role Conflict")
                              .Finish(key));
        return;
    }
    paths.Send(route, stun::Writer(stun::Method::Binding, stun::Class::Success, request.ID)
                          .AddAddress(Attribute::MappedAddress, route.Remote)
                          .Finish(key));
    const auto now = clock.Now().Mono;
    if (route == selected) heard = now;
    // A browser that restarts tries its new ports before it has our new credentials, and then keeps
    // using the old ones on that route. Its own fragment shows that this check belongs to the new
    // round.
    const auto username = request.Text(Attribute::Username);
    if (!current && !(remote && username.ends_with(":" + remote->Fragment))) return;

    auto* one = find(route);
    if (one == nullptr) {
        one = add(route, request.Number<uint32_t>(Attribute::Priority).value_or(0), false);
    }
    if (one == nullptr) return;
    one->authentic = true;
    if (!controlling && request.Find(Attribute::UseCandidate)) one->nominated = true;
    if (one->stage == progress::valid) {
        select(*one);
    } else if (one->check) {
        one->check->Hurry(now);
    } else {
        startCheck(*one, failedAfter);
    }
}

// Section 7.3.1.1: if both claim the same role, the larger tie-breaker controls.
bool Agent::insistsOnRole(const stun::Message& request) {
    const auto theirs =
        request.Number<uint64_t>(controlling ? Attribute::Controlling : Attribute::Controlled);
    if (!theirs) return false;
    if ((tieBreaker >= *theirs) == controlling) return true;
    switchRole();
    return false;
}

void Agent::switchRole() {
    controlling = !controlling;
    nominateBy = MonoTime::max();
    for (auto& one : pairs) one.nominated = false;
}

// An answer counts only if it comes back on the route of its check (section 7.2.5.2.1).
void Agent::takeResponse(const Route& route, const stun::Message& response) {
    auto* one = find(route);
    if (one == nullptr || !one->check || !one->check->AnsweredBy(response) || !remote) return;
    const bool isSigned = response.SignedWith(AsBytes(remote->Password));
    // Some agents don't sign this refusal, so it is enough that it has the transaction's number.
    if (response.Class == stun::Class::Failure && response.ErrorCode() == stun::CodeRoleConflict) {
        if (one->checkedAsControlling == controlling) switchRole();
        one->check.reset();
        if (!concluded) one->stage = progress::waiting;
        return;
    }
    // After other refusals the check continues: the peer may not have read our description yet.
    if (response.Class != stun::Class::Success || !isSigned) return;
    one->check.reset();
    one->stage = progress::valid;
    one->authentic = true;
    select(*one);
    if (route == selected) heard = consented = clock.Now().Mono;
}

// Uses a valid pair if it is better than the current one.
void Agent::select(const pair& one) {
    const auto now = clock.Now().Mono;
    const bool agreed = one.nominated && !(controlling && one.check);
    if (one.route != selected) {
        const auto* used = selected ? find(*selected) : nullptr;
        const bool better = used == nullptr || used->stage != progress::valid ||
                            priority(one) > priority(*used) || state == State::Disconnected;
        if (!(concluded ? agreed && better : agreed || better)) return;
        selected = one.route;
        heard = consented = now;
        nextConsent = now + consentInterval;
    }
    if (!agreed || concluded) return;
    concluded = true;
    // The controlled side keeps checking routes on which it has heard the peer, since the peer may
    // nominate again.
    for (auto& other : pairs) {
        if (other.route != selected && (controlling || !other.authentic)) other.check.reset();
    }
}

// Data alone doesn't keep a route open, since anybody could have sent it.
MonoTime Agent::failsAt() const {
    return std::min(heard, consented + consentInterval) + failedAfter;
}

void Agent::watch(MonoTime now) {
    if (now >= failsAt()) {
        state = State::Failed;
    } else if (selected) {
        state = now >= heard + disconnectedAfter ? State::Disconnected : State::Connected;
    }
}

void Agent::Send(ByteView octets) {
    if (selected && state != State::Failed) paths.Send(*selected, octets);
}

void Agent::Tick() {
    if (state == State::Failed) return;
    const auto now = clock.Now().Mono;
    paths.Tick();
    if (remote) runChecks(now);
    if (state != State::New) watch(now);
    plan();
}

void Agent::plan() {
    due = state == State::New ? MonoTime::max() : failsAt();
    if (state == State::Connected) due = std::min(due, heard + disconnectedAfter);
    if (!remote) return;
    if (selected) due = std::min(due, nextConsent);
    if (!concluded) due = std::min(due, nominateBy);
    for (const auto& one : pairs) {
        if (one.check) due = std::min(due, one.check->Due());
        if (one.stage == progress::waiting && !concluded) due = std::min(due, nextCheck);
    }
}

MonoTime Agent::Due() const {
    return state == State::Failed ? MonoTime::max() : std::min(due, paths.Due());
}

}  // namespace tarnwel::ice
