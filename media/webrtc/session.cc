/*
 * Takes one connection from the exchange of descriptions to running media. Offer, Accept and
 * Answer settle the sections, the DTLS role and the peer's ICE credentials. Once a role and a
 * route are known, advance starts the handshake, and its keys create the streams and, if agreed,
 * the data channels. Receive and Tick drive this and call advance after ICE has had its turn.
 * Close and Fail set end, after which the entry points refuse or ignore further work.
 */
#include "media/webrtc/session.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

constexpr Duration handshakeTimeout = 30s;
constexpr size_t maxEarlyRecords = 8;

// There is only one transport, so media outside the peer's bundle would never arrive.
bool sharesOneTransport(const sdp::Description& theirs) {
    const auto isAlone = [&](const sdp::Section& section) {
        return !section.Rejected && std::ranges::count(theirs.Bundle, section.Mid) == 0;
    };
    // A single accepted section needs no bundle, as it has the transport to itself.
    const auto accepted = std::ranges::count(theirs.Sections, false, &sdp::Section::Rejected);
    return accepted < 2 || std::ranges::none_of(theirs.Sections, isAlone);
}

}  // namespace

// Outgoing data passes from the handshake to the agent and from there to the paths, which use
// `send`. Channel data that arrives before channels exists is dropped.
session::session(const Clock& clock, crypto::Random& random, const Config& config,
                 const std::vector<net::Endpoint>& hosts, ice::SendFunction send)
    : clock(clock),
      random(random),
      config(config),
      own(random),
      id(random.Below(INT64_MAX)),
      paths(clock, random, hosts, std::move(send)),
      agent(clock, random, paths),
      handshake(
          clock.Now().Wall, [this](ByteView record) { agent.Send(record); },
          [this](ByteView data) {
              if (channels) channels->Receive(data);
          }) {}

// The order matters: an ended session reports its end whatever ICE says, and a lost route hides
// media that has its keys. Connected needs those keys, not just a route.
State session::Status() const {
    if (end) return *end;
    if (agent.Status() == ice::State::New) return State::New;
    if (agent.Status() == ice::State::Disconnected) return State::Disconnected;
    return media ? State::Connected : State::Connecting;
}

Result<void> session::Offer(bool restart) {
    if (end) return ErrClosed;
    // A later offer repeats the sections of the last description, so their order and names stay
    // the same.
    if (sections.empty()) sections = offerSections(config, own);
    if (sections.empty()) return Detailed(ErrNegotiation, "nothing to offer");
    if (restart) agent.Restart();
    takeRole(/*controls=*/true);  // now, since the peer's checks may arrive before its answer
    awaitingAnswer = true;
    // Leaves the choice of the DTLS role to the peer; Accept derives ours from its answer.
    setup = "actpass";
    version++;
    return {};
}

// The checks come before the first change, so a refused answer leaves the offer open and another
// answer may follow.
Result<void> session::Accept(std::string_view answer) {
    if (end) return ErrClosed;
    if (!awaitingAnswer) return Detailed(ErrNegotiation, "an answer without an offer");
    TRY(const auto theirs, sdp::Parse(answer));
    if (!std::ranges::equal(sections, theirs.Sections, {}, &sdp::Section::Kind,
                            &sdp::Section::Kind)) {
        return Detailed(ErrNegotiation, "the answer's sections are not the offer's");
    }
    if (!sharesOneTransport(theirs)) {
        return Detailed(ErrNegotiation, "the answer wants a transport for each of its media");
    }
    TRY(const auto transport, check(sections, theirs));
    awaitingAnswer = false;
    // The role is decided once and survives renegotiation, because the handshake isn't repeated.
    if (!role) role = transport.Setup == "passive" ? dtls::Role::Client : dtls::Role::Server;
    apply(theirs, transport);
    return {};
}

Result<void> session::Answer(std::string_view offer) {
    if (end) return ErrClosed;
    if (awaitingAnswer) return Detailed(ErrNegotiation, "an offer while ours is unanswered");
    TRY(const auto theirs, sdp::Parse(offer));
    // Kept apart until check has passed, so that a refused offer leaves our last description as it
    // was.
    auto ours = answerSections(config, own, theirs, sections);
    TRY(const auto transport, check(ours, theirs));
    sections = std::move(ours);
    // Our answer groups its sections only if the offer did.
    bundled = !theirs.Bundle.empty();
    version++;
    if (!role) role = transport.Setup == "active" ? dtls::Role::Server : dtls::Role::Client;
    setup = role == dtls::Role::Client ? "active" : "passive";
    const ice::Credentials credentials{transport.Fragment, transport.Password};
    // New credentials from a known peer mean that it restarted ICE, so our side restarts too. On
    // the first offer there is no remote yet and nothing to restart.
    if (agent.Remote() && agent.Remote() != credentials) agent.Restart();
    // The offerer controls, unless it is a lite agent: then the answerer has to.
    takeRole(/*controls=*/theirs.Lite);
    apply(theirs, transport);
    return {};
}

Result<sdp::Transport> session::check(const std::vector<sdp::Section>& ours,
                                      const sdp::Description& theirs) const {
    TRY(auto transport, sharedTransport(ours, theirs));
    // A role is set once a description has been accepted. From then on at least one of the peer's
    // fingerprints must match a remembered one, which ties later descriptions to the same
    // certificate.
    if (role && std::ranges::find_first_of(transport.Fingerprints, fingerprints,
                                           SameIgnoringCase) == transport.Fingerprints.end()) {
        return Detailed(ErrNegotiation, "the peer's certificate has changed");
    }
    return transport;
}

// The roles of ICE are set once, and a restart keeps them (RFC 8445, section 9).
void session::takeRole(bool controls) {
    if (agent.Status() == ice::State::New) agent.SetControlling(controls);
}

// Puts a checked description into effect. The terms come first, since acceptDataChannels reads
// them. ICE is started only for credentials that it doesn't have yet, so renegotiating with the
// same ones leaves the route alone.
void session::apply(const sdp::Description& theirs, const sdp::Transport& transport) {
    agreed = agree(config, sections, theirs);
    acceptDataChannels();
    if (fingerprints.empty()) fingerprints = transport.Fingerprints;
    for (const auto& text : transport.Candidates) {
        (void)AddCandidate(text);  // an unreadable one doesn't affect the others
    }
    const ice::Credentials credentials{transport.Fragment, transport.Password};
    if (agent.Remote() != credentials) agent.Start(credentials);
    // The peer's checks may have found a route already, and the role is known only now.
    advance();
}

Result<void> session::AddCandidate(std::string_view text) {
    if (end) return ErrClosed;
    if (Trim(text).empty()) return {};  // the end of the candidates
    TRY(const auto candidate, ice::ParseCandidate(text));
    // A candidate can be readable and still come back empty; it is then skipped without an error.
    if (candidate) agent.AddCandidate(*candidate);
    return {};
}

// The first accepted section, which carries the candidates for the whole transport. Callers use
// the result as an index, so at least one section must not be rejected.
size_t session::leadingSection() const {
    return static_cast<size_t>(std::ranges::find(sections, false, &sdp::Section::Rejected) -
                               sections.begin());
}

Candidate session::CandidateAt(size_t index) const {
    const auto leading = leadingSection();
    return {paths.Candidates()[index].Text(), sections[leading].Mid, static_cast<int>(leading),
            agent.Local().Fragment};
}

std::string session::LocalDescription(bool allCandidates) const {
    if (sections.empty()) return "";
    sdp::Description description{.SessionID = id, .Version = version, .Sections = sections};
    for (auto& section : description.Sections) {
        section.Transport = {
            agent.Local().Fragment, agent.Local().Password, {handshake.Fingerprint()}, setup};
        if (bundled && !section.Rejected) description.Bundle.push_back(section.Mid);
    }
    // Has to follow the loop, which overwrites the transport of each section.
    auto& leading = description.Sections[leadingSection()].Transport;
    for (const auto& one : paths.Candidates()) leading.Candidates.push_back(one.Text());
    leading.EndOfCandidates = allCandidates;
    return sdp::Text(description);
}

std::optional<delivery> session::Receive(ice::Link link, const net::Endpoint& from,
                                         std::span<uint8_t> datagram) {
    if (end) return std::nullopt;
    const auto inner = agent.Receive(link, from, datagram);
    // The datagram may have just given us a route, so the handshake is started before its contents
    // are looked at.
    advance();
    if (inner.empty() || end) return std::nullopt;
    if (!dtls::IsRecord(inner)) {
        if (!media) return std::nullopt;
        // The agent returns a read-only view into the datagram. The offset finds the same octets
        // in the writable buffer, for example 4 if the contents begin after 4 octets of framing.
        const auto offset = static_cast<size_t>(inner.data() - datagram.data());
        return media->Receive(datagram.subspan(offset, inner.size()));
    }
    // The peer may have a route, and begin, before we have a route or its answer.
    if (handshakeBegun) {
        afterHandshakeStep(handshake.Receive(inner));
    } else if (early.size() < maxEarlyRecords) {
        // Copied because the buffer belongs to the caller. Records beyond the limit are dropped,
        // and DTLS makes up for that by sending again.
        early.push_back(Copy(inner));
    }
    return std::nullopt;
}

// Reacts to the new state of ICE.
void session::advance() {
    if (agent.Status() == ice::State::Failed) {
        Fail(Error(handshakeBegun ? "ice: the peer fell silent" : "ice: no route to the peer"));
    }
    // Runs after each datagram and tick, but gets past this line only once: when the role is
    // known, which takes the peer's description, and ICE has selected a route.
    if (handshakeBegun || end || !role || !agent.Selected()) return;
    handshakeBegun = true;
    handshakeDeadline = clock.Now().Mono + handshakeTimeout;
    afterHandshakeStep(handshake.Start(*role, fingerprints));
    for (const auto& record : std::exchange(early, {})) {
        // An early record may end the session, and the rest must then be left alone.
        if (!end) afterHandshakeStep(handshake.Receive(record));
    }
}

// Follows each step of the handshake. ErrEnd means that the peer has closed, which is no failure.
// When the step yields the keys, the streams are created and the handshake deadline is lifted.
void session::afterHandshakeStep(const Result<void>& outcome) {
    if (!outcome) {
        Is(outcome.error(), ErrEnd) ? Close() : Fail(outcome.error());
        return;
    }
    if (auto protection = handshake.TakeProtection()) {
        media.emplace(clock, own, agreed, *std::move(protection),
                      [this](ByteView packet) { agent.Send(packet); });
        handshakeDeadline = MonoTime::max();
        acceptDataChannels();
    }
    const auto wait = handshake.ResendIn();
    resendAt = wait ? clock.Now().Mono + *wait : MonoTime::max();
}

// Some peers wait for their channels before they send any media.
void session::acceptDataChannels() {
    // Called both after a description and after the handshake, because either can come last; the
    // check of channels keeps it from creating them twice.
    if (!media || !agreed.dataChannels || channels) return;
    channels.emplace(clock, random, [this](ByteView packet) { handshake.SendData(packet); });
}

// Each step may end the session, hence the repeated checks of end; Fail needs none, as it does
// nothing after the first end.
void session::Tick() {
    if (end) return;
    const auto now = clock.Now().Mono;
    if (now >= agent.Due()) agent.Tick();
    advance();
    if (now >= handshakeDeadline) Fail(Wrap("dtls", ErrTimeout));
    if (!end && now >= resendAt) afterHandshakeStep(handshake.Resend());
    if (!end && media) media->Tick();
    if (!end && channels) channels->Tick();
}

MonoTime session::Due() const {
    if (end) return MonoTime::max();
    // resendAt stands in for parts that don't exist yet. It is in the list anyway, so it doesn't
    // change the minimum.
    return std::min({agent.Due(), resendAt, handshakeDeadline, media ? media->Due() : resendAt,
                     channels ? channels->Due() : resendAt});
}

void session::Close() {
    if (end) return;
    end = State::Closed;
    // Comes before the paths are released, since what the handshake sends goes out through them.
    handshake.Close();
    paths.Release();
}

// Only the first reason is kept, and a session that was closed doesn't become a failed one.
void session::Fail(Error why) {
    if (end) return;
    end = State::Failed;
    failure = std::move(why);
    paths.Release();
}

}  // namespace tarnwel::webrtc
