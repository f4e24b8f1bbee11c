/*
 * Gathers the addresses at which a peer may reach this side, and carries octets over the socket or
 * through TURN relays. The constructor lists the host addresses; answers from servers then come in
 * through Receive, which turns them into more candidates and returns what peers sent. A path is a
 * number: 0 is the socket and n is relays[n - 1], so relays are never removed or reordered. The
 * owner must call Tick as Due demands, or requests are neither repeated nor timed out.
 */
#include "media/ice/paths.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::ice {
namespace {

using namespace std::chrono_literals;
using relayState = turn::Allocation::State;

constexpr Duration queryInterval = 200ms;
constexpr Duration queryTimeout = 3s;

struct typeRow {
    std::string_view name;
    uint32_t preference;
};

// In the order of CandidateType.
constexpr typeRow types[] = {{"host", 126}, {"prflx", 110}, {"srflx", 100}, {"relay", 0}};

}  // namespace

uint32_t PriorityOf(CandidateType type, size_t rank) {
    // The type fills the top octet, the rank the next two, counting down, and the last is 256 less
    // the component, 1. A host at rank 0 gets 126 << 24 | 65535 << 8 | 255 = 2130706431. A rank
    // above 65535 would wrap and spill into the type's bits.
    return types[static_cast<size_t>(type)].preference << 24 |
           static_cast<uint32_t>(UINT16_MAX - rank) << 8 | 255;
}

// No two of our candidates have the same priority, so it serves as the foundation too. The related
// address is only for people, and is left blank as browsers do.
std::string Candidate::Text() const {
    return Format("candidate:{} 1 udp {} {} {} typ {}{}", Priority, Priority, Address.Host.Text(),
                  Address.Port, types[static_cast<size_t>(Type)].name,
                  Type == CandidateType::Host ? "" : " raddr 0.0.0.0 rport 0");
}

Result<std::optional<Candidate>> ParseCandidate(std::string_view text) {
    enum : uint8_t { foundation, component, transport, priority, host, port, typ, type, count };
    const auto words = Words(text);
    // The enumerators are word positions, so eight words are the minimum; later ones, such as
    // raddr, are ignored. Bad syntax is an error, while the checks below give an empty optional.
    if (words.size() < count || words[typ] != "typ") return ErrCandidate;
    const auto priorityValue = ParseNumber<uint32_t>(words[priority]);
    const auto portValue = ParseNumber<uint16_t>(words[port]);
    if (!priorityValue || !portValue) return ErrCandidate;
    const auto address = net::Address::Parse(words[host]);
    const auto* row = std::ranges::find(types, words[type], &typeRow::name);
    if (words[component] != "1" || !SameIgnoringCase(words[transport], "udp") || !address ||
        address->IsMulticast() || address->IsUnspecified() || *portValue == 0 ||
        row == std::end(types)) {
        return std::optional<Candidate>();
    }
    return std::optional(
        Candidate{static_cast<CandidateType>(row - types), {*address, *portValue}, *priorityValue});
}

Paths::Paths(const Clock& clock, crypto::Random& random, const std::vector<net::Endpoint>& hosts,
             SendFunction send)
    : clock(clock), random(random), send(std::move(send)) {
    for (const auto& host : hosts) found(CandidateType::Host, host);
}

void Paths::found(CandidateType type, const net::Endpoint& address) {
    // The first finding of an address wins. Without a NAT, a server reports a host address that is
    // already listed, and nothing is added.
    if (address.Host.IsNone() || std::ranges::count(candidates, address, &Candidate::Address) > 0) {
        return;
    }
    // The rank counts candidates of every type, so none repeats. A mapped address found after one
    // host gets 100 << 24 | 65534 << 8 | 255 = 1694498559.
    candidates.push_back({type, address, PriorityOf(type, candidates.size())});
}

void Paths::AddStunServer(const net::Endpoint& server) {
    if (!Reaches({0, server})) return;
    const auto id = stun::NewTransactionID(random);
    auto request = stun::Writer(stun::Method::Binding, stun::Class::Request, id).Finish();
    queries.push_back(
        {server, {id, std::move(request), clock.Now().Mono, queryInterval, queryTimeout}});
    Tick();
}

void Paths::AddRelay(Link link, const net::Endpoint& server, const turn::Credentials& credentials) {
    const auto same = [&](const relay& one) { return one.link == link && one.server == server; };
    if ((link == Link::Socket && !Reaches({0, server})) || std::ranges::any_of(relays, same))
        return;
    // The callback holds this object's address, so a Paths must stay where it was built.
    const auto toServer = [this, link, server](ByteView octets) { send(link, server, octets); };
    relays.push_back(
        {link, server, {clock, random, {credentials, link == Link::Stream, toServer}}});
    Tick();
}

bool Paths::Gathering() const {
    return !queries.empty() || std::ranges::any_of(relays, [](const relay& one) {
        return one.allocation.Status() == relayState::Pending;
    });
}

// Path must be below Count(). Host candidates show which address families the socket has; a relay
// must be ready first.
bool Paths::Reaches(const Route& route) const {
    const auto sameFamily = [&](const net::Endpoint& ours) {
        return ours.Host.Is4() == route.Remote.Host.Is4();
    };
    if (route.Path == 0) {
        return std::ranges::any_of(candidates, [&](const Candidate& one) {
            return one.Type == CandidateType::Host && sameFamily(one.Address);
        });
    }
    const auto& allocation = relays[route.Path - 1].allocation;
    return allocation.Status() == relayState::Ready && sameFamily(allocation.Relayed());
}

uint32_t Paths::Priority(size_t path) {
    // The path is the rank, so relays added earlier are preferred.
    return PriorityOf(path == 0 ? CandidateType::Host : CandidateType::Relayed, path);
}

std::optional<Arrival> Paths::Receive(Link link, const net::Endpoint& from, ByteView octets) {
    // Queries go first, since one address may be both STUN server and relay; what answers no query
    // goes on to the relay.
    if (link == Link::Socket && takeMapping(from, octets)) return std::nullopt;
    for (size_t i = 0; i < relays.size(); i++) {
        if (relays[i].link == link && relays[i].server == from)
            return receiveRelayed(i + 1, octets);
    }
    if (link == Link::Stream) return std::nullopt;
    return Arrival{{0, from}, octets};
}

bool Paths::takeMapping(const net::Endpoint& from, ByteView octets) {
    if (queries.empty() || !stun::IsMessage(octets)) return false;
    const auto message = stun::Message::Parse(octets);
    if (!message) return false;
    const auto answered = [&](const query& one) {
        return one.server == from && one.request.AnsweredBy(*message);
    };
    // An answer ends its query even without a mapped address, so that Gathering doesn't keep
    // waiting for it.
    if (std::erase_if(queries, answered) == 0) return false;
    if (const auto mapped = message->Address(stun::Attribute::MappedAddress)) {
        found(CandidateType::ServerReflexive, *mapped);
    }
    return true;
}

std::optional<Arrival> Paths::receiveRelayed(size_t path, ByteView octets) {
    auto& [link, server, allocation] = relays[path - 1];
    // Receive may change the status, so it is noted before. Only the step from Pending to Ready
    // yields candidates.
    const bool pending = allocation.Status() == relayState::Pending;
    if (const auto delivery = allocation.Receive(octets)) {
        return Arrival{{path, delivery->From}, delivery->Octets};
    }
    if (pending && allocation.Status() == relayState::Ready) {
        // Over a stream, the relay sees the connection's address, not the UDP socket's.
        if (link == Link::Socket) found(CandidateType::ServerReflexive, allocation.Mapped());
        found(CandidateType::Relayed, allocation.Relayed());
    }
    return std::nullopt;
}

void Paths::Send(const Route& route, ByteView octets) {
    if (route.Path == 0) {
        send(Link::Socket, route.Remote, octets);
    } else {
        relays[route.Path - 1].allocation.SendTo(route.Remote, octets);
    }
}

void Paths::Tick() {
    const auto now = clock.Now().Mono;
    std::erase_if(queries, [&](const query& one) { return one.request.TimedOut(now); });
    for (auto& [server, request] : queries) {
        if (const auto octets = request.TakeDue(now); !octets.empty()) Send({0, server}, octets);
    }
    for (auto& one : relays) one.allocation.Tick();
}

MonoTime Paths::Due() const {
    auto due = MonoTime::max();
    for (const auto& one : queries) due = std::min(due, one.request.Due());
    for (const auto& one : relays) due = std::min(due, one.allocation.Due());
    return due;
}

void Paths::Release() {
    queries.clear();
    // Released relays stay in the list, so path numbers in existing routes keep their meaning.
    for (auto& one : relays) one.allocation.Release();
}

}  // namespace tarnwel::ice
