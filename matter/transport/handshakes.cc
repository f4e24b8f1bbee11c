/*
 * Runs the unsecured exchanges in which PASE and CASE set up sessions. A datagram is matched to a
 * peer and goes through the messenger to step, which feeds the handshake's machine, sends its
 * reply and then establishes the session or fails. Handshakes begun here start in open and
 * continue in step as well. Success and failure both pass through end, which takes the negotiation
 * out of its exchange. Peers left without exchanges are only noted, and tidy removes them later.
 */
#include "matter/transport/handshakes.h"

#include <algorithm>
#include <utility>

#include "base/fair_share.h"
#include "base/text.h"
#include "base/time_text.h"
#include "matter/pase/pase.h"
#include "matter/sigma/sigma.h"
#include "platform/net/neighbors.h"

namespace tarnwel::transport {

using std::chrono::seconds;

namespace {

// The limit for handshakes that others begin. Even if a stranger begins hundreds each second, from
// any number of addresses, other peers still have a second for each step.
constexpr size_t places = 256;
constexpr size_t usualPerAddress = 16;  // several controllers can run on one computer
// How many peers with a session are still recognised by their repeated messages after they have
// left the table.
constexpr size_t remembered = 16;
constexpr auto maxSilence = seconds(60);

constexpr ErrorKind errSilence{"transport: nothing more came from the peer"};
constexpr ErrorKind errNoSessionID{"transport: all session IDs are in use"};

}  // namespace

// The other end of unsecured exchanges, known by the node ID of the side that began and by whether
// that was this node.
struct handshakes::clearPeer final : peer {
    clearPeer(handshakes& all, key who)
        : all(all), who(who), counter(*message::LocalCounter(all.shared.random).Next()) {}

    Result<framed> frame(const message::ProtocolHeader& header, ByteView payload) override {
        const uint32_t number = counter++;
        // The beginner's ID marks the handshake in both directions: it is the source if this node
        // began, otherwise the destination.
        message::Header head{.MessageCounter = number};
        (who.mine ? head.Source : head.DestNode) = who.beginner;
        Bytes datagram;
        TRY(head.AppendTo(datagram));
        TRY(header.AppendTo(datagram));
        Append(datagram, payload);
        return framed{std::move(datagram), number};
    }
    void receive(exchangeState& on, const message::ProtocolHeader& header, Bytes payload) override {
        all.step(on, header, payload);
    }
    void failed(exchangeState& on, const Error& why) override { all.end(on, why); }
    void left() override {
        // Only noted, because functions further up may still use this peer.
        if (exchanges.empty()) all.emptied.push_back(who);
    }

    handshakes& all;
    const key who;
    // Each peer has its own counter. So it recognises a repeated message even while we answer
    // strangers.
    uint32_t counter;
    bool welcome = false;  // a handshake with it has led to a session
};

handshakes::handshakes(sharedState& shared, messenger& messages, transport::sessions& sessions,
                       answerer& self, hooks tell)
    : shared(shared), messages(messages), sessions(sessions), self(self), tell(std::move(tell)) {}

void handshakes::receive(const message::Header& header, ByteView rest, const net::Endpoint& from,
                         const net::Address& to) {
    // True if both are there or both are missing.
    if (header.Source.has_value() == header.DestNode.has_value()) {
        return shared.drop("unsecured message needs exactly one node ID");
    }
    auto protocol = message::DecodeProtocolHeader(rest);
    if (!protocol) return shared.drop(protocol.error().Text());

    // A message with source 5 gives {5, false}, a handshake that the peer began. One with
    // destination 5 gives {5, true}, an answer to a handshake begun here.
    const key who{header.Source ? *header.Source : *header.DestNode, !header.Source};
    arrival message{.from = from,
                    .to = to,
                    .counter = header.MessageCounter,
                    .header = *std::move(protocol),
                    .payload = Copy(rest)};
    clearPeer* with = find(who, message.counter);
    if (with == nullptr) {
        // Peers that this node approaches are added by open, so there is nothing that this message
        // could answer.
        if (who.mine) return shared.drop("unsecured message for an unknown initiator");
        if (!begins(message.header)) return shared.drop("unsecured message outside PASE and CASE");
        with = &addPeer(who, from);
    }
    // A duplicate is marked and still passed on, since a peer repeats what it has no
    // acknowledgement for. The check has to come before the commit, or each message would look
    // like a repeated one.
    message.duplicate = !with->received.VerifyUnencrypted(message.counter);
    if (!message.duplicate) with->received.CommitUnencrypted(message.counter);
    messages.receive(*with, std::move(message));
}

// Whether it is the first message of a handshake that this node answers.
bool handshakes::begins(const message::ProtocolHeader& header) const {
    return header.Initiator && isSecureChannel(header) && self.answers(header.Opcode);
}

// Finds the sender of a message. A peer that already has its session is found only for repeated
// messages.
handshakes::clearPeer* handshakes::find(key who, uint32_t number) {
    if (const auto place = table.find(who); place != table.end()) return place->second.get();
    // A number not seen before doesn't match here, so a peer with a session can begin another
    // handshake under the same ID.
    const auto place = std::ranges::find_if(finished, [&](const auto& with) {
        return with->who == who && !with->received.VerifyUnencrypted(number);
    });
    return place == finished.end() ? nullptr : place->get();
}

handshakes::clearPeer& handshakes::addPeer(key who, const net::Endpoint& at) {
    const auto added = std::make_shared<clearPeer>(*this, who);
    added->addr = at;
    // Replaces a peer with the same key, so look for one before the call.
    table[who] = added;
    return *added;
}

// Makes room for another handshake if all places are taken. First to go is one that has failed and
// only waits for an acknowledgement. Next is the one whose peer has been silent for longest: at the
// address with the most handshakes if that number is unusual, otherwise anywhere.
bool handshakes::makeRoom(const exchangeState& newcomer) {
    size_t taken = 0;
    exchangeState* refused = nullptr;
    std::vector<exchangeState*> running;
    for (const auto& [who, with] : table) {
        if (who.mine) continue;
        for (const auto& [id, on] : with->exchanges) {
            // The newcomer is already in the table. It must neither count nor be chosen to go.
            if (on.get() == &newcomer) continue;
            taken++;
            if (on->negotiation) {
                running.push_back(on.get());
            } else if (!with->welcome) {
                // An exchange whose peer has its session takes up a place too, but isn't ended for
                // the newcomer.
                refused = on.get();
            }
        }
    }
    // With 255 others the newcomer is the 256th and fits. With 256 one of them has to go.
    if (taken < places) return true;
    // Exchanges are ended only after the loops above, because that changes the maps which they
    // walk through.
    if (refused != nullptr) {
        messages.end(*refused, ErrNoAck, unfinished::Acknowledged);
        return true;
    }
    // The longest silent comes first, so front() is the one to give up.
    std::ranges::sort(running, {},
                      [](const exchangeState* on) { return on->negotiation->lastMessage; });
    const auto largest =
        FindLargestHolder(running, [](const exchangeState* on) { return on->with.addr.Host; });
    // Nothing is running, so the places are held by exchanges that have led to a session, and the
    // newcomer is turned away.
    if (largest.Count == 0) return false;
    // If the busiest address has 17 handshakes, its own oldest goes. With 16 it is the oldest of
    // all.
    leave(largest.Count > usualPerAddress ? **largest.Oldest : *running.front());
    return true;
}

void handshakes::step(exchangeState& on, const message::ProtocolHeader& header, ByteView payload) {
    if (on.closing) return messages.finish(on);  // the handshake is already over
    if (!isSecureChannel(header)) {
        shared.drop("unsecured message outside the secure channel protocol");
        return messages.end(on, Error("transport: unexpected protocol"), unfinished::Delivered);
    }
    if (!on.negotiation) answer(on, header);
    // answer has either begun a negotiation or ended the exchange.
    if (!on.negotiation) return;
    auto& current = *on.negotiation;
    current.lastMessage = shared.clock.Now().Mono;
    // Without an opener the peer began, and each of its messages gives it another 60 seconds.
    if (!current.opener) current.silence.set(maxSilence);
    // Has to be settled before Handle, whose answer to this message tells the peer about its
    // passcode. Once that has happened, the same handshake isn't counted again.
    const bool guesses = header.Opcode == pase::Pake1Opcode && !current.machine->Guessed();
    if (guesses && !admitGuess(on)) return messages.end(on, ErrExchangeClosed, unfinished::Dropped);

    auto outcome = current.machine->Handle(header.Opcode, payload);
    // Sent even if the handshake has failed, so that the peer gets the machine's answer. An error
    // in sending doesn't replace the machine's own reason.
    if (outcome.Reply.Opcode != 0) {
        const auto sent = messages.send(on, 0, outcome.Reply.Opcode, outcome.Reply.Payload);
        if (!sent && !outcome.Failure) outcome.Failure = sent.error();
    }
    if (outcome.Failure) return fail(on, *outcome.Failure, unfinished::Delivered);
    if (const auto* const agreed = current.machine->Session()) establish(on, *agreed);
}

// Whether the peer may now learn if its passcode is right. The attempt counts against its address
// only if the peer has acknowledged our answer: otherwise the address could be forged, and use up
// the owner's attempts.
bool handshakes::admitGuess(exchangeState& on) {
    auto& guesser = on.negotiation->guesser;
    // Kept in the negotiation, because end needs the same name to take the attempt back or to
    // check the limit.
    guesser = on.sent ? "" : net::DeviceOf(on.with.addr.Host.Text());
    const MonoTime now = shared.clock.Now().Mono;
    if (!passcodes.Allowed(guesser, now)) {
        shared.stats.dropped++;  // already logged once
        return false;
    }
    // Counted as wrong in advance and taken back only after a success, so a peer that breaks off
    // has still used up an attempt.
    passcodes.Add(guesser, now);
    return true;
}

// Begins the handshake that the first message of an exchange asks for, or ends the exchange.
void handshakes::answer(exchangeState& on, const message::ProtocolHeader& header) {
    if (static_cast<clearPeer&>(on.with).who.mine || !begins(header)) {
        shared.drop(Format("unexpected secure channel opcode {:#x}", header.Opcode));
        return messages.end(on, Error("transport: unexpected secure channel message"),
                            unfinished::Delivered);
    }
    if (!makeRoom(on)) {
        shared.drop("too many PASE and CASE attempts in progress");
        // Without an acknowledgement the peer asks again.
        return messages.end(on, ErrExchangeClosed, unfinished::Dropped);
    }
    auto id = shared.ids.take(shared.random);
    if (!id) {
        shared.drop(Error(errNoSessionID).Text());
        return messages.end(on, errNoSessionID, unfinished::Delivered);
    }
    // Reads the number before `id` moves into the negotiation, which holds it until a session
    // takes it over.
    auto machine = self.answer(header.Opcode, **id);
    negotiate(on, std::move(machine), *std::move(id), nullptr);
}

void handshakes::negotiate(exchangeState& on, std::unique_ptr<pase::Handshake> machine,
                           sessionIDs::taken id, sessionPromise opener) {
    // The alarm refers to `on`, so end has to stop it before the exchange goes away. It isn't set
    // yet: step does that for handshakes that the peer began.
    on.negotiation.reset(new negotiation{.machine = std::move(machine),
                                         .id = std::move(id),
                                         .opener = std::move(opener),
                                         .lastMessage = shared.clock.Now().Mono,
                                         .silence = {shared.alarms, [this, &on] { leave(on); }}});
}

Result<std::weak_ptr<exchangeState>> handshakes::open(const net::Endpoint& peer, const maker& make,
                                                      const sessionPromise& opener) {
    auto id = shared.ids.take(shared.random);
    if (!id) return errNoSessionID;
    // Setting the lowest bit keeps the ID from being zero: 0x10 becomes 0x11, and an odd number
    // stays as it is.
    const key who{shared.random.Number() | 1, true};
    TRY(exchangeState* const on, messages.open(addPeer(who, peer)));
    auto machine = make(**id);
    negotiate(*on, std::move(machine), *std::move(id), opener);

    const auto first = on->negotiation->machine->Start();
    const auto sent =
        first ? messages.send(*on, 0, first->Opcode, first->Payload) : Result<void>(first.error());
    if (!sent) {
        messages.end(*on, sent.error(), unfinished::Delivered);
        return sent.error();
    }
    return on->weak_from_this();
}

void handshakes::establish(exchangeState& on, const pase::Session& agreed) {
    auto& current = *on.negotiation;
    // Noted now, since end takes the negotiation out of the exchange.
    const bool answered = !current.opener;
    const auto session = sessions.establish(agreed, std::move(current.id), on.with);
    // Null after PASE, which has nothing to resume.
    const auto* const proven = dynamic_cast<const sigma::Session*>(&agreed);
    if (proven != nullptr && tell.onResumption) tell.onResumption(proven->Resumption);
    shared.logf("transport: {} session {} established{} with {}", current.machine->Name(),
                session->LocalSessionID, session->Resumed ? " (resumed)" : "", on.with.addr.Text());
    // Set before the exchange finishes, so that tidy remembers the peer and makeRoom doesn't take
    // it for one that has failed.
    static_cast<clearPeer&>(on.with).welcome = true;
    end(on, session);
    messages.finish(on);
    if (answered && tell.onSession) {
        shared.deliver([this, session] { tell.onSession(session); });
    }
}

// Cleans up after a success or a failure.
void handshakes::end(exchangeState& on, const Result<std::shared_ptr<Session>>& outcome) {
    // After a success, a later failure of the same exchange finds nothing here, so the opener gets
    // one outcome only.
    if (!on.negotiation) return;
    const std::shared_ptr<negotiation> ended = std::move(on.negotiation);
    // step and establish still hold references into the negotiation, so it has to outlive this
    // call.
    shared.retired.push_back(ended);
    ended->silence.stop();
    if (ended->opener) ended->opener->Offer(outcome);
    if (!ended->machine->Guessed()) return;
    if (outcome) {
        // If twenty attempts are allowed, the twentieth failure finds none left and is logged
        // below. The next attempt is turned away in admitGuess without another line.
        passcodes.Right(ended->guesser);
    } else if (!passcodes.Allowed(ended->guesser, shared.clock.Now().Mono)) {
        shared.logf("transport: too many attempts with a wrong passcode from {}: no more for {}",
                    on.with.addr.Host.Text(), DurationText(Guesses::Window));
    }
}

void handshakes::fail(exchangeState& on, const Error& why, unfinished rest) {
    // Comes first, because ending the exchange takes away the negotiation and with it the name.
    shared.logStranger(Format("transport: {} failed: {}", on.negotiation->machine->Name(), why));
    messages.end(on, why, rest);
}

void handshakes::leave(exchangeState& on) { fail(on, errSilence, unfinished::Acknowledged); }

void handshakes::tidy() {
    for (const auto& who : std::exchange(emptied, {})) {
        const auto place = table.find(who);
        // A peer may have been noted twice, or have a new exchange since.
        if (place == table.end() || !place->second->exchanges.empty()) continue;
        // The newest is at the front, so the seventeenth pushes out the oldest at the back.
        if (place->second->welcome) finished.push_front(std::move(place->second));
        if (finished.size() > remembered) finished.pop_back();
        table.erase(place);
    }
}

void handshakes::endAll() {
    for (const auto& [who, with] : table) {
        // Ending an exchange removes it from this map, so the loop takes the first one until none
        // is left. The table itself stays unchanged meanwhile, since left only notes the peer.
        while (!with->exchanges.empty()) {
            messages.end(*with->exchanges.begin()->second, ErrNodeClosed, unfinished::Dropped);
        }
    }
}

}  // namespace tarnwel::transport
