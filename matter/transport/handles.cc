/*
 * Turns calls from other threads into work on the event loop. The handles own the loop but hold
 * their session or exchange weakly, and lock it only inside that work, so one that outlives its
 * target gives an error. Calls with a result wait in ask, while closing is only posted. Messages
 * travel the other way: the loop offers them to a conversation's inbox, where Receive waits for
 * them.
 */
#include "matter/transport/handles.h"

#include <utility>

namespace tarnwel::transport {

namespace {

constexpr size_t maxUnread = 8;

// Runs `work` on the event loop and gives its result.
template <class T, class Work>
Result<T> ask(owner& loop, const Work& work) {
    // Only a start value. If the loop doesn't run the work, TRY returns that error instead.
    Result<T> answer = ErrNodeClosed;
    TRY(loop.call([&] { answer = work(); }));
    return answer;
}

}  // namespace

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
    // Captures a copy of the weak pointer and not `this`, because the handle may be gone when the
    // work runs.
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
        // Checked first, so that the end of the session is reported as such and not as a closed
        // exchange.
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
    // Messages that came before the failure are still handed out. The failure stays set, so later
    // calls get it too.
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
        // The ninth unread message is refused, so the event loop never waits for a slow reader.
        if (inbox.size() >= maxUnread) return false;
        inbox.push_back(std::move(message));
    }
    changed.NotifyAll();
    return true;
}

void conversation::fail(const Error& why) {
    {
        const MutexLock lock(mutex);
        // The first reason stays: a Close after a missing acknowledgement doesn't hide it.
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
