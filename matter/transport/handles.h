#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <optional>

#include "matter/transport/sessions.h"

// Objects that give other threads access to the event loop's sessions and exchanges. They may
// outlive these, and use them only on the event loop.
namespace tarnwel::transport {

class nodeSession final : public Session {
public:
    nodeSession(SessionInfo info, environment& around, std::weak_ptr<securePeer> with);

    Result<std::shared_ptr<Exchange>> NewExchange() override;
    void Close() override;

    void ended() { life.Cancel(ErrNodeClosed); }
    // Whether Close was called, even if the event loop doesn't know it yet.
    bool dismissed() const { return closeCalled; }

private:
    const std::shared_ptr<owner> loop;
    const std::weak_ptr<securePeer> with;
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
class conversation final : public Exchange {
public:
    conversation(std::shared_ptr<transport::Session> session, std::shared_ptr<owner> loop,
                 messenger& messages, std::weak_ptr<exchange> on);
    ~conversation() override;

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
    const std::weak_ptr<exchange> on;

    Mutex mutex;
    Condition changed;
    std::deque<Message> inbox GUARDED_BY(mutex);
    std::optional<Error> failure GUARDED_BY(mutex);
};

// Lets a received message be answered.
class origin final : public Answering {
public:
    origin(std::shared_ptr<owner> loop, sessions& all, uint16_t protocolID,
           std::weak_ptr<exchange> on);

    Result<void> Reply(uint8_t opcode, ByteView payload) override;
    Result<std::shared_ptr<Exchange>> Keep() override;

private:
    const std::shared_ptr<owner> loop;
    sessions& all;
    const uint16_t protocolID;
    const std::weak_ptr<exchange> on;
};

}  // namespace tarnwel::transport
