#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "base/clock.h"
#include "matter/message/counter.h"
#include "matter/message/header.h"
#include "matter/pase/handshake.h"
#include "matter/transport/shared.h"

namespace tarnwel::transport {

class exchangeHandle;
class messenger;
struct negotiation;
struct peer;

// Whether the message belongs to the protocol that opens and closes sessions.
bool isSecureChannel(const message::ProtocolHeader& header);

struct exchangeKey {
    uint16_t id = 0;
    bool mine = false;  // this node opened it

    auto operator<=>(const exchangeKey&) const = default;
};

// The one message of an exchange that the peer has not acknowledged yet.
struct unacknowledged {
    uint32_t counter = 0;
    Bytes datagram;
    int resends = 0;
    bool answered = false;  // the peer has sent a message since

    message::ProtocolHeader header;  // both are only for the trace
    Bytes payload;
};

// An exchange, as the event loop knows it. It is open until `finish` or `end`. Then it is closing:
// nobody sends on it any more, and it waits for the last acknowledgements. After those it leaves
// its peer's table.
struct exchangeState : std::enable_shared_from_this<exchangeState> {
    exchangeState(messenger& messages, peer& with, exchangeKey key);
    ~exchangeState();

    peer& with;
    const exchangeKey key;
    bool closing = false;

    std::optional<uint32_t> pendingAck;  // counter of a received message
    alarm ackAlarm;
    std::optional<unacknowledged> sent;
    alarm resendAlarm;

    // On a session: whether it is kept open for more messages, and the handle of who reads them.
    bool kept = false;
    std::weak_ptr<exchangeHandle> handle;

    // Set until there is a session.
    std::unique_ptr<transport::negotiation> negotiation;
};

// The other side of a secure session, or of handshakes for one.
struct peer {
    virtual ~peer() = default;

    struct framed {
        Bytes datagram;
        uint32_t counter;
    };
    virtual Result<framed> frame(const message::ProtocolHeader& header, ByteView payload) = 0;

    // A new message has come on the exchange.
    virtual void receive(exchangeState& on, const message::ProtocolHeader& header,
                         Bytes payload) = 0;
    // The exchange ends early: tell everybody who waits on it.
    virtual void failed(exchangeState& on, const Error& why) = 0;
    // An exchange has left the table.
    virtual void left() {}
    // The session's local ID. Empty for handshakes, whose messages are not traced.
    virtual std::optional<uint16_t> tracedAs() const { return {}; }

    net::Endpoint addr;
    net::Address local;  // the local address that the peer writes to; unset until it does
    std::optional<MonoTime> heard;  // when its last message came
    std::optional<pase::SessionParams> params;
    message::PeerCounter received;
    std::map<exchangeKey, std::shared_ptr<exchangeState>> exchanges;
};

// A received message, decrypted and with its counter checked.
struct arrival {
    net::Endpoint from;
    net::Address to;
    uint32_t counter = 0;
    bool duplicate = false;
    message::ProtocolHeader header;
    Bytes payload;
};

// How to treat an exchange's last messages when it ends early.
enum class unfinished : uint8_t {
    Delivered,     // repeat the last message until it arrives
    Acknowledged,  // only acknowledge the received message: the peer doesn't listen any more
    Dropped,       // send nothing at all
};

// Repeats messages until they are acknowledged, acknowledges received ones, and manages their
// exchanges.
//
// An exchange that ends during a step of the event loop stays valid until the step's end.
class messenger {
public:
    explicit messenger(sharedState& shared) : shared(shared) {}

    void receive(peer& from, arrival message);

    Result<exchangeState*> open(peer& with);  // with a new ID

    // Repeats the message until it is acknowledged. Includes a pending acknowledgement.
    Result<void> send(exchangeState& on, uint16_t protocolID, uint8_t opcode, ByteView payload);
    // Sends a message on a new exchange. Expects neither an answer nor an acknowledgement.
    void tell(peer& to, uint16_t protocolID, uint8_t opcode, ByteView payload);

    void acknowledge(exchangeState& on);  // sends a pending acknowledgement at once, on its own
    void finish(exchangeState& on);       // nothing more will be sent on it
    // Ends the exchange early, and tells those who wait for a message.
    void end(exchangeState& on, const Error& why, unfinished rest);

private:
    friend struct exchangeState;

    void acknowledged(peer& by, uint32_t counter);
    void sendAck(peer& to, exchangeKey on, uint32_t counter);
    void sendOnce(peer& to, const message::ProtocolHeader& header, ByteView payload);
    void leaveIfDone(exchangeState& on);
    void startResending(exchangeState& on);
    void resend(exchangeState& on);
    void write(const peer& to, ByteView datagram);
    void trace(const peer& with, const message::ProtocolHeader& header, ByteView payload,
               TraceEvent event);
    uint16_t freeID(const peer& with);

    sharedState& shared;
    // They count up, since the peer may still wait on an exchange that has ended here.
    uint16_t nextID = static_cast<uint16_t>(shared.random.Number());
};

constexpr int maxResends = 4;

// The time in which a peer usually acknowledges. `peer` holds the parameters that it sent, if any,
// and `silence` is the time since its last message, if there was one.
Duration resendInterval(const pase::SessionParams& own,
                        const std::optional<pase::SessionParams>& peer,
                        std::optional<Duration> silence);

// The wait before a message is repeated that was already repeated `resends` times. It grows each
// time. `random` varies it, so that nodes whose messages collided don't collide again.
Duration resendWait(Duration interval, int resends, uint8_t random);

}  // namespace tarnwel::transport
