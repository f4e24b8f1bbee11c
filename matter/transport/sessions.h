#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>

#include "base/current.h"
#include "matter/transport/messenger.h"
#include "matter/transport/shared.h"

namespace tarnwel::transport {

class sessionHandle;
class sessions;

using sessionList = std::vector<std::shared_ptr<Session>>;

// A secure session, as the event loop knows it. Other threads have its handle.
struct sessionState final : peer {
    sessionState(sessions& all, sessionIDs::taken id, const pase::Session& agreed,
                 crypto::Random& random);

    Result<framed> frame(const message::ProtocolHeader& header, ByteView payload) override;
    void receive(exchangeState& on, const message::ProtocolHeader& header, Bytes payload) override;
    void failed(exchangeState& on, const Error& why) override;
    void left() override;
    std::optional<uint16_t> tracedAs() const override { return *localID; }

    sessions& all;
    const sessionIDs::taken localID;
    const uint16_t peerID;
    const uint64_t localNode;  // the two nodes, as used in encryption; 0 with PASE
    const uint64_t peerNode;
    message::Cipher sealer;
    message::Cipher opener;
    message::LocalCounter counter;
    std::shared_ptr<sessionHandle> handle;
    MonoTime used;  // when we last sent a message
};

// Manages the secure sessions: decrypts their messages, hands them on, and ends sessions.
class sessions {
public:
    // `handler` may be empty.
    sessions(sharedState& shared, messenger& messages, std::function<void(Message)> handler);

    void receive(const message::Header& header, ByteView datagram, const net::Endpoint& from,
                 const net::Address& to);

    // The peer's address is that of `handshaker`.
    std::shared_ptr<Session> establish(const pase::Session& agreed, sessionIDs::taken id,
                                       const peer& handshaker);
    // Repeats the last message until the peer has it, then tells the peer that the session is over.
    void close(sessionState& session);
    void endAll();  // tells the peers, since the node closes

    // Opens an exchange of this node.
    Result<std::shared_ptr<Exchange>> open(sessionState& session);
    Result<std::shared_ptr<Exchange>> keep(exchangeState& on);
    Result<void> reply(exchangeState& on, uint16_t protocolID, uint8_t opcode, ByteView payload);

    // Any thread may call it.
    std::shared_ptr<const sessionList> list() const { return published.Get(); }

private:
    friend struct sessionState;
    using sessionTable = std::unordered_map<uint16_t, std::shared_ptr<sessionState>>;

    void receive(sessionState& session, exchangeState& on, const message::ProtocolHeader& header,
                 Bytes payload);
    void deliver(exchangeState& on, Message message);
    std::shared_ptr<exchangeHandle> makeHandle(exchangeState& on);
    void makeRoom(const sessionState& newest);
    void remove(sessionState& session, bool tell);
    void sayGoodbye(sessionState& to);
    void end(sessionTable::iterator place);
    void publish();

    sharedState& shared;
    messenger& messages;
    const std::function<void(Message)> handler;
    sessionTable table;
    Current<sessionList> published;
};

// Handles give other threads access to the event loop's sessions and exchanges. They may outlive
// these, and use them only on the event loop.

class sessionHandle final : public Session {
public:
    sessionHandle(SessionInfo info, sharedState& shared, std::weak_ptr<sessionState> state);

    Result<std::shared_ptr<Exchange>> NewExchange() override;
    void Close() override;

    void ended() { life.Cancel(ErrNodeClosed); }
    // Whether Close was called, even if the event loop doesn't know it yet.
    bool dismissed() const { return closeCalled; }

private:
    const std::shared_ptr<owner> loop;
    const std::weak_ptr<sessionState> state;
    std::atomic<bool> closeCalled = false;
};

// The sender of one message to a group.
class groupSession final : public Session {
public:
    groupSession(SessionInfo info, Clock& clock) : Session(std::move(info), clock) {}
    Result<std::shared_ptr<Exchange>> NewExchange() override { return ErrGroupNoExchange; }
    void Close() override {}
};

// An exchange that a caller keeps open.
class exchangeHandle final : public Exchange {
public:
    exchangeHandle(std::shared_ptr<transport::Session> session, std::shared_ptr<owner> loop,
                   messenger& messages, std::weak_ptr<exchangeState> on);
    ~exchangeHandle() override;

    std::shared_ptr<transport::Session> Session() const override { return session; }
    Result<void> Send(uint16_t protocolID, uint8_t opcode, ByteView payload) override;
    Result<Message> Receive(const Context& context) override;
    void Close() override;

    // For the event loop. Returns false when too many unread messages wait.
    bool offer(Message message);
    void fail(const Error& why);

private:
    const std::shared_ptr<transport::Session> session;
    const std::shared_ptr<owner> loop;
    messenger& messages;
    const std::weak_ptr<exchangeState> on;

    Mutex mutex;
    Condition changed;
    std::deque<Message> inbox GUARDED_BY(mutex);
    std::optional<Error> failure GUARDED_BY(mutex);
};

// Lets a received message be answered.
class messageHandle final : public Answering {
public:
    messageHandle(std::shared_ptr<owner> loop, sessions& all, uint16_t protocolID,
                  std::weak_ptr<exchangeState> on);

    Result<void> Reply(uint8_t opcode, ByteView payload) override;
    Result<std::shared_ptr<Exchange>> Keep() override;

private:
    const std::shared_ptr<owner> loop;
    sessions& all;
    const uint16_t protocolID;
    const std::weak_ptr<exchangeState> on;
};

}  // namespace tarnwel::transport
