/*
 * Replaces the network under a Matter session with pairs of queues, one pair for each exchange.
 * Both ends share a line: the program sends into toPeer and receives from toProgram, and the test
 * does the reverse through PeerExchange. Ask starts an exchange from the peer's side and runs the
 * handler on the caller's thread; NewExchange starts one from the program's side, which the test
 * collects with Opened. Ending a line stores the reason first and then closes both queues,
 * whichever side ends it.
 */
#include "tests/kit/session/session.h"

#include <utility>

namespace tarnwel::kit {

using transport::Exchange;
using transport::Message;

// Shared by both ends of an exchange.
struct PeerExchange::line : std::enable_shared_from_this<line> {
    // The session is held weakly, so an exchange that is still open doesn't keep it alive.
    explicit line(std::weak_ptr<transport::Session> session) : session(std::move(session)) {}

    Message make(uint8_t opcode, Bytes payload, uint16_t protocolID);

    // Only the first reason is kept, so a Close after Fail still leaves Fail's error to be
    // reported. The reason is stored before the queues close, because a Receive woken by the
    // closing asks for it at once.
    void end(const Error& why) {
        {
            const MutexLock lock(mutex);
            if (!failure) failure = why;
        }
        toPeer.Close();
        toProgram.Close();
    }
    Error reason() {
        const MutexLock lock(mutex);
        return failure.value_or(transport::ErrExchangeClosed);
    }

    const std::weak_ptr<transport::Session> session;
    Queue<Message> toPeer{1000};
    Queue<Message> toProgram{8};

    Mutex mutex;
    std::optional<Error> failure GUARDED_BY(mutex);
};

// The program's end.
class PeerExchange::end final : public Exchange, public transport::Answering {
public:
    end(std::shared_ptr<line> between, uint16_t protocolID)
        : between(std::move(between)), protocolID(protocolID) {}

    std::shared_ptr<transport::Session> Session() const override { return between->session.lock(); }

    Result<void> Send(uint16_t protocol, uint8_t opcode, ByteView payload) override {
        if (between->toPeer.Offer(
                {.ProtocolID = protocol, .Opcode = opcode, .Payload = Copy(payload)})) {
            return {};
        }
        return between->reason();
    }
    Result<Message> Receive(const Context& context) override {
        auto message = between->toProgram.Pop(context);
        // No message while the context still runs means that the line has ended, so its reason is
        // given. If the context has ended, the queue's own error is passed on.
        if (!message && !context.Ended()) return between->reason();
        return message;
    }
    void Close() override {
        between->end(transport::ErrExchangeClosed);
        while (between->toProgram.TryPop()) {  // an unread message would keep its line alive
        }
    }

    // Answers once and ends the exchange. If sending fails, TRY returns before Close.
    Result<void> Reply(uint8_t opcode, ByteView payload) override {
        TRY(Send(protocolID, opcode, payload));
        Close();
        return {};
    }
    Result<std::shared_ptr<Exchange>> Keep() override {
        // Tells Ask to leave the line open after the handler. From then on the returned pointer
        // decides when the exchange closes.
        kept = true;
        return held(between, protocolID);
    }

    // Gives a pointer that closes the exchange when its last copy goes.
    static std::shared_ptr<Exchange> held(std::shared_ptr<line> between, uint16_t protocolID) {
        // Only an end made here closes its line when it goes. The ends that make puts into
        // messages don't, so dropping a message leaves the exchange open.
        return {new end(std::move(between), protocolID), [](end* exchange) {
                    exchange->Close();
                    delete exchange;
                }};
    }

    // Ask looks at this once, right after the handler returns, so a later Keep can't prevent the
    // closing.
    bool kept = false;

private:
    const std::shared_ptr<line> between;
    const uint16_t protocolID;
};

// Each message gets an end of its own on the same line. It takes shared_from_this, so the line
// must belong to a shared_ptr, as connect sees to.
Message PeerExchange::line::make(uint8_t opcode, Bytes payload, uint16_t protocolID) {
    return {.Session = session.lock(),
            .ProtocolID = protocolID,
            .Opcode = opcode,
            .Payload = std::move(payload),
            .Origin = std::make_shared<PeerExchange::end>(shared_from_this(), protocolID)};
}

void PeerExchange::Send(uint8_t opcode, Bytes payload, uint16_t protocolID) {
    between->toProgram.Offer(between->make(opcode, std::move(payload), protocolID));
}

Result<Message> PeerExchange::Receive(const Context& context) {
    auto message = between->toPeer.Pop(context);
    // The peer gets ErrEnd whatever ended the line; the stored reason is for the program's side.
    if (!message && !context.Ended()) return ErrEnd;
    return message;
}

void PeerExchange::Fail(const Error& why) { between->end(why); }

PeerSession::PeerSession(transport::SessionInfo info, Clock& clock)
    : Session(std::move(info), clock) {}

std::shared_ptr<PeerExchange::line> PeerSession::connect() {
    // The weak pointer is empty unless a shared_ptr owns the session, and messages would then
    // carry no session.
    auto between = std::make_shared<PeerExchange::line>(weak_from_this());
    const MutexLock lock(mutex);
    // Kept weakly, only so that Close can reach the exchanges still in use.
    lines.push_back(between);
    return between;
}

PeerExchange PeerSession::Ask(const std::function<void(const Message&)>& handler, uint8_t opcode,
                              Bytes payload, uint16_t protocolID) {
    const auto between = connect();
    Message message = between->make(opcode, std::move(payload), protocolID);
    // Taken before Origin is cleared for a group, because kept and Close are needed after the
    // handler. A group message reaches the handler without an Origin, so there is nothing to reply
    // through.
    const auto origin = std::static_pointer_cast<PeerExchange::end>(message.Origin);
    if (Group) message.Origin = nullptr;
    handler(message);
    if (!origin->kept) origin->Close();
    return PeerExchange(between);
}

Result<PeerExchange> PeerSession::Opened(const Context& context) { return opened.Pop(context); }

Result<std::shared_ptr<Exchange>> PeerSession::NewExchange() {
    if (Group) return transport::ErrGroupNoExchange;
    if (life.Ended()) return transport::ErrNodeClosed;
    const auto between = connect();
    opened.Offer(PeerExchange(between));
    // The protocol 0 matters only to Reply and Keep; Send on an exchange names its protocol
    // itself.
    return PeerExchange::end::held(between, 0);
}

void PeerSession::Close() {
    std::vector<std::weak_ptr<PeerExchange::line>> all;
    {
        const MutexLock lock(mutex);
        // The list is emptied under the lock, but the lines are ended outside it, so the session's
        // mutex isn't held while the queues close.
        all.swap(lines);
    }
    for (const auto& each : all) {
        if (const auto between = each.lock()) between->end(transport::ErrNodeClosed);
    }
    life.Cancel(transport::ErrNodeClosed);
}

}  // namespace tarnwel::kit
