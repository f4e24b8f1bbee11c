/*
 * Makes messages reliable over a datagram socket: each one sent on an exchange is kept in `sent`
 * and repeated by an alarm until the peer acknowledges its counter or the repetitions run out.
 * `receive` first settles the acknowledgement that a message carries, then sorts out duplicates,
 * finds or creates the exchange and passes the payload to the peer. An acknowledgement owed to the
 * peer waits in `pendingAck` for a message that can carry it, and goes alone when `ackAlarm` fires
 * first. A closing exchange leaves its peer's table once both `pendingAck` and `sent` are empty.
 */
#include "matter/transport/messenger.h"

#include <algorithm>
#include <utility>

#include "matter/transport/handshakes.h"

namespace tarnwel::transport {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds ackDelay{200};
constexpr uint8_t ackOpcode = 0x10;  // in the secure channel protocol, which is 0

// Whether the message does nothing but acknowledge another.
bool isAck(const message::ProtocolHeader& header) {
    return isSecureChannel(header) && header.Opcode == ackOpcode;
}

}  // namespace

Duration resendInterval(const pase::SessionParams& own,
                        const std::optional<pase::SessionParams>& peer,
                        std::optional<Duration> silence) {
    // A zero from the peer counts as not given, so the parameters are mixed field by field. A peer
    // that gave only an active interval of 1000 is still judged by this node's threshold.
    const auto choose = [&](auto pase::SessionParams::*field) {
        const auto said = peer ? (*peer).*field : 0;
        return milliseconds(said != 0 ? said : own.*field);
    };
    // A silence of exactly the threshold already counts as idle, and so does a peer that was never
    // heard.
    const bool awake = silence && *silence < choose(&pase::SessionParams::ActiveThreshold);
    return choose(awake ? &pase::SessionParams::ActiveInterval
                        : &pase::SessionParams::IdleInterval);
}

Duration resendWait(Duration interval, int resends, uint8_t random) {
    const auto base = static_cast<uint64_t>(interval / milliseconds(1));
    uint64_t wait = base * 1127 >> 10;  // adds a tenth as a margin
    uint64_t grown = 1;
    uint64_t divisor = 1;
    // Zero and one resends both skip the loop, so the first two waits are equal. The cap stops the
    // growth at 1.6 to the fourth power. The division comes once, at the end, so rounding doesn't
    // add up: 330 ms after three resends gives 330 * 256 / 100 = 844.
    for (int i = 1; i < std::min(resends, 5); i++) {  // after the first, each is 1.6 times as long
        grown *= 16;
        divisor *= 10;
    }
    wait = wait * grown / divisor;
    // Adds up to just under a quarter: 330 ms with 255 gives 330 * 1279 / 1024 = 412.
    return milliseconds(wait * (1024 + random) >> 10);
}

bool isSecureChannel(const message::ProtocolHeader& header) {
    return header.ProtocolID == 0 && header.VendorID == 0;
}

exchangeState::exchangeState(messenger& messages, peer& with, exchangeKey key)
    : with(with),
      key(key),
      ackAlarm(messages.shared.alarms,
               [this, &messages] {
                   // `acknowledge` doesn't remove the exchange itself, since `receive` calls it
                   // midway and goes on using the exchange. So the alarm has to check here.
                   messages.acknowledge(*this);
                   messages.leaveIfDone(*this);
               }),
      resendAlarm(messages.shared.alarms, [this, &messages] { messages.resend(*this); }) {}

exchangeState::~exchangeState() = default;

void messenger::receive(peer& from, arrival message) {
    const auto& header = message.header;
    from.heard = shared.clock.Now().Mono;
    // This comes before the lookup below because it can remove a closing exchange from the table.
    if (header.AckCounter) acknowledged(from, *header.AckCounter);
    trace(from, header, message.payload,
          {.Duplicate = message.duplicate, .Counter = message.counter});

    // The flag is seen from the sender's side, so it is turned round. Both sides can thus use the
    // same ID for different exchanges.
    const exchangeKey key{header.ExchangeID, !header.Initiator};
    if (message.duplicate) {
        shared.stats.duplicates++;
        // The earlier acknowledgement may have been lost, so it is sent again, without the
        // exchange, which may have left by now.
        if (header.NeedsAck) sendAck(from, key, message.counter);
        return;
    }
    from.addr = message.from;
    from.local = message.to;

    auto place = from.exchanges.find(key);
    if (place == from.exchanges.end()) {
        // Only a message from the opener that is more than an acknowledgement creates an exchange.
        // Others are still acknowledged if they ask for it, so that the peer stops repeating them.
        if (!header.Initiator || isAck(header)) {
            if (header.NeedsAck) sendAck(from, key, message.counter);
            return;
        }
        place =
            from.exchanges.emplace(key, std::make_shared<exchangeState>(*this, from, key)).first;
    }
    exchangeState& on = *place->second;
    // `pendingAck` has room for one counter, so an older one goes out before it is overwritten.
    if (header.NeedsAck) {
        acknowledge(on);  // for an earlier message
        on.pendingAck = message.counter;
        on.ackAlarm.set(ackDelay);
    }
    if (isAck(header)) return leaveIfDone(on);
    if (on.sent) on.sent->answered = true;
    from.receive(on, header, std::move(message.payload));
}

Result<exchangeState*> messenger::open(peer& with) {
    constexpr size_t all = 0x10000;
    // Below this limit at least one of the 65536 IDs is free, without which the loop in `freeID`
    // would never end.
    if (with.exchanges.size() >= all) return Error("transport: too many exchanges");
    const exchangeKey key{freeID(with), true};
    const auto added = std::make_shared<exchangeState>(*this, with, key);
    with.exchanges.emplace(key, added);
    return added.get();
}

uint16_t messenger::freeID(const peer& with) {
    while (with.exchanges.count({nextID, true}) != 0) nextID++;
    return nextID++;
}

Result<void> messenger::send(exchangeState& on, uint16_t protocolID, uint8_t opcode,
                             ByteView payload) {
    // An answer proves that the message has arrived, even if its acknowledgement was lost.
    if (on.sent && !on.sent->answered) return ErrOutstanding;
    const message::ProtocolHeader header{.Initiator = on.key.mine,
                                         .NeedsAck = true,
                                         .Opcode = opcode,
                                         .ExchangeID = on.key.id,
                                         .ProtocolID = protocolID,
                                         .AckCounter = on.pendingAck};
    TRY(auto framed, on.with.frame(header, payload));
    // Cleared only after framing has succeeded. If that fails, the acknowledgement still waits and
    // its alarm still runs.
    on.pendingAck.reset();
    on.ackAlarm.stop();
    trace(on.with, header, payload, {.Sent = true, .Counter = framed.counter});
    write(on.with, framed.datagram);

    // Replaces an earlier message that was answered but not acknowledged. The octets are kept as
    // framed, so a repetition has the same counter and the peer can tell that it is a duplicate.
    on.sent = {.counter = framed.counter, .datagram = std::move(framed.datagram)};
    if (shared.trace) {
        on.sent->header = header;
        on.sent->header.AckCounter.reset();
        on.sent->payload = Copy(payload);
    }
    startResending(on);
    return {};
}

void messenger::tell(peer& to, uint16_t protocolID, uint8_t opcode, ByteView payload) {
    const message::ProtocolHeader header{
        .Initiator = true, .Opcode = opcode, .ExchangeID = freeID(to), .ProtocolID = protocolID};
    sendOnce(to, header, payload);
}

void messenger::sendOnce(peer& to, const message::ProtocolHeader& header, ByteView payload) {
    const auto framed = to.frame(header, payload);
    if (!framed) return;  // the session's counter is exhausted; the peer will give up
    trace(to, header, payload, {.Sent = true, .Counter = framed->counter});
    write(to, framed->datagram);
}

void messenger::acknowledge(exchangeState& on) {
    if (!on.pendingAck) return;
    const uint32_t counter = *std::exchange(on.pendingAck, {});
    on.ackAlarm.stop();
    sendAck(on.with, on.key, counter);
}

void messenger::sendAck(peer& to, exchangeKey on, uint32_t counter) {
    const message::ProtocolHeader header{
        .Initiator = on.mine, .Opcode = ackOpcode, .ExchangeID = on.id, .AckCounter = counter};
    sendOnce(to, header, {});
}

// Looks for the counter in all of the peer's exchanges. One that matches nothing, such as a second
// acknowledgement of the same message, is ignored.
void messenger::acknowledged(peer& by, uint32_t counter) {
    const auto place = std::ranges::find_if(by.exchanges, [&](const auto& entry) {
        return entry.second->sent && entry.second->sent->counter == counter;
    });
    if (place == by.exchanges.end()) return;
    exchangeState& on = *place->second;
    on.resendAlarm.stop();
    on.sent.reset();
    leaveIfDone(on);
}

void messenger::finish(exchangeState& on) {
    on.closing = true;
    acknowledge(on);
    leaveIfDone(on);
}

void messenger::end(exchangeState& on, const Error& why, unfinished rest) {
    if (rest == unfinished::Dropped) {
        on.pendingAck.reset();
        on.ackAlarm.stop();
    }
    if (rest != unfinished::Delivered) {
        on.resendAlarm.stop();
        on.sent.reset();
    }
    // Set before `failed`, so that whatever the peer does there finds the exchange closing
    // already.
    on.closing = true;
    on.with.failed(on, why);
    finish(on);
}

void messenger::leaveIfDone(exchangeState& on) {
    if (!on.closing || on.pendingAck || on.sent) return;
    const auto place = on.with.exchanges.find(on.key);
    // The exchange may have left before, and its key may belong to another one now, so the pointer
    // is compared too.
    if (place == on.with.exchanges.end() || place->second.get() != &on) return;
    // Callers further up still use `on`, and so does the last line here. Erasing the only owner
    // would destroy it under them.
    shared.retired.push_back(std::move(place->second));
    on.with.exchanges.erase(place);
    on.with.left();
}

void messenger::startResending(exchangeState& on) {
    const peer& to = on.with;
    std::optional<Duration> silence;
    // Measured anew before each wait, so a peer that falls silent between repetitions gets the
    // longer idle interval.
    if (to.heard) silence = shared.clock.Now().Mono - *to.heard;
    uint8_t random = 0;
    shared.random.Fill({&random, 1});
    on.resendAlarm.set(
        resendWait(resendInterval(shared.params, to.params, silence), on.sent->resends, random));
}

void messenger::resend(exchangeState& on) {
    // `sent` is set whenever this runs, because whoever empties it stops the alarm first.
    auto& message = *on.sent;
    if (message.resends == maxResends) {
        shared.logStranger(Format("transport: no ack from {} for message {}", on.with.addr.Text(),
                                  message.counter));
        return end(on, ErrNoAck, unfinished::Acknowledged);
    }
    message.resends++;
    shared.stats.retransmissions++;
    trace(on.with, message.header, message.payload,
          {.Sent = true, .Retransmitted = true, .Counter = message.counter});
    write(on.with, message.datagram);
    startResending(on);
}

void messenger::write(const peer& to, ByteView datagram) {
    const auto written = shared.conn.Send(datagram, to.addr, to.local);
    // A failed write is treated like a lost datagram: a message that wants an acknowledgement is
    // repeated by its alarm anyway.
    if (written) {
        shared.stats.sent++;
    } else {
        shared.logStranger(Format("transport: write to {}: {}", to.addr.Text(), written.error()));
    }
}

void messenger::trace(const peer& with, const message::ProtocolHeader& header, ByteView payload,
                      TraceEvent event) {
    const auto session = with.tracedAs();
    if (!shared.trace || !session) return;
    event.Peer = with.addr;
    event.SessionID = *session;
    event.ExchangeID = header.ExchangeID;
    event.Initiator = header.Initiator;
    event.ProtocolID = header.ProtocolID;
    event.Opcode = header.Opcode;
    event.NeedsAck = header.NeedsAck;
    event.Ack = header.AckCounter;
    event.Payload = payload;
    shared.trace(event);
}

}  // namespace tarnwel::transport
