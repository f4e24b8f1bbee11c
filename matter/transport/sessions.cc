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

bool closesSession(const message::ProtocolHeader& header, ByteView payload) {
    if (!isSecureChannel(header) || header.Opcode != pase::StatusReport::Opcode) return false;
    const auto report = pase::StatusReport::Unmarshal(payload);
    return report && report->GeneralCode == 0 && report->ProtocolID == 0 &&
           report->ProtocolCode == pase::CloseSession;
}

// What certificates prove; nothing if a passcode opened the session.
const sigma::Session& provenIn(const pase::Session& agreed) {
    static const sigma::Session nothing;
    const auto* const proven = dynamic_cast<const sigma::Session*>(&agreed);
    return proven != nullptr ? *proven : nothing;
}

// Runs `work` on the event loop and gives its result.
template <class T, class Work>
Result<T> ask(owner& loop, const Work& work) {
    Result<T> answer = ErrNodeClosed;
    TRY(loop.call([&] { answer = work(); }));
    return answer;
}

}  // namespace

securePeer::securePeer(sessions& all, sessionIDs::taken id, const pase::Session& agreed,
                       crypto::Random& random)
    : all(all),
      localID(std::move(id)),
      peerID(agreed.PeerSessionID),
      localNode(provenIn(agreed).Fabric ? provenIn(agreed).Fabric->NodeID : 0),
      peerNode(provenIn(agreed).PeerNodeID),
      sealer(agreed.SendKey()),
      opener(agreed.ReceiveKey()),
      counter(random) {
    params = agreed.PeerParams;
    received.Sync(0);
}

Result<peer::framed> securePeer::frame(const message::ProtocolHeader& header, ByteView payload) {
    TRY(const uint32_t number, counter.Next());
    used = all.around.clock.Now().Mono;
    TRY(auto datagram,
        sealer.Seal({.SessionID = peerID, .MessageCounter = number}, localNode, header, payload));
    return framed{std::move(datagram), number};
}

void securePeer::receive(exchange& on, const message::ProtocolHeader& header, Bytes payload) {
    all.receive(*this, on, header, std::move(payload));
}

void securePeer::failed(exchange& on, const Error& why) {
    if (const auto keeper = on.keeper.lock()) keeper->fail(why);
}

void securePeer::left() {
    if (exchanges.empty() && session->Lifetime().Ended()) all.remove(*this, true);
}

sessions::sessions(environment& around, messenger& messages, std::function<void(Message)> handler)
    : around(around), messages(messages), handler(std::move(handler)) {}

void sessions::receive(const message::Header& header, ByteView datagram, const net::Endpoint& from,
                       const net::Address& to) {
    const auto place = table.find(header.SessionID);
    if (place == table.end()) return around.drop(Format("unknown session {}", header.SessionID));
    securePeer& with = *place->second;

    auto opened = with.opener.Open(datagram, with.peerNode);
    if (!opened) return around.drop(Format("session {}: {}", header.SessionID, opened.error()));
    const uint32_t counter = opened->Header.MessageCounter;
    const auto fresh = with.received.VerifyEncryptedUnicast(counter);
    if (fresh) {
        with.received.CommitEncryptedUnicast(counter);
    } else if (!Is(fresh.error(), message::ErrDuplicateCounter)) {
        return around.drop(Format("session {}: {}", header.SessionID, fresh.error()));
    }
    messages.receive(with, {.from = from,
                            .to = to,
                            .counter = counter,
                            .duplicate = !fresh,
                            .header = std::move(opened->Protocol),
                            .payload = std::move(opened->Payload)});
}

void sessions::receive(securePeer& from, exchange& on, const message::ProtocolHeader& header,
                       Bytes payload) {
    if (from.session->Lifetime().Ended()) return messages.finish(on);
    if (closesSession(header, payload)) {
        messages.acknowledge(on);
        return remove(from, false);
    }
    Message message{.Session = from.session,
                    .ProtocolID = header.ProtocolID,
                    .VendorID = header.VendorID,
                    .Opcode = header.Opcode,
                    .Payload = std::move(payload),
                    .Origin = std::make_shared<origin>(around.loop, *this, header.ProtocolID,
                                                       on.weak_from_this())};
    if (!on.kept) return deliver(on, std::move(message));  // exchanges of this node are always kept
    const auto keeper = on.keeper.lock();
    if (!keeper || on.closing) return messages.finish(on);  // nobody reads its messages any more
    if (!keeper->offer(std::move(message))) {
        around.drop(Format("exchange {}: inbox full", on.key.id));
    }
}

void sessions::deliver(exchange& on, Message message) {
    if (handler) {
        const auto session = static_cast<securePeer&>(on.with).session;
        around.deliver([this, session, message = std::move(message)]() mutable {
            if (!session->dismissed()) handler(std::move(message));
        });
    }
    // If the handler has neither answered nor kept the exchange, it ends now.
    around.deliver([this, on = on.weak_from_this()] {
        around.loop->post([this, on] {
            const auto open = on.lock();
            if (open && !open->kept) messages.finish(*open);
        });
    });
}

Result<void> sessions::reply(exchange& on, uint16_t protocolID, uint8_t opcode, ByteView payload) {
    TRY(messages.send(on, protocolID, opcode, payload));
    messages.finish(on);
    return {};
}

Result<std::shared_ptr<Exchange>> sessions::open(securePeer& with) {
    if (with.session->Lifetime().Ended()) return ErrNodeClosed;
    TRY(exchange* const on, messages.open(with));
    return converse(*on);
}

Result<std::shared_ptr<Exchange>> sessions::keep(exchange& on) {
    if (!on.kept) return converse(on);
    const auto keeper = on.keeper.lock();
    if (!keeper) return ErrExchangeClosed;
    return keeper;
}

std::shared_ptr<conversation> sessions::converse(exchange& on) {
    const auto& with = static_cast<securePeer&>(on.with);
    const auto keeper =
        std::make_shared<conversation>(with.session, around.loop, messages, on.weak_from_this());
    on.kept = true;
    on.keeper = keeper;
    return keeper;
}

std::shared_ptr<Session> sessions::establish(const pase::Session& agreed, sessionIDs::taken id,
                                             const peer& handshaker) {
    const uint16_t localID = *id;
    const auto& proven = provenIn(agreed);
    const auto with = std::make_shared<securePeer>(*this, std::move(id), agreed, around.random);
    with->addr = handshaker.addr;
    with->local = handshaker.local;
    with->heard = handshaker.heard;
    with->used = around.clock.Now().Mono;
    with->session = std::make_shared<nodeSession>(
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
        around, with);
    table.emplace(localID, with);
    makeRoom(*with);
    publish();
    return with->session;
}

// Peers that lost a session don't always say so. When a fabric has too many sessions, the node with
// the most loses those unused for longest, unless they are still needed.
void sessions::makeRoom(const securePeer& newest) {
    size_t count = 0;
    std::vector<securePeer*> idle;
    for (const auto& [id, with] : table) {
        const auto& session = *with->session;
        if (session.FabricIndex() != newest.session->FabricIndex()) continue;
        if (session.Lifetime().Ended()) continue;
        count++;
        if (with.get() != &newest && with->exchanges.empty() && !session.Held()) {
            idle.push_back(with.get());
        }
    }
    if (count <= maxPerFabric) return;
    std::ranges::sort(idle, {}, [](const securePeer* with) {
        return std::max(with->used, with->heard.value_or(with->used));
    });
    for (; count > maxPerFabric && !idle.empty(); count--) {
        const auto leaving =
            FindLargestHolder(idle, [](const securePeer* with) { return with->peerNode; }).Oldest;
        close(**leaving);
        idle.erase(leaving);
    }
}

void sessions::close(securePeer& with) {
    with.session->ended();
    publish();
    const auto open = with.exchanges;
    for (const auto& [key, on] : open) {
        const bool lastWord = on->closing && on->sent;
        if (!lastWord) messages.end(*on, ErrNodeClosed, unfinished::Dropped);
    }
    if (with.exchanges.empty()) remove(with, true);
}

void sessions::remove(securePeer& with, bool tell) {
    const auto place = table.find(*with.localID);
    if (place == table.end() || place->second.get() != &with) return;
    if (tell) sayGoodbye(with);
    end(place);
    publish();
    around.logf("transport: session {} closed", *with.localID);
}

void sessions::sayGoodbye(securePeer& to) {
    const pase::StatusReport report{.ProtocolCode = pase::CloseSession};
    messages.tell(to, 0, pase::StatusReport::Opcode, report.Reply().Payload);
}

void sessions::end(peers::iterator place) {
    securePeer& with = *place->second;
    around.retired.push_back(std::move(place->second));
    table.erase(place);
    while (!with.exchanges.empty())
        messages.end(*with.exchanges.begin()->second, ErrNodeClosed, unfinished::Dropped);
    with.session->ended();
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
    for (const auto& [id, with] : table) {
        if (!with->session->Lifetime().Ended()) all.push_back(with->session);
    }
    published.Set(std::move(all));
}

nodeSession::nodeSession(SessionInfo info, environment& around, std::weak_ptr<securePeer> with)
    : Session(std::move(info), around.clock), loop(around.loop), with(std::move(with)) {}

Result<std::shared_ptr<Exchange>> nodeSession::NewExchange() {
    using Opened = std::shared_ptr<Exchange>;
    return ask<Opened>(*loop, [&]() -> Result<Opened> {
        const auto peer = with.lock();
        if (!peer) return ErrNodeClosed;
        return peer->all.open(*peer);
    });
}

void nodeSession::Close() {
    closeCalled = true;
    loop->post([with = with] {
        if (const auto peer = with.lock()) peer->all.close(*peer);
    });
}

conversation::conversation(std::shared_ptr<transport::Session> session, std::shared_ptr<owner> loop,
                           messenger& messages, std::weak_ptr<exchange> on)
    : session(std::move(session)), loop(std::move(loop)), messages(messages), on(std::move(on)) {}

conversation::~conversation() { Close(); }

Result<void> conversation::Send(uint16_t protocolID, uint8_t opcode, ByteView payload) {
    return ask<void>(*loop, [&]() -> Result<void> {
        if (session->Lifetime().Ended()) return ErrNodeClosed;
        const auto open = on.lock();
        if (!open || open->closing) return ErrExchangeClosed;
        return messages.send(*open, protocolID, opcode, payload);
    });
}

Result<Message> conversation::Receive(const Context& context) {
    MutexLock lock(mutex);
    if (!changed.Wait(context, mutex,
                      [&]() REQUIRES(mutex) { return failure || !inbox.empty(); })) {
        return context.Cause();
    }
    if (inbox.empty()) return *failure;
    Message message = std::move(inbox.front());
    inbox.pop_front();
    return message;
}

void conversation::Close() {
    fail(ErrExchangeClosed);
    loop->post([&messages = messages, on = on] {
        if (const auto open = on.lock()) messages.finish(*open);
    });
}

bool conversation::offer(Message message) {
    {
        const MutexLock lock(mutex);
        if (inbox.size() >= maxUnread) return false;
        inbox.push_back(std::move(message));
    }
    changed.NotifyAll();
    return true;
}

void conversation::fail(const Error& why) {
    {
        const MutexLock lock(mutex);
        if (!failure) failure = why;
    }
    changed.NotifyAll();
}

origin::origin(std::shared_ptr<owner> loop, sessions& all, uint16_t protocolID,
               std::weak_ptr<exchange> on)
    : loop(std::move(loop)), all(all), protocolID(protocolID), on(std::move(on)) {}

Result<void> origin::Reply(uint8_t opcode, ByteView payload) {
    return ask<void>(*loop, [&]() -> Result<void> {
        const auto open = on.lock();
        if (!open || open->closing || open->key.mine) return ErrExchangeClosed;
        return all.reply(*open, protocolID, opcode, payload);
    });
}

Result<std::shared_ptr<Exchange>> origin::Keep() {
    using Kept = std::shared_ptr<Exchange>;
    return ask<Kept>(*loop, [&]() -> Result<Kept> {
        const auto open = on.lock();
        if (!open || open->closing) return ErrExchangeClosed;
        return all.keep(*open);
    });
}

}  // namespace tarnwel::transport
