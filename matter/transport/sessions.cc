/*
 * Keeps the table of secure sessions and moves their messages. A datagram is looked up by local
 * session ID, decrypted, checked for repetition and given to the messenger, which hands it back
 * with its exchange through sessionState::receive; from there it goes to the inbox of a kept
 * exchange or, on the delivery thread, to the handler. The table and the session states belong to
 * the event loop and have no lock, so handles on other threads refer to them weakly and run their
 * work on the loop. A session ends in two stages: first its handle's lifetime, then, once no
 * exchange is left, its place in the table.
 */
#include "matter/transport/sessions.h"

#include <algorithm>
#include <utility>

#include "base/fair_share.h"
#include "base/text.h"
#include "matter/sigma/sigma.h"

namespace tarnwel::transport {

namespace {

constexpr size_t maxPerFabric = 64;
constexpr size_t maxUnread = 8;  // messages of an exchange

// All three fields of the report must match. A payload that can't be parsed is not a close and
// goes on as an ordinary message.
bool closesSession(const message::ProtocolHeader& header, ByteView payload) {
    if (!isSecureChannel(header) || header.Opcode != pase::StatusReport::Opcode) return false;
    const auto report = pase::StatusReport::Unmarshal(payload);
    return report && report->GeneralCode == 0 && report->ProtocolID == 0 &&
           report->ProtocolCode == pase::CloseSession;
}

// What certificates prove; nothing if a passcode opened the session.
const sigma::Session& provenIn(const pase::Session& agreed) {
    static const sigma::Session nothing;
    // The result may refer to `agreed` itself and must not outlive it. A session without
    // certificates can also arrive as a sigma::Session with a null Fabric, so callers still test
    // Fabric.
    const auto* const proven = dynamic_cast<const sigma::Session*>(&agreed);
    return proven != nullptr ? *proven : nothing;
}

// Runs `work` on the event loop and gives its result.
template <class T, class Work>
Result<T> ask(owner& loop, const Work& work) {
    Result<T> answer = ErrNodeClosed;
    // The work writes to `answer` and uses the caller's locals by reference, so call() must have
    // run it by the time it returns. If the loop refuses the work, its own error is returned
    // instead.
    TRY(loop.call([&] { answer = work(); }));
    return answer;
}

}  // namespace

sessionState::sessionState(sessions& all, sessionIDs::taken id, const pase::Session& agreed,
                           crypto::Random& random)
    : all(all),
      localID(std::move(id)),
      peerID(agreed.PeerSessionID),
      localNode(provenIn(agreed).Fabric ? provenIn(agreed).Fabric->NodeID : 0),
      peerNode(provenIn(agreed).PeerNodeID),
      sealer(agreed.SendKey()),
      opener(agreed.ReceiveKey()),
      counter(random) {
    // These members belong to `peer`, so the initializer list can't set them.
    params = agreed.PeerParams;
    received.Sync(0);
}

Result<peer::framed> sessionState::frame(const message::ProtocolHeader& header, ByteView payload) {
    // The number is taken before sealing. If sealing fails it is lost, which leaves a gap but
    // never puts two messages under one key with the same number.
    TRY(const uint32_t number, counter.Next());
    used = all.shared.clock.Now().Mono;
    // The header names the peer's ID, not ours, since the receiver finds the session by its own
    // number.
    TRY(auto datagram,
        sealer.Seal({.SessionID = peerID, .MessageCounter = number}, localNode, header, payload));
    return framed{std::move(datagram), number};
}

void sessionState::receive(exchangeState& on, const message::ProtocolHeader& header,
                           Bytes payload) {
    all.receive(*this, on, header, std::move(payload));
}

// Only a kept exchange has a handle to tell. For one that a handler is still answering, or whose
// handle is gone, nothing happens.
void sessionState::failed(exchangeState& on, const Error& why) {
    if (const auto handle = on.handle.lock()) handle->fail(why);
}

// The second stage of close(): when the last exchange that was still repeating its message is
// gone, the session says goodbye and leaves the table. A session that is still alive stays, even
// without exchanges.
void sessionState::left() {
    if (exchanges.empty() && handle->Lifetime().Ended()) all.remove(*this, true);
}

sessions::sessions(sharedState& shared, messenger& messages, std::function<void(Message)> handler)
    : shared(shared), messages(messages), handler(std::move(handler)) {}

void sessions::receive(const message::Header& header, ByteView datagram, const net::Endpoint& from,
                       const net::Address& to) {
    const auto place = table.find(header.SessionID);
    if (place == table.end()) return shared.drop(Format("unknown session {}", header.SessionID));
    sessionState& session = *place->second;

    auto opened = session.opener.Open(datagram, session.peerNode);
    if (!opened) return shared.drop(Format("session {}: {}", header.SessionID, opened.error()));
    const uint32_t counter = opened->Header.MessageCounter;
    // The counter is checked only after decryption. Committing it earlier would let a datagram
    // that doesn't decrypt use up a number that the peer still needs.
    const auto fresh = session.received.VerifyEncryptedUnicast(counter);
    if (fresh) {
        session.received.CommitEncryptedUnicast(counter);
    } else if (!Is(fresh.error(), message::ErrDuplicateCounter)) {
        return shared.drop(Format("session {}: {}", header.SessionID, fresh.error()));
    }
    // A duplicate goes on, marked as such, because a peer repeats a message when it missed the
    // acknowledgement. Any other counter error has ended above.
    messages.receive(session, {.from = from,
                               .to = to,
                               .counter = counter,
                               .duplicate = !fresh,
                               .header = std::move(opened->Protocol),
                               .payload = std::move(opened->Payload)});
}

void sessions::receive(sessionState& session, exchangeState& on,
                       const message::ProtocolHeader& header, Bytes payload) {
    // A closed session can stay in the table while its last message is repeated, so messages still
    // arrive here. They are not passed on.
    if (session.handle->Lifetime().Ended()) return messages.finish(on);
    if (closesSession(header, payload)) {
        // Acknowledge first, since remove() ends this exchange too. The peer already knows of the
        // close, so it gets no goodbye.
        messages.acknowledge(on);
        return remove(session, false);
    }
    Message message{.Session = session.handle,
                    .ProtocolID = header.ProtocolID,
                    .VendorID = header.VendorID,
                    .Opcode = header.Opcode,
                    .Payload = std::move(payload),
                    .Origin = std::make_shared<messageHandle>(shared.loop, *this, header.ProtocolID,
                                                              on.weak_from_this())};
    if (!on.kept) return deliver(on, std::move(message));  // exchanges of this node are always kept
    const auto handle = on.handle.lock();
    if (!handle || on.closing) return messages.finish(on);  // nobody reads its messages any more
    if (!handle->offer(std::move(message))) {
        shared.drop(Format("exchange {}: inbox full", on.key.id));
    }
}

void sessions::deliver(exchangeState& on, Message message) {
    if (handler) {
        // The copied handle keeps the session's flag readable even if the loop removes the session
        // before the delivery thread gets here.
        const auto session = static_cast<sessionState&>(on.with).handle;
        shared.deliver([this, session, message = std::move(message)]() mutable {
            // This asks dismissed() and not Lifetime(), which ends only when the loop gets to the
            // close. If two messages are queued and the handler closes the session on the first,
            // the second is skipped.
            if (!session->dismissed()) handler(std::move(message));
        });
    }
    // If the handler has neither answered nor kept the exchange, it ends now.
    shared.deliver([this, on = on.weak_from_this()] {
        // Deliveries run in order, so this comes after the handler has returned. `kept` belongs to
        // the event loop and is therefore read there.
        shared.loop->post([this, on] {
            const auto open = on.lock();
            if (open && !open->kept) messages.finish(*open);
        });
    });
}

Result<void> sessions::reply(exchangeState& on, uint16_t protocolID, uint8_t opcode,
                             ByteView payload) {
    // If sending fails, the exchange is not finished here, so the caller may still try again or
    // keep it.
    TRY(messages.send(on, protocolID, opcode, payload));
    messages.finish(on);
    return {};
}

Result<std::shared_ptr<Exchange>> sessions::open(sessionState& session) {
    // Finding the state is not enough: a closing session still has one until its last exchange is
    // gone.
    if (session.handle->Lifetime().Ended()) return ErrNodeClosed;
    TRY(exchangeState* const on, messages.open(session));
    return makeHandle(*on);
}

Result<std::shared_ptr<Exchange>> sessions::keep(exchangeState& on) {
    if (!on.kept) return makeHandle(on);
    const auto handle = on.handle.lock();
    // The handle's destructor has already asked the loop to finish the exchange, so a new handle
    // would get one that is about to end.
    if (!handle) return ErrExchangeClosed;
    return handle;
}

// Exchange and handle refer to each other weakly, so dropping the last handle ends the exchange.
// Setting `kept` sends later messages to the inbox and stops deliver() from finishing the
// exchange. It must be set on the loop, before that check runs.
std::shared_ptr<exchangeHandle> sessions::makeHandle(exchangeState& on) {
    const auto& session = static_cast<sessionState&>(on.with);
    const auto handle = std::make_shared<exchangeHandle>(session.handle, shared.loop, messages,
                                                         on.weak_from_this());
    on.kept = true;
    on.handle = handle;
    return handle;
}

std::shared_ptr<Session> sessions::establish(const pase::Session& agreed, sessionIDs::taken id,
                                             const peer& handshaker) {
    // Read before `id` is moved into the state.
    const uint16_t localID = *id;
    const auto& proven = provenIn(agreed);
    const auto session =
        std::make_shared<sessionState>(*this, std::move(id), agreed, shared.random);
    session->addr = handshaker.addr;
    session->local = handshaker.local;
    session->heard = handshaker.heard;
    session->used = shared.clock.Now().Mono;
    // The state owns the handle and the handle refers back weakly. The state must exist first, and
    // nothing may use it before its handle is set.
    session->handle = std::make_shared<sessionHandle>(
        SessionInfo{.LocalSessionID = localID,
                    .PeerSessionID = agreed.PeerSessionID,
                    .PeerAddr = handshaker.addr,
                    .CASE = proven.Fabric != nullptr,
                    .FirstFabricIndex = proven.Fabric ? proven.Fabric->Index : uint8_t{0},
                    .Fabric = proven.Fabric,
                    .PeerNodeID = proven.PeerNodeID,
                    .PeerCATs = proven.PeerCATs,
                    .Resumed = proven.Resumed,
                    .Challenge = agreed.Keys.AttestationChallenge},
        shared, session);
    table.emplace(localID, session);
    // The new session must be in the table by now, since makeRoom counts what it finds there.
    makeRoom(*session);
    publish();
    return session->handle;
}

// Peers that lost a session don't always say so. When a fabric has too many sessions, the node with
// the most loses those unused for longest, unless they are still needed.
void sessions::makeRoom(const sessionState& newest) {
    size_t count = 0;
    std::vector<sessionState*> idle;
    for (const auto& [id, session] : table) {
        const auto& handle = *session->handle;
        if (handle.FabricIndex() != newest.handle->FabricIndex()) continue;
        if (handle.Lifetime().Ended()) continue;
        count++;
        // Held sessions and those with exchanges count towards the limit but can't be chosen, so a
        // fabric may stay above 64. With 70 idle sessions and a new one, the count is 71 and seven
        // are closed.
        if (session.get() != &newest && session->exchanges.empty() && !handle.Held()) {
            idle.push_back(session.get());
        }
    }
    if (count <= maxPerFabric) return;
    std::ranges::sort(idle, {}, [](const sessionState* session) {
        // The later of sending and hearing counts as the last use; a session that has heard
        // nothing yet goes by `used`.
        return std::max(session->used, session->heard.value_or(session->used));
    });
    for (; count > maxPerFabric && !idle.empty(); count--) {
        // Chosen afresh each time, since each close may change which node has the most idle
        // sessions.
        const auto leaving = FindLargestHolder(idle, [](const sessionState* session) {
                                 return session->peerNode;
                             }).Oldest;
        // These sessions have no exchanges, so close() takes them out of the table at once. end()
        // keeps the state in `retired`, so the pointers in `idle` stay valid.
        close(**leaving);
        idle.erase(leaving);
    }
}

void sessions::close(sessionState& session) {
    // Ending the lifetime first makes open() refuse new exchanges while the old ones are wound up.
    session.handle->ended();
    publish();
    // A copy, because ending an exchange changes the session's own map.
    const auto open = session.exchanges;
    for (const auto& [key, on] : open) {
        // An exchange that is closing and still has a sent message is left to repeat it; left()
        // finishes the job later.
        const bool lastWord = on->closing && on->sent;
        if (!lastWord) messages.end(*on, ErrNodeClosed, unfinished::Dropped);
    }
    if (session.exchanges.empty()) remove(session, true);
}

void sessions::remove(sessionState& session, bool tell) {
    const auto place = table.find(*session.localID);
    // left() and close() can both get here for the same session. The second call finds no entry
    // and does nothing, so there is one goodbye and one log line.
    if (place == table.end() || place->second.get() != &session) return;
    if (tell) sayGoodbye(session);
    end(place);
    publish();
    shared.logf("transport: session {} closed", *session.localID);
}

void sessions::sayGoodbye(sessionState& to) {
    const pase::StatusReport report{.ProtocolCode = pase::CloseSession};
    messages.tell(to, 0, pase::StatusReport::Opcode, report.Reply().Payload);
}

void sessions::end(sessionTable::iterator place) {
    sessionState& session = *place->second;
    // The caller still holds references to the state, so it lives on in `retired` until the step
    // is over. Its local ID stays reserved as long.
    shared.retired.push_back(std::move(place->second));
    table.erase(place);
    // The entry is gone by now, so a left() called from here can't remove the session again. Each
    // call must take its exchange out of the map, or the loop would not stop.
    while (!session.exchanges.empty())
        messages.end(*session.exchanges.begin()->second, ErrNodeClosed, unfinished::Dropped);
    session.handle->ended();
}

// Tells the peers. Otherwise they would keep using their sessions and wait in vain.
void sessions::endAll() {
    while (!table.empty()) {
        sayGoodbye(*table.begin()->second);
        end(table.begin());
    }
    publish();
}

void sessions::publish() {
    sessionList all;
    for (const auto& [id, session] : table) {
        if (!session->handle->Lifetime().Ended()) all.push_back(session->handle);
    }
    published.Set(std::move(all));
}

sessionHandle::sessionHandle(SessionInfo info, sharedState& shared,
                             std::weak_ptr<sessionState> state)
    : Session(std::move(info), shared.clock), loop(shared.loop), state(std::move(state)) {}

Result<std::shared_ptr<Exchange>> sessionHandle::NewExchange() {
    using Opened = std::shared_ptr<Exchange>;
    return ask<Opened>(*loop, [&]() -> Result<Opened> {
        const auto session = state.lock();
        if (!session) return ErrNodeClosed;
        return session->all.open(*session);
    });
}

void sessionHandle::Close() {
    // Set before posting, so that deliver() sees it at once. The posted work copies the weak
    // pointer and not `this`, since the handle may be gone when it runs.
    closeCalled = true;
    loop->post([state = state] {
        if (const auto session = state.lock()) session->all.close(*session);
    });
}

exchangeHandle::exchangeHandle(std::shared_ptr<transport::Session> session,
                               std::shared_ptr<owner> loop, messenger& messages,
                               std::weak_ptr<exchangeState> on)
    : session(std::move(session)), loop(std::move(loop)), messages(messages), on(std::move(on)) {}

exchangeHandle::~exchangeHandle() { Close(); }

Result<void> exchangeHandle::Send(uint16_t protocolID, uint8_t opcode, ByteView payload) {
    return ask<void>(*loop, [&]() -> Result<void> {
        // Tested before the exchange, so that a closed session gives ErrNodeClosed and not
        // ErrExchangeClosed.
        if (session->Lifetime().Ended()) return ErrNodeClosed;
        const auto open = on.lock();
        if (!open || open->closing) return ErrExchangeClosed;
        return messages.send(*open, protocolID, opcode, payload);
    });
}

Result<Message> exchangeHandle::Receive(const Context& context) {
    MutexLock lock(mutex);
    if (!changed.Wait(context, mutex,
                      [&]() REQUIRES(mutex) { return failure || !inbox.empty(); })) {
        return context.Cause();
    }
    // Messages come before the failure: what arrived before the end can still be read, and after
    // that each call returns the same failure.
    if (inbox.empty()) return *failure;
    Message message = std::move(inbox.front());
    inbox.pop_front();
    return message;
}

void exchangeHandle::Close() {
    // Wakes waiting receivers at once, without waiting for the loop. The posted work holds no
    // reference to this handle, as the destructor calls Close too.
    fail(ErrExchangeClosed);
    loop->post([&messages = messages, on = on] {
        if (const auto open = on.lock()) messages.finish(*open);
    });
}

bool exchangeHandle::offer(Message message) {
    {
        const MutexLock lock(mutex);
        if (inbox.size() >= maxUnread) return false;
        inbox.push_back(std::move(message));
    }
    changed.NotifyAll();
    return true;
}

void exchangeHandle::fail(const Error& why) {
    {
        const MutexLock lock(mutex);
        // The first reason stays. When a session has ended, a later Close doesn't replace
        // ErrNodeClosed.
        if (!failure) failure = why;
    }
    changed.NotifyAll();
}

messageHandle::messageHandle(std::shared_ptr<owner> loop, sessions& all, uint16_t protocolID,
                             std::weak_ptr<exchangeState> on)
    : loop(std::move(loop)), all(all), protocolID(protocolID), on(std::move(on)) {}

Result<void> messageHandle::Reply(uint8_t opcode, ByteView payload) {
    return ask<void>(*loop, [&]() -> Result<void> {
        const auto open = on.lock();
        // On an exchange that this node opened, answers go through Exchange::Send instead.
        if (!open || open->closing || open->key.mine) return ErrExchangeClosed;
        return all.reply(*open, protocolID, opcode, payload);
    });
}

// Must be called before the handler returns, because deliver() then finishes an exchange that
// nobody kept.
Result<std::shared_ptr<Exchange>> messageHandle::Keep() {
    using Kept = std::shared_ptr<Exchange>;
    return ask<Kept>(*loop, [&]() -> Result<Kept> {
        const auto open = on.lock();
        if (!open || open->closing) return ErrExchangeClosed;
        return all.keep(*open);
    });
}

}  // namespace tarnwel::transport
